#pragma once

#include "image_model/geometry/geometry3d.h"

#include <QString>

// What places an image in the patient.
struct TImagePlacement {
    ThxPoint3D ImagePosition; // centre of the first pixel
    ThxDirectionCos ImageOrientation;
    double ScaleX = 1, ScaleY = 1; // millimetres per pixel
    int Width = 0, Height = 0;
};

struct TNearestPixel {
    int Column = 0, Row = 0;
    double SquaredDistance = 0; // square millimetres, from the pixel's centre
};

// The patient directions at the edges of an image; 0 where unknown.
struct TOrientationLetters {
    char Left = 0, Right = 0, Top = 0, Bottom = 0;
    bool operator==(const TOrientationLetters &) const = default;
};

ThxPoint3D PixelToPatientPoint(const ThxPoint3D &imagePosition, const ThxDirectionCos &imageOrientation,
                               float x, float y, double scaleX, double scaleY);
TNearestPixel PatientPointToPixel(const ThxPoint3D &point, const TImagePlacement &image);

// patientOrientation, as in "L\P", serves images without direction cosines.
TOrientationLetters GetOrientationLetters(const ThxDirectionCos &imageOrientation,
                                          const QString &patientOrientation);

// Where the plane of image1 cuts image2, in pixels of image2; all zero when it doesn't.
ThxLine2D ImagesCrossingLine(const TImagePlacement &image1, const TImagePlacement &image2);

double SliceLocationFromOrientation(const ThxPoint3D &imagePosition, const ThxDirectionCos &imageOrientation);
