#pragma once

#include <functional>
#include <utility>

// A thread's ear for its own work: while the watch lives, the handler hears what the thread tells, in
// place of the one before. It may raise to give the work up. TWatch is the class made of this.
template <class TWatch, class... TArgs>
class TThreadWatch {
public:
    using THandler = std::function<void(TArgs...)>;

    explicit TThreadWatch(THandler handler) : FBefore(std::exchange(Handler(), std::move(handler))) {}
    ~TThreadWatch() { Handler() = std::move(FBefore); }
    TThreadWatch(const TThreadWatch &) = delete;
    TThreadWatch &operator=(const TThreadWatch &) = delete;

    static void Tell(TArgs... args)
    {
        if (Handler())
            Handler()(args...);
    }
    static THandler &Handler() // empty when nobody listens
    {
        thread_local THandler handler;
        return handler;
    }

private:
    THandler FBefore;
};
