#pragma once

class QFont;
class ThxDBGrid;

// Lets the user tick the columns to show, in a popup below the grid's titles. False
// when nothing was confirmed.
bool ShowSelectColumns(const QFont &font, ThxDBGrid &grid);
