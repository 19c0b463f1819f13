/*
 * Reads the first waveform group of a data set into plain members once, at construction. Each
 * channel item becomes one record, with its units and source taken from nested code sequences. The
 * samples are only referred to, so the data set must outlive the object.
 */
#include "dicom/waveform.h"

#include "dicom/sequence_items.h"

namespace {

std::string CodeText(const TDicomAttributes &channel, std::uint16_t sequence, std::uint16_t element)
{
    const TDicomAttributes *code = ItemOf(channel, 0x003A, sequence);
    return code ? code->GetString(0x0008, element) : std::string();
}

TDicomWaveformChannel ReadChannel(const TDicomAttributes &item)
{
    TDicomWaveformChannel channel;
    channel.ChannelBaseline = item.GetFloat(0x003A, 0x0213);
    // A missing factor keeps the default of 1, which leaves samples unscaled.
    if (item.GetItem(0x003A, 0x0212))
        channel.ChannelSensitivityCorrectionFactor = item.GetFloat(0x003A, 0x0212);
    channel.ChannelTimeSkew = item.GetFloat(0x003A, 0x0214);
    // Units take the code value, such as "uV", while the source takes the readable code meaning.
    channel.ChannelSensitivityUnits = CodeText(item, 0x0211, 0x0100);
    channel.ChannelSource = CodeText(item, 0x0208, 0x0104);
    return channel;
}

} // namespace

TDicomWaveForm::TDicomWaveForm(const TDicomAttributes &attributes)
{
    const TDicomAttributes *group = ItemOf(attributes, 0x5400, 0x0100);
    // Without a group, the counts stay 0 and the buffer empty.
    if (!group)
        return;
    FNumberofWaveformSamples = group->getInteger(0x003A, 0x0010);
    FNumberofWaveformChannels = group->getInteger(0x003A, 0x0005);
    FSamplingFrequency = group->GetFloat(0x003A, 0x001A);
    const TDicomAttribute *channels = group->GetItem(0x003A, 0x0200);
    for (int i = 0; channels && channels->GetAttributes(i); ++i)
        FChannels.push_back(ReadChannel(*channels->GetAttributes(i)));
    FWaveformBitsAllocated = group->getInteger(0x5400, 0x1004);
    FWaveformSampleInterpretation = group->GetString(0x5400, 0x1006);
    const TDicomAttribute *data = group->GetItem(0x5400, 0x1010);
    if (const TOBStream *bytes = data ? data->GetOBData(0) : nullptr)
        FBuffer = bytes->Span();
}
