/*
 * Connects one socket to a listener over loopback and keeps the two ends; the listener itself
 * lives only as long as the constructor runs.
 */
#pragma once

#include "network/socket/socket.h"

#include <gtest/gtest.h>

// Both ends of a connection over loopback.
struct TConnectedSockets {
    TConnectedSockets()
    {
        TQWSock listener;
        listener.BindTo = "127.0.0.1";
        EXPECT_TRUE(listener.Listen({}));
        EXPECT_TRUE(Near.Connect({.Port = listener.LocalPort(), .ipAddress = "127.0.0.1"}));
        EXPECT_TRUE(listener.Accept(Far, 5000));
    }

    TQWSock Near;
    std::unique_ptr<TQWSock> Far;
};
