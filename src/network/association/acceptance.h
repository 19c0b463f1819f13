#pragma once

#include "network/association/pdu.h"

#include <memory>

// What this system's server answers to a request for an association: an acknowledge, or
// a reject when it can offer nothing. Only trusted peers may use the private services.
std::unique_ptr<TDicomResponse> PrepareResponse(const TRequest &request, bool trusted);
