#include "platform/window_hub.h"

#include <map>

namespace {

// By number of creation. Never destroyed: a form may outlive the other static objects.
std::map<std::uint64_t, TBroadcastForm *> &Forms()
{
    static auto *forms = new std::map<std::uint64_t, TBroadcastForm *>;
    return *forms;
}

std::uint64_t LastNumber = 0;

} // namespace

TBroadcastForm::TBroadcastForm() : FNumber(++LastNumber)
{
    Forms().emplace(FNumber, this);
}

TBroadcastForm::~TBroadcastForm()
{
    Forms().erase(FNumber);
}

std::intptr_t BroadcastToForms(const TFormMessage &message)
{
    std::intptr_t result = 0;
    const std::uint64_t last = LastNumber;
    const auto &forms = Forms();
    for (auto it = forms.begin(); it != forms.end() && it->first <= last;) {
        const std::uint64_t number = it->first;
        if (it->second->Tag >= 0) {
            if (const std::intptr_t answer = it->second->HandleFormMessage(message))
                result = answer;
        }
        it = forms.upper_bound(number); // the handler may have closed any form
    }
    return result;
}
