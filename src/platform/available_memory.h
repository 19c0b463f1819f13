#pragma once

#include <QString>

#include <cstdint>

// Bytes that the process can still take before the system ends it: what the computer has free, or what
// is left of a control group's limit. The root is another folder only in tests.
std::int64_t AvailableMemory(const QString &root = "/");

// Raises when that much cannot be had without taking the last.
void RequireMemory(std::int64_t bytes);
