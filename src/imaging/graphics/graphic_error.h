#pragma once

#include <stdexcept>

// What the raster file formats raise.
class EPeloraError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};
