#pragma once

#include <QString>

// For a catch block: the text of the exception that it caught, of whatever type.
QString CurrentExceptionText();
