/*
 * Turns system errors into Russian sentences and raises them. SystemErrorForPeople gets only a
 * text, so it finds the code by comparing that text with Qt's message for each code in its table.
 * RaiseLastOSErrorMsg makes such a message from a code, has it translated and throws it.
 */
#include "platform/system_error.h"

#include "platform/errors.h"

QString SystemErrorForPeople(const QString &message)
{
    static constexpr std::pair<int, const char *> texts[] = {
        {ENOENT, "Файл или папка не найдены."},
        {EACCES, "Нет прав доступа."},
        {EPERM, "Нет прав доступа."},
        {EROFS, "Диск доступен только для чтения."},
        {ENOSPC, "На диске нет свободного места."},
        {EDQUOT, "На диске нет свободного места."},
        {EFBIG, "Файл слишком велик для этого диска."},
        {EIO, "Диск не отвечает или повреждён."},
        {EEXIST, "Такой файл или папка уже есть."},
        {EISDIR, "Это папка, а не файл."},
        {ENOTDIR, "Это файл, а не папка."},
        {ENAMETOOLONG, "Слишком длинное имя файла."},
        {EINVAL, "Диск не принимает такое имя (например, со знаками : ? * \" < > |) или такое действие."},
        {ENODEV, "Диск отключён или недоступен."},
        {ENXIO, "Диск отключён или недоступен."},
        {ENOTCONN, "Диск отключён или недоступен."},
        {ESTALE, "Диск отключён или недоступен."},
        {EHOSTDOWN, "Диск отключён или недоступен."},
        {EBUSY, "Файл или диск занят другой программой."},
        {ETXTBSY, "Файл или диск занят другой программой."},
        {EMFILE, "Открыто слишком много файлов."},
        {ENOMEM, "Недостаточно памяти."},
    };
    // The whole message must be equal: one with a file name in front of it comes back unchanged.
    for (const auto &[code, text] : texts)
        if (message == qt_error_string(code))
            return QString::fromUtf8(text);
    return message;
}

void RaiseLastOSErrorMsg(const QString &text, int code)
{
    if (code == 0)
        return;
    const QString message = SystemErrorForPeople(qt_error_string(code));
    // The exception carries UTF-8, which CurrentExceptionText decodes again.
    throw EFileError((text.isEmpty() ? message : text + '\n' + message).toStdString());
}
