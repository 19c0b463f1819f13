#pragma once

#include "network/pdu.h"

#include <memory>

// Services that only programs of this family offer; not for everybody.
inline constexpr int PrivateServices = 0x11F9;

// What this system's server answers to a request for an association: an acknowledge, or
// a reject when it can offer nothing. Only trusted peers may use the private services.
std::unique_ptr<TDicomResponse> PrepareResponse(const TRequest &request, bool trusted);
