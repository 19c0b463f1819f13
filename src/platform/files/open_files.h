#pragma once

#include <cstdint>

// Lets this process have so many files and sockets open at once, as far as the system
// allows: programs start with a limit far below the one that they may choose.
void AllowOpenFiles(std::uint64_t count);
