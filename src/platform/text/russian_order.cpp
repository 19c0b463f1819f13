/*
 * Orders two texts for a Russian list in passes that grow stricter. The common beginning is
 * skipped once, then the rests are compared by a key that joins ё to е and puts Latin letters
 * behind the Cyrillic ones, then by case-folded letters, and at last by plain code units. A later
 * pass counts only when the earlier ones found no difference.
 */
#include "platform/text/russian_order.h"

#include <algorithm>

namespace {

constexpr char16_t SmallYe = u'е', SmallYo = u'ё';

// The letters of most names first: sorting a long list asks millions of times.
char16_t SmallLetter(QChar letter)
{
    const char16_t code = letter.unicode();
    if (code >= u'А' && code <= u'Я')
        return code + (u'а' - u'А');
    return code < 'A' || (code >= u'а' && code <= u'я') ? code : QChar::toCaseFolded(code);
}

char16_t Place(QChar letter)
{
    constexpr char16_t firstCyrillic = 0x400, behindCyrillic = 0x500;
    const char16_t small = SmallLetter(letter);
    if (small == SmallYo)
        return SmallYe;
    // Latin a, 0x61, becomes 0x561, behind the last Cyrillic code 0x4FF.
    return small >= 'a' && small < firstCyrillic ? small + behindCyrillic : small;
}

template <class TKey>
int Compare(QStringView a, QStringView b, TKey key)
{
    const auto [inA, inB] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(),
                                          [key](QChar x, QChar y) { return x == y || key(x) == key(y); });
    // A text that is the beginning of the other comes first.
    if (inA == a.end() || inB == b.end())
        return (inA != a.end()) - (inB != b.end());
    return key(*inA) < key(*inB) ? -1 : 1;
}

} // namespace

int CompareRussian(QStringView a, QStringView b)
{
    if (a == b)
        return 0;
    const auto [inA, inB] = std::mismatch(a.begin(), a.end(), b.begin(), b.end());
    const QStringView restOfA(inA, a.end()), restOfB(inB, b.end());
    if (const int result = Compare(restOfA, restOfB, Place))
        return result;
    const int result = Compare(restOfA, restOfB, SmallLetter);
    return result ? result : restOfA.compare(restOfB);
}
