#pragma once

#include <vector>

class TPrintSheets;

// Asks for printer and pages. False when the user thinks better of it. The sheets are fitted anew
// to a paper that was changed there.
bool AskPrintedSheets(TPrintSheets &sheets, std::vector<int> &tabs);
// On the printer that is chosen. A failure raises.
void PrintSheets(const TPrintSheets &sheets, const std::vector<int> &tabs);
