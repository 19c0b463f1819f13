#include "core_headers.h"

#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QMenu>
#include <QToolButton>
