/*
 * Stores a file in a data set together with its size, and gets the bytes back without the padding.
 */
#include "network/association/private_elements.h"

void SetFileContents(TDicomAttributes &dataset, TByteStream &file)
{
    dataset.Add(ServiceGroup, seFileStream).LoadFromStream(file);
    dataset.AddVariant(ServiceGroup, seIntegerValue, static_cast<int>(file.Size()));
}

TByteSpan FileContents(const TDicomAttributes &dataset)
{
    const TDicomAttribute *file = dataset.GetItem(ServiceGroup, seFileStream);
    const TOBStream *data = file ? file->GetOBData(0) : nullptr;
    if (!data)
        return {};
    const TByteSpan bytes = data->Span();
    // A stored length of 5 beside 6 bytes means that the last one is padding.
    const bool isPadded =
        dataset.GetItem(ServiceGroup, seIntegerValue)
        && static_cast<std::size_t>(dataset.getInteger(ServiceGroup, seIntegerValue)) + 1 == bytes.size();
    return isPadded ? bytes.first(bytes.size() - 1) : bytes;
}
