/*
 * Checks how BroadcastToForms treats the live TBroadcastForm objects: whose answer it returns, how
 * the payload keeps its type, and what happens when forms come and go midway. TTestForm passes
 * each message to a function that the test supplies, and Send broadcasts one fixed message.
 */
#include "platform/window_hub.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace {

struct TTestForm : TBroadcastForm {
    explicit TTestForm(std::function<std::intptr_t(const TFormMessage &)> handler)
        : Handler(std::move(handler))
    {
    }
    std::intptr_t HandleFormMessage(const TFormMessage &message) override { return Handler(message); }
    std::function<std::intptr_t(const TFormMessage &)> Handler;
};

int Send()
{
    return static_cast<int>(BroadcastToForms(WM_MODULE_NOTIFY, 25, std::string("payload")));
}

} // namespace

TEST(WindowHub, LastAnswerOfTheFormsThatListenWins)
{
    EXPECT_EQ(Send(), 0);
    const auto answering = [](int answer) { return [answer](const TFormMessage &) { return answer; }; };
    // Zero does not replace an earlier answer, so silent leaves the 7 in place; the Tag of -1
    // keeps the 9 out.
    TTestForm five(answering(5)), seven(answering(7)), silent(answering(0)), optedOut(answering(9));
    optedOut.Tag = -1;
    EXPECT_EQ(Send(), 7);
}

TEST(WindowHub, PayloadArrivesOnlyAsTheTypeItWasSentWith)
{
    TTestForm form([](const TFormMessage &m) {
        EXPECT_EQ(m.Msg, 2145);
        EXPECT_EQ(m.WParam, 25);
        EXPECT_EQ(m.LParam<int>(), nullptr);
        return *m.LParam<std::string>() == "payload";
    });
    EXPECT_EQ(Send(), 1);
}

TEST(WindowHub, FormsMayCloseAndOpenDuringABroadcast)
{
    std::string heard;
    // Held by pointer because b adds a form while its own handler runs: the vector may move its
    // elements, but the form stays put.
    std::vector<std::unique_ptr<TTestForm>> forms;
    const auto add = [&](char name, std::function<void()> act) {
        forms.push_back(std::make_unique<TTestForm>([&heard, name, act](const TFormMessage &) {
            heard += name;
            act();
            return 0;
        }));
    };
    add('a', [] {});
    add('b', [&] {
        forms[0].reset();
        forms[2].reset();
        add('e', [] {});
    });
    add('c', [] {});
    add('d', [] {});
    Send();
    // a was heard before it went, c goes before its turn, and e comes too late for this broadcast.
    EXPECT_EQ(heard, "abd");
}
