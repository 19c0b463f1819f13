#pragma once

class QPrinter;
class QWidget;

// Which printer, which paper and how it lies. False when the user thinks better of it.
bool AskPaperPrinter(QWidget *parent, QPrinter &printer);
