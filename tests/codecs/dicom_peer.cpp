/*
 * Encodes and decodes pictures with the DCMTK command line tools, so that the codecs can be
 * compared with an independent implementation. A picture is described as a text dump, dump2dcm
 * makes a DICOM file of it, the given program converts that file, and dcmdump writes the pixel
 * data out as raw files to be read back. Each call works in a temporary folder of its own, which
 * is removed on return.
 */
#include "dicom_peer.h"

#include "platform/files/byte_stream.h"

#include <QTemporaryDir>

namespace {

// Builds the dump without pixel data. The caller appends that element, which has the highest tag
// and so belongs at the end.
QString Describe(const QString &transferSyntax, const TPicture &picture)
{
    const TFrameLayout &layout = picture.Layout;
    QString text = "(0002,0010) UI =" + transferSyntax + "\n"
                   + "(0008,0016) UI =SecondaryCaptureImageStorage\n(0008,0018) UI [1.2.3]\n";
    const auto addNumber = [&](const char *tag, int value) {
        text += QString("(0028,%1) US %2\n").arg(tag, QString::number(value));
    };
    addNumber("0002", layout.SamplesPerPixel);
    text += QString("(0028,0004) CS [%1]\n").arg(layout.SamplesPerPixel == 3 ? "RGB" : "MONOCHROME2");
    if (layout.SamplesPerPixel == 3)
        addNumber("0006", layout.PlanarConfiguration);
    addNumber("0010", layout.Height);
    addNumber("0011", layout.Width);
    addNumber("0100", layout.BitsAllocated);
    addNumber("0101", picture.BitsStored);
    // The high bit counts from 0, so 12 stored bits give 11.
    addNumber("0102", picture.BitsStored - 1);
    addNumber("0103", picture.Signed);
    return text;
}

void WriteDicomFile(const QString &fileName, const QString &description)
{
    const QByteArray text = description.toLatin1();
    WriteAll(fileName + ".txt", {text.begin(), text.end()});
    RunProgram("dump2dcm", {fileName + ".txt", fileName});
}

} // namespace

std::vector<std::uint8_t> ReadAll(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(file.Size()));
    file.ReadExactly(bytes.data(), bytes.size());
    return bytes;
}

void WriteAll(const QString &fileName, const std::vector<std::uint8_t> &bytes)
{
    TFileStream file(fileName, TFileMode::Create);
    file.Write(bytes.data(), bytes.size());
    file.Flush();
}

std::vector<std::uint8_t> PeerEncode(const QString &program, const QStringList &options,
                                     const TPicture &picture)
{
    const QTemporaryDir folder;
    const QString pixels = folder.filePath("pixels"), plain = folder.filePath("plain");
    WriteAll(pixels, picture.Pixels);
    // An equals sign before a path makes dump2dcm take the value from that file. The pixels go in
    // as little endian words, the order in which MakePicture() lays them down.
    WriteDicomFile(plain, Describe("LittleEndianExplicit", picture) + "(7fe0,0010) OW =" + pixels + "\n");
    RunProgram(program, QStringList(options) << plain << folder.filePath("encoded"));
    RunProgram("dcmdump", {"+W", folder.path(), folder.filePath("encoded")});
    return ReadAll(folder.filePath("encoded.1.raw")); // item 0 is the offset table
}

std::vector<std::uint8_t> PeerDecode(const QString &program, const QString &transferSyntax,
                                     const std::vector<std::uint8_t> &frame, const TPicture &picture)
{
    const QTemporaryDir folder;
    const QString item = folder.filePath("item"), encoded = folder.filePath("encoded");
    WriteAll(item, frame);
    // Encapsulated pixel data begins with an item for the offset table, left empty here; the frame
    // follows as the second and only other item.
    WriteDicomFile(encoded, Describe(transferSyntax, picture)
                                + "(7fe0,0010) OB (PixelSequence #=2)\n(fffe,e000) pi (no value available)\n"
                                + "(fffe,e000) pi =" + item
                                + "\n(fffe,e0dd) na (SequenceDelimitationItem)\n");
    RunProgram(program, {encoded, folder.filePath("plain")});
    RunProgram("dcmdump", {"+W", folder.path(), folder.filePath("plain")});
    auto pixels = ReadAll(folder.filePath("plain.0.raw"));
    // A grey 8 bit picture of 67 by 41 has 2747 bytes and comes back as 2748, which would not
    // compare equal to the original.
    pixels.resize(DecodedLength(picture.Layout)); // the element is padded to even length
    return pixels;
}
