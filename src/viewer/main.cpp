#include "foundation/application.h"

#include <QMainWindow>

int main(int argc, char **argv)
{
    TApplication application(argc, argv);
    QMainWindow window;
    window.setWindowTitle(ApplicationTitle());
    window.resize(1024, 768);
    window.show();
    return QApplication::exec();
}
