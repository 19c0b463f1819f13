#pragma once

#include "image_model/processing/field_uniformity.h"

#include <QDialog>

// How even the detector of a gamma camera counts, from a picture of an even field.
class TfrmGammaTest : public QDialog {
public:
    TfrmGammaTest(QWidget *parent, TIsobr &image);
};
