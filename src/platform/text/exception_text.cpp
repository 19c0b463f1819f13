/*
 * Rethrows the current exception to sort it by type; outside a catch block that would terminate
 * the program.
 */
#include "platform/text/exception_text.h"

#include <exception>
#include <new>

QString CurrentExceptionText()
{
    try {
        throw;
    } catch (const std::bad_alloc &) {
        return QStringLiteral("Недостаточно памяти.");
    } catch (const std::exception &e) {
        return QString::fromUtf8(e.what());
    } catch (...) {
        return QStringLiteral("Неизвестная ошибка.");
    }
}
