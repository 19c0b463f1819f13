#pragma once

// Lets the program end in good order, with its temporary files deleted, when the system or
// the terminal asks it to end. A second signal ends it at once.
void QuitOnSignals();

// Whether the main thread's event loop was told to end, by a signal or a host. Long work there looks.
bool EventLoopEnds();
