#include "dicom/uid_registry.h"

#include "support/errors.h"

#include <gtest/gtest.h>

TEST(UIDRegistry, TurnsUIDsIntoConstantsAndBack)
{
    const TUID &registry = DicomUIDRegistry();
    EXPECT_EQ(registry.Count(), 164);

    const TUIDEntry &explicitLittle = registry.getUIDEntryByValue("1.2.840.10008.1.2.1");
    EXPECT_EQ(explicitLittle.Constant, tsExplicitLittle);
    EXPECT_EQ(explicitLittle.UIDType, uidTransferSyntax);
    EXPECT_EQ(explicitLittle.ShortName, "EL");
    EXPECT_EQ(registry.getUIDEntryByIndex(tsImplicitLittle).AsLongString(),
              "1.2.840.10008.1.2:IL:Implicit VR Little Endian Transfer Syntax");

    const std::pair<int, const char *> cases[] = {
        {tsUnknown, "private"},
        {tsRLE, "1.2.840.10008.1.2.5"},
        {tsJpegLossless, "1.2.840.10008.1.2.4.57"},
        {tsJpegLSLossless, "1.2.840.10008.1.2.4.80"},
        {tsJpeg2000Lossless, "1.2.840.10008.1.2.4.90"},
        {0x1001, "1.2.840.10008.1.1"},
        {0x1017, "1.2.840.10008.5.1.4.1.1.2"},
        {0x3008, "1.2.840.10008.5.1.1.32"},
        {0x4001, "1.2.840.10008.1.20.1.1"},
        // Classes that once shared a constant and changed into each other on the way back.
        {0x1063, "1.2.840.10008.5.1.4.1.1.88.40"},
        {0x1065, "1.2.840.10008.5.1.4.1.1.88.50"},
        {0x107D, "1.2.840.10008.5.1.4.1.1.88.4"},
        {0x1066, "1.2.840.10008.5.1.4.1.1.88.67"},
    };
    for (const auto &[constant, uid] : cases) {
        EXPECT_EQ(registry.AsString(constant), uid);
        EXPECT_EQ(registry.getUIDEntryByValue(uid).Constant, constant) << uid;
    }
}

TEST(UIDRegistry, RaisesForWhatItDoesNotKnow)
{
    const TUID &registry = DicomUIDRegistry();
    EXPECT_EQ(ErrorOf([&] { registry.getUIDEntryByIndex(0x2017); }), "UID not found");
    EXPECT_EQ(ErrorOf([&] { registry.getUIDEntryByValue("1.2.3"); }), "Unknown UID: '1.2.3'");
    EXPECT_EQ(registry.FindByIndex(0x7000), nullptr);
    EXPECT_EQ(registry.FindByValue("1.2.840.10008.1.2 "), nullptr); // callers trim the padding
}
