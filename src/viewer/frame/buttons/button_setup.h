#pragma once

#include "viewer/frame/buttons/button_panel.h"

// Lets the user tick the buttons to show. False when nothing is to change.
bool SetUpButtons(TfrmAnalisImgButtons &buttons);
