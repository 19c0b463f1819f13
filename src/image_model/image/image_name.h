#pragma once

#include <QString>

class TIsobr;

// "Изображение № 2/15", as people are told of an image: its series and number; of a film the series alone.
QString ImageName(const TIsobr &image);
QString ImageName(bool isKino, int numberSerii, int numberIsobr);
