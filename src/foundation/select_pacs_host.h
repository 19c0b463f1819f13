#pragma once

#include <optional>
#include <string>
#include <vector>

// Tells why a DICOM server could not be reached and asks where to try again: one of the
// hosts or a new one, each "name:port". Nothing when the user gives up. For the main
// thread, as the client's OnSelectHost.
std::optional<std::string> SelectPacsHost(const std::string &message, const std::vector<std::string> &hosts);
