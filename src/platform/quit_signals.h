#pragma once

// Lets the program end in good order, with its temporary files deleted, when the system or
// the terminal asks it to end. A second signal ends it at once.
void QuitOnSignals();
