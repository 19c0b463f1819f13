#pragma once

// Calls the second function however the first one ends. Both may raise.
template <class TWork, class TFinish>
void DoAndFinish(TWork &&work, TFinish &&finish)
{
    try {
        work();
    } catch (...) {
        finish();
        throw;
    }
    finish();
}
