#pragma once

#include <string>

// Socket failures appear in messages and logs as Winsock codes on every system.
enum : int {
    wsInterrupted = 10004,
    wsWouldBlock = 10035,
    wsNotASocket = 10038,
    wsReset = 10054,
    wsTimedOut = 10060,
    wsFilterRefused = 9999,
};

int SocketStatusOf(int systemError); // of an errno
std::string GetErrorDesc(int errorCode);
std::string GetErrorStr(); // of the calling thread's last system error
