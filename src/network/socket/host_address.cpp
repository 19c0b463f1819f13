#include "network/socket/host_address.h"

#include "network/socket/host_text.h"

#include <chrono>
#include <future>
#include <system_error>
#include <thread>

#include <arpa/inet.h>
#include <netdb.h>

namespace {

constexpr std::chrono::milliseconds InterruptCheck(50);

std::optional<in_addr> LookUp(const std::string &host)
{
    addrinfo hints{}, *found = nullptr;
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0)
        return {};
    const in_addr address = reinterpret_cast<const sockaddr_in *>(found->ai_addr)->sin_addr;
    freeaddrinfo(found);
    return address;
}

} // namespace

// A name server that is out of reach keeps the system busy for half a minute, and nothing ends
// that: a thread of its own waits, which is left alone when the caller gives up.
std::optional<in_addr> ResolveHost(const std::string &host, const std::atomic<bool> &interrupted)
{
    if (host.empty())
        return {};
    if (IsDottedNumber(host)) {
        in_addr address;
        const bool isAddress = inet_pton(AF_INET, NormalizeDottedNumber(host).c_str(), &address) == 1;
        return isAddress ? std::optional(address) : std::nullopt;
    }
    std::packaged_task<std::optional<in_addr>()> lookUp([host] { return LookUp(host); });
    auto found = lookUp.get_future();
    try {
        std::thread(std::move(lookUp)).detach();
    } catch (const std::system_error &) {
        return {};
    }
    while (found.wait_for(InterruptCheck) != std::future_status::ready)
        if (interrupted)
            return {};
    return found.get();
}
