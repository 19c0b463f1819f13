#pragma once

#include "platform/byte_buffer.h"

#include <string>
#include <vector>

class TDicomAttributes;

struct TDicomWaveformChannel {
    double ChannelBaseline = 0;
    double ChannelSensitivityCorrectionFactor = 1;
    double ChannelTimeSkew = 0;
    std::string ChannelSensitivityUnits; // a code such as "uV"
    std::string ChannelSource;           // such as "Lead I"
};

// The first group of channels in an object with curves, such as an ECG. The samples stay in
// the data set, channel by channel for each moment.
class TDicomWaveForm {
public:
    explicit TDicomWaveForm(const TDicomAttributes &attributes);

    const std::vector<TDicomWaveformChannel> &Items() const { return FChannels; }
    int NumberofWaveformChannels() const { return FNumberofWaveformChannels; }
    int NumberofWaveformSamples() const { return FNumberofWaveformSamples; }
    double SamplingFrequency() const { return FSamplingFrequency; } // a second
    const std::string &WaveformSampleInterpretation() const { return FWaveformSampleInterpretation; }
    int WaveformBitsAllocated() const { return FWaveformBitsAllocated; }
    TByteSpan Buffer() const { return FBuffer; }

private:
    std::vector<TDicomWaveformChannel> FChannels;
    int FNumberofWaveformChannels = 0, FNumberofWaveformSamples = 0, FWaveformBitsAllocated = 0;
    double FSamplingFrequency = 0;
    std::string FWaveformSampleInterpretation;
    TByteSpan FBuffer;
};
