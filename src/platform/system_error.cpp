#include "platform/system_error.h"

#include <stdexcept>

void RaiseLastOSErrorMsg(const QString &text, int code)
{
    if (code == 0)
        return;
    const QString message = qt_error_string(code);
    throw std::runtime_error((text.isEmpty() ? message : text + '\n' + message).toStdString());
}
