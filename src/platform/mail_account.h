#pragma once

#include <QString>

// The account that mail goes out from.
struct TSendEmailMainData {
    QString Email, UserName, Password, Host;
    int Port = 465;
};
