#pragma once

#include "foundation/host_interfaces.h"

#include <QWidget>

#include <memory>
#include <vector>

class QPdfDocument;
class QPrinter;

// A page of the study's protocol. On the sheet a box stands for it; on paper it lies at the same
// place.
class TProtocolView : public QWidget {
public:
    TProtocolView() = default;

    const QRectF &PlaceMM() const { return FPlaceMM; }
    virtual void PrintImage(QPainter &canvas, double pixelsPerMM) const = 0;

protected:
    void paintEvent(QPaintEvent *event) override;

    QRectF FPlaceMM;
};

using TProtocolViews = std::vector<std::unique_ptr<TProtocolView>>;

// The protocol as the host gives it: finished pages (a PDF document), or else a text, which is
// laid out for the printer's paper. Empty without either.
TProtocolViews BuildProtocolViews(const TProtocolDataPrintImages &data, const QByteArray &report,
                                  const QPrinter &printer);
