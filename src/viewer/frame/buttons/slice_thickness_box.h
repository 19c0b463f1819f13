#pragma once

#include <QComboBox>

#include <functional>
#include <optional>

// How thick the slices of planes through a volume are, in millimetres: chosen or typed.
class TSliceThicknessBox : public QComboBox {
public:
    explicit TSliceThicknessBox(QWidget *parent);

    void SetSliceThickness(double sourceValue); // offers what suits it, beginning with it
    std::optional<double> GetSliceThickness();  // none: that of the source
    void ShowValue(double value);

    QSize sizeHint() const override;

    std::function<void()> OnChange; // by the user, when a text is complete

protected:
    void wheelEvent(QWheelEvent *event) override; // scrolls the window behind it

private:
    void Changed();

    QString FTaken; // by the last OnChange
};
