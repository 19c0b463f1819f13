#include "image_model/geometry/patient_space.h"

#include "image_model/geometry/vector3d.h"

#include <QStringList>

#include <algorithm>
#include <cmath>
#include <string_view>

namespace {

ThxPlane3D PlaneOfImage(const TImagePlacement &image)
{
    return {image.ImagePosition,
            image.ImageOrientation,
            static_cast<float>(image.Width),
            static_cast<float>(image.Height),
            static_cast<float>(image.ScaleX),
            static_cast<float>(image.ScaleY)};
}

// The pixel in 0..count-1 whose centre lies nearest to offset along a step vector;
// of two equally near ones the lower.
int NearestStep(const TVector3D &offset, const TVector3D &step, int count)
{
    const double squared = Dot(step, step);
    if (squared == 0)
        return 0;
    const double position = Dot(offset, step) / squared;
    return static_cast<int>(std::clamp(std::ceil(position - 0.5), 0.0, std::max(count - 1, 0) * 1.0));
}

struct TEdges {
    char From = 0, To = 0;
};

// The directions a vector comes from and goes to, by its largest component.
TEdges EdgesAlong(const TVector3D &v)
{
    const double x = std::abs(v.X), y = std::abs(v.Y), z = std::abs(v.Z);
    if (x > y && x > z)
        return v.X >= 0 ? TEdges{'R', 'L'} : TEdges{'L', 'R'};
    if (y > z)
        return v.Y >= 0 ? TEdges{'A', 'P'} : TEdges{'P', 'A'};
    return v.Z >= 0 ? TEdges{'I', 'S'} : TEdges{'S', 'I'};
}

// The same from the letter a row or column runs toward; an unknown letter stands
// at the near edge alone.
TEdges EdgesToward(const QString &direction)
{
    static constexpr std::string_view letters = "APHFISLR", opposites = "PAFHSIRL";
    const char letter = direction.isEmpty() ? 0 : direction[0].toLatin1();
    const std::size_t found = letter ? letters.find(letter) : std::string_view::npos;
    return found == std::string_view::npos ? TEdges{letter, 0} : TEdges{opposites[found], letter};
}

} // namespace

ThxPoint3D PixelToPatientPoint(const ThxPoint3D &imagePosition, const ThxDirectionCos &imageOrientation,
                               float x, float y, double scaleX, double scaleY)
{
    return (TVector3D(imagePosition) + RowVector(imageOrientation) * (x * scaleX)
            + ColVector(imageOrientation) * (y * scaleY))
        .ToPoint3D();
}

TNearestPixel PatientPointToPixel(const ThxPoint3D &point, const TImagePlacement &image)
{
    const TVector3D row = RowVector(image.ImageOrientation) * image.ScaleX;
    const TVector3D col = ColVector(image.ImageOrientation) * image.ScaleY;
    const TVector3D offset = TVector3D(point) - TVector3D(image.ImagePosition);
    const int i = NearestStep(offset, row, image.Width), j = NearestStep(offset, col, image.Height);
    const TVector3D rest = offset - row * i - col * j;
    return {i, j, Dot(rest, rest)};
}

TOrientationLetters GetOrientationLetters(const ThxDirectionCos &imageOrientation,
                                          const QString &patientOrientation)
{
    TEdges row, col;
    const QString text = patientOrientation.trimmed();
    if (imageOrientation != ThxDirectionCos{}) {
        row = EdgesAlong(RowVector(imageOrientation));
        col = EdgesAlong(ColVector(imageOrientation));
    } else if (text.size() >= 3) {
        const QStringList directions = text.split('\\');
        row = EdgesToward(directions[0].trimmed());
        col = EdgesToward(directions.value(1).trimmed());
    }
    return {row.From, row.To, col.From, col.To};
}

ThxLine2D ImagesCrossingLine(const TImagePlacement &image1, const TImagePlacement &image2)
{
    return ThxPlane3D::GetLine2DCrossingRects3D(PlaneOfImage(image2), PlaneOfImage(image1));
}

double SliceLocationFromOrientation(const ThxPoint3D &imagePosition, const ThxDirectionCos &imageOrientation)
{
    const TVector3D normal = NormalVector(imageOrientation);
    const double length = std::sqrt(Dot(normal, normal));
    if (!(length > 0))
        return 0;
    // The sign of x makes the location grow with the position for sagittal images,
    // whose normal points to -x.
    return (-normal.X * imagePosition.X + normal.Y * imagePosition.Y + normal.Z * imagePosition.Z) / length;
}
