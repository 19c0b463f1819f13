/*
 * Opens a named file as a stream and leaves the format to the virtual stream methods.
 */
#include "imaging/draw/vitex_object.h"

void TVitexObject::LoadFromFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    LoadFromStream(file);
}

void TVitexObject::SaveToFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::Replace);
    SaveToStream(file);
    // Not reached when SaveToStream throws.
    file.Commit();
}
