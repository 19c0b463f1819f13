#include "foundation/application.h"
#include "platform/main_thread.h"
#include "viewer/module/images_module.h"

#include <stdexcept>

extern "C" TCreateAnalisImagesModule CreateAnalisImagesModule;

void CreateAnalisImagesModule(IAnalisImagesModule *&module, const std::shared_ptr<IImagesModuleOwner> &owner,
                              TChangeReferenceCountCallBackProc changeRefCount)
{
    if (!qobject_cast<QApplication *>(QCoreApplication::instance()) || !IsMainThread())
        throw std::runtime_error(
            "The image module is loaded and created on the main thread, after QApplication");
    static const bool prepared = (PrepareApplication(*qApp), true);
    static_cast<void>(prepared);
    auto *created = new TAnalisImagesModule(owner, changeRefCount);
    module = created;
    // Its threads have ended by then.
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, [created] { delete created; });
}
