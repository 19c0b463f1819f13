#pragma once

#include "platform/date_time.h"
#include "platform/files/byte_stream.h"

#include <QString>

#include <vector>

class QPainter;

struct TStructMatrix2D {
    double x = 0, y = 0;
};

struct TStructLine2D {
    TStructMatrix2D P0, P1;
    double Length = 0;
};

// A named template of lines that a draw object can carry. The base stores and draws
// nothing: kinds of templates do.
class TVitexObject {
public:
    TVitexObject() = default;
    virtual ~TVitexObject() = default;

    void AddLine(double x1, double y1, double x2, double y2) { Lines.push_back({{x1, y1}, {x2, y2}}); }
    int LineCount() const { return static_cast<int>(Lines.size()); }

    void LoadFromFile(const QString &fileName);
    void SaveToFile(const QString &fileName);
    virtual void LoadFromStream(TByteStream &) {}
    virtual void SaveToStream(TByteStream &) {}
    virtual void DrawTo(QPainter &) {}

    std::vector<TStructLine2D> Lines;
    double ViewScale = 1, ViewSize = 0;
    QString Version, Manufacturer, Name, Location;
    TDateTime VersionDate = NowDateTime();
};
