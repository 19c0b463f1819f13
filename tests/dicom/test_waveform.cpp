#include "dicom/dataset.h"
#include "dicom/waveform.h"
#include "support/samples.h"

#include <gtest/gtest.h>

TEST(Waveform, ReadsAnECG)
{
    TDicomDataset object;
    object.LoadFromFile(SampleFile("waveform_ecg"), false);
    const TDicomWaveForm curves(object.Attributes());
    EXPECT_EQ(curves.NumberofWaveformChannels(), 12);
    EXPECT_EQ(curves.NumberofWaveformSamples(), 10000);
    EXPECT_EQ(curves.SamplingFrequency(), 1000);
    EXPECT_EQ(curves.WaveformSampleInterpretation(), "SS");
    EXPECT_EQ(curves.Buffer().size(), 12u * 10000 * 2);
    ASSERT_EQ(curves.Items().size(), 12u);
    EXPECT_EQ(curves.Items()[0].ChannelSource, "Lead I (Einthoven)");
    EXPECT_EQ(curves.Items()[0].ChannelSensitivityUnits, "uV");
    EXPECT_EQ(curves.Items()[0].ChannelSensitivityCorrectionFactor, 1);
    EXPECT_TRUE(TDicomWaveForm(TDicomAttributes()).Items().empty());
}
