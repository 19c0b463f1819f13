#include "network/server/dicom_server.h"
#include "network/services/server_object.h"
#include "network/services/service_files.h"
#include "platform/text/exception_text.h"

#include <QFileInfo>

namespace {

void SendFile(TServerObject &object, const QString &path)
{
    TFileStream file(path, TFileMode::OpenRead);
    SetFileContents(object.ResponseDataset, file);
    object.Answer(1);
}

// An application's name is the file's too, so it names no folder.
QString ApplicationPath(const QString &fileName)
{
    const bool hasFolder = fileName.contains('/') || fileName.contains('\\');
    return hasFolder ? QString() : PathInFolder(UpdateFolder(), fileName);
}

} // namespace

void ServeGFILE(TServerObject &object)
{
    const QString path = PathInFolder(ServiceFolder(), object.Text(seFileName));
    if (path.isEmpty() || !QFileInfo::exists(path))
        return object.Answer(0, "File not find");
    SendFile(object, path);
}

void ServeSFILE(TServerObject &object)
{
    const QString name = object.Text(seFileName);
    if (name.isEmpty() || !object.RequestCommand.GetItem(ServiceGroup, seFileStream))
        return;
    const QString path = PathInFolder(ServiceFolder(), name);
    if (path.isEmpty())
        return object.Answer(0, "File not save:the name is not allowed");
    try {
        WriteWholeFile(path, FileContents(object.RequestCommand));
        object.Answer(1);
    } catch (...) {
        object.Answer(0, "File not save:" + CurrentExceptionText());
    }
}

void ServeVERSION(TServerObject &object)
{
    TClientApplications &applications = object.DicomServerCore.ClientApplications;
    const QString name = object.Text(seClientApplicationName);
    const int version = object.Integer(seClientApplicationVersion);
    const QString path = ApplicationPath(name + ".exe");
    if (name.isEmpty() || path.isEmpty())
        return object.Answer(0, "The application's name is not allowed");
    const TByteSpan program = FileContents(object.RequestCommand);
    try {
        // The version counts once its file is there.
        if (!program.empty() && applications.Upgrade(name, version, [&](const QString &fileName) {
                WriteWholeFile(ApplicationPath(fileName), program);
            })) {
            object.DoServerLog("Upgrade(" + name + "),new version is:" + QString::number(version));
            return object.Answer(1);
        }
    } catch (...) {
        const QString text = "File not save:" + CurrentExceptionText();
        object.DoServerLog(text);
        return object.Answer(0, text);
    }
    object.DoServerLog("Not new version:" + name);
    object.Answer(0, "Not new version:" + name);
}

void ServeUPDATE(TServerObject &object)
{
    const QString name = object.Text(seClientApplicationName);
    const int version = object.Integer(seClientApplicationVersion);
    const bool isKnown =
        object.DicomServerCore.ClientApplications.Read(name, [&](const TClientUpdateSetting &known) {
            if (version >= known.Version) {
                object.ResponseDataset.AddVariant(ServiceGroup, seClientApplicationVersion, known.Version);
                return object.Answer(2);
            }
            try {
                SendFile(object, ApplicationPath(known.FileName));
            } catch (...) {
                object.Answer(0, CurrentExceptionText());
            }
        });
    if (!isKnown)
        object.Answer(0, "Can not update:" + name + ".Please contact the system administrator");
}
