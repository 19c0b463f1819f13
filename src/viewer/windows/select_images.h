#pragma once

class TPanelImage;

// Asks how many images lie between two selected ones, how many are selected at most (0: any number),
// and whether the first one is the current image; selects these.
void AskAndSelectImages(TPanelImage &panel);
