#pragma once

// For the file with a test program's main. Firebird's client library keeps its character set
// converters until the end, the desktop's bus a buffer.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libfbclient\nleak:libdbus-1\n";
}
