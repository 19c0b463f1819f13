#pragma once

#include <QString>

#include <functional>

class QPrinter;

// Draws pages as the chosen printer would get them, and delivers them.
void PrintPages(const QPrinter &chosen, const std::function<void(QPrinter &pages)> &draw);
// Gives finished pages, a PDF file, to the chosen printer, or puts them where the user wants a
// file. Raises when they are not whole, or when the print system does not take them.
void DeliverPages(const QPrinter &printer, const QString &pages);
// To a printer by its name, with the copies and sides that are set.
void SendToPrinter(const QString &name, const QPrinter &settings, const QString &pages);
