#pragma once

// Keeps memory that was freed for the next images. Else each of them gets its pages anew
// from the system, which takes longer than to read the file.
void KeepFreedMemory();
