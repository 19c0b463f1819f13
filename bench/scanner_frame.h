#pragma once

#include <cstdint>
#include <random>
#include <vector>

// A body in air with a little noise, as in computed tomography.
inline std::vector<std::uint16_t> ScannerFrame(int side)
{
    std::vector<std::uint16_t> frame;
    std::minstd_rand random(1);
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            const double dx = 2.0 * x / side - 1, dy = 2.0 * y / side - 1;
            const int tissue = dx * dx + dy * dy < 0.8 ? 1000 + static_cast<int>(60 * dx + 40 * dy) : 24;
            frame.push_back(static_cast<std::uint16_t>(tissue + random() % 24));
        }
    }
    return frame;
}
