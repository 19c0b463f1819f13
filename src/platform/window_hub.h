#pragma once

#include <cstdint>
#include <typeinfo>

// The message that the system's windows tell each other of changes with; WParam is
// the event's code, LParam what it is about.
inline constexpr int WM_MODULE_NOTIFY = 2145;

class TFormMessage {
public:
    template <class T>
    TFormMessage(int msg, int wParam, const T &lParam)
        : Msg(msg), WParam(wParam), FType(typeid(T)), FData(&lParam)
    {
    }

    // Null when the message carries something else; T is the type that it was sent with.
    template <class T>
    const T *LParam() const
    {
        return FType == typeid(T) ? static_cast<const T *>(FData) : nullptr;
    }

    const int Msg, WParam;

private:
    const std::type_info &FType;
    const void *FData;
};

// A window that hears broadcasts, beside being a widget. Main thread only, like all here.
class TBroadcastForm {
public:
    TBroadcastForm();
    virtual ~TBroadcastForm();
    TBroadcastForm(const TBroadcastForm &) = delete;
    TBroadcastForm &operator=(const TBroadcastForm &) = delete;

    // Not 0 when the form takes the event over, so that the sender need not act itself.
    virtual std::intptr_t HandleFormMessage(const TFormMessage &) { return 0; }

    int Tag = 0; // a negative one hears nothing; a destructor whose work broadcasts sets it first

private:
    const std::uint64_t FNumber;
};

// Tells every form in the order of creation; forms may open and close meanwhile,
// new ones don't hear it. Returns the last answer that is not 0.
std::intptr_t BroadcastToForms(const TFormMessage &message);

template <class T>
std::intptr_t BroadcastToForms(int msg, int wParam, const T &lParam)
{
    return BroadcastToForms(TFormMessage(msg, wParam, lParam));
}
