#pragma once

// For the file with a test program's main. Firebird's client library keeps its character set
// converters until the end, the desktop's bus a buffer.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libfbclient\nleak:libdbus-1\n";
}

// GCC 12's leak check guesses wrong where some loaded libraries keep their threads' data, and crashes.
extern "C" const char *__asan_default_options()
{
    return "intercept_tls_get_addr=0";
}
