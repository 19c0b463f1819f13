#pragma once

class TfrmPanelImageAll;

// Asks for the image that the active ones show as their scan plan.
void ChooseScanPlan(TfrmPanelImageAll &panels);
// Asks for a series and an image number, from which the active images are numbered anew. Those that
// a server has, and films, keep theirs.
void ChangeImageNumbers(TfrmPanelImageAll &panels);
