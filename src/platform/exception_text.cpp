/*
 * Rethrows the current exception to read its text, so works only while one is handled.
 */
#include "platform/exception_text.h"

#include <exception>

QString CurrentExceptionText()
{
    try {
        throw;
    } catch (const std::exception &e) {
        return QString::fromUtf8(e.what());
    } catch (...) {
        return QStringLiteral("Неизвестная ошибка.");
    }
}
