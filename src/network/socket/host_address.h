#pragma once

#include <atomic>
#include <optional>
#include <string>

#include <netinet/in.h>

// The address of a name, or of digits and dots. None when it is unknown, or once the caller is
// interrupted.
std::optional<in_addr> ResolveHost(const std::string &host, const std::atomic<bool> &interrupted);
