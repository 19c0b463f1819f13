#pragma once

#include <new>
#include <stdexcept>
#include <string>

// The kinds of failure that callers tell apart; every other one is a plain
// std::runtime_error. Texts are UTF-8: what it means for the user, the cause behind it.

// A file cannot be opened, read or written: the disk, the network or missing rights.
class EFileError : public std::runtime_error {
    using runtime_error::runtime_error;
};

// What was read is damaged, cut off, or not what it was taken for. Reading it again won't help.
class EDataError : public std::runtime_error {
    using runtime_error::runtime_error;
};

// It is whole, but of a kind that nobody here can show.
class EUnsupportedError : public EDataError {
    using EDataError::EDataError;
};

// The user or the program's end stopped the work: nothing to report.
class ECancelled : public std::runtime_error {
    using runtime_error::runtime_error;
};

// For a catch block: raises what it caught again, with more text around its own. Errors of
// files and cancelled work say all themselves and pass as they are; what has no kind
// becomes a TOther.
template <class TOther = std::runtime_error>
[[noreturn]] void RaiseAgain(const std::string &before, const std::string &after = {})
{
    try {
        throw;
    } catch (const EFileError &) {
        throw;
    } catch (const ECancelled &) {
        throw;
    } catch (const std::bad_alloc &) {
        throw;
    } catch (const EDataError &error) {
        throw EDataError(before + error.what() + after);
    } catch (const std::exception &error) {
        throw TOther(before + error.what() + after);
    }
}
