#pragma once

#include <functional>
#include <thread>

// Windows live on the main thread. Other threads hand it their calls; it runs
// them in their order, from its event loop or while it waits for a thread in
// ServeMainThreadUntil. While a call has a dialog open, the others go on.

bool IsMainThread();

// Returns when the call has run, and raises here what the call raised there. On
// the main thread itself it runs at once.
//
// A call that waits for the user may be given an `abandon`. When the main thread
// begins to wait for the caller's end from within that very call, it runs
// `abandon` and lets the caller go on; so the call may touch only what it owns.
void RunOnMainThread(std::function<void()> call, std::function<void()> abandon = {});

// The one way in which the main thread waits: it serves calls until `done`, which
// must not block. WakeMainThread saves whoever makes it true a few milliseconds.
// `meanwhile` has its turn again and again, to keep a window alive.
//
// Whoever waits for a thread's end names it. Raises when one of the calls that are
// under way here comes from it and cannot be abandoned: it could never end.
void ServeMainThreadUntil(const std::function<bool()> &done, const std::function<void()> &meanwhile = {},
                          std::thread::id thread = {});
void WakeMainThread();
