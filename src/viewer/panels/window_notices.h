#pragma once

#include "foundation/host_interfaces.h"

class TPanelImage;

// A module event beside those of the host's contract. It carries a bool: whether patients are shown
// without their names from now on.
inline constexpr int mePatientNames = 49;

// Redraws what the system's windows tell each other of.
void RepaintChanges(TPanelImage &panel, const TFormMessage &message);
