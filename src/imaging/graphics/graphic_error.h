#pragma once

#include <stdexcept>

// What the raster file formats raise.
class EPeloraError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// PCX and Targa files that cannot be read or written.
class EGbmError : public EPeloraError {
public:
    using EPeloraError::EPeloraError;
};

class EDcxError : public EPeloraError {
public:
    using EPeloraError::EPeloraError;
};

class ETgaError : public EPeloraError {
public:
    using EPeloraError::EPeloraError;
};
