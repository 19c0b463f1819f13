#pragma once

#include "viewer/exchange/query/query_retrieve_window.h"
#include "viewer/module/data_module.h"

#include <QApplication>
#include <QWindow>

// The process's one window of a kind: made when it is first needed, and anew after it was deleted.
template <class TWindow, class... TArguments>
TWindow &ProcessWindow(QPointer<TWindow> &window, const TdtmAnalisIMG &dataModule, TArguments... arguments)
{
    if (!window) {
        window = new TWindow(dataModule, arguments...);
        window->setAttribute(Qt::WA_QuitOnClose, false);
        dataModule.AddWindow(window);
    }
    return *window;
}

// Over the others, also when it lies among them already.
inline void BringToFront(QWidget &window)
{
    // The query window is modal, and only those that belong to it can be used beside its viewers.
    if (const auto *query = dynamic_cast<TfrmAnalisIsobrQueryRetrieve *>(QApplication::activeModalWidget())) {
        window.winId();
        window.windowHandle()->setTransientParent(query->windowHandle());
    }
    window.setWindowState(window.windowState() & ~Qt::WindowMinimized);
    window.show();
    window.raise();
    window.activateWindow();
}
