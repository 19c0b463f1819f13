/*
 * Builds a DICOM object from an image and writes it to a stream or file. The saving methods all go
 * through MakeDicomObject, which copies the stored data set or makes a new one, adds identity,
 * window and scale, and then either lets the stored pixel data leave unchanged or adds frames of
 * the present picture. Stored data leave only if the picture is unchanged and they suit the
 * syntax. MakeDicomObject may change the transfer syntax it was given, and the object has to be
 * saved with the changed one. Films give up the lock while their frames are read.
 */
#include "image_model/formats/dicom_export.h"

#include "database/dicom_text.h"
#include "dicom/dataset.h"
#include "dicom/encoding/wire_format.h"
#include "dicom/functional_groups.h"
#include "dicom/pixel_data.h"
#include "image_model/formats/object_identity.h"
#include "image_model/image/dicom_frame.h"
#include "image_model/image/isobr.h"
#include "image_model/image/stored_pixels.h"
#include "image_model/study/study_item.h"
#include "imaging/film/jpeg_film.h"
#include "imaging/film/play_video.h"
#include "imaging/frame.h"
#include "platform/files/temp_folder.h"
#include "platform/text/code_page.h"
#include "platform/work_steps.h"

#include <QImage>
#include <QScopeGuard>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

// Images as DICOM objects. All is written from a copy of the data set: others may be
// reading the image's own.

namespace {

constexpr const char *SecondaryCapture = "1.2.840.10008.5.1.4.1.1.7";
constexpr const char *Segmentation = "1.2.840.10008.5.1.4.1.1.66.4";

// Others sort by numbers, too, and some devices leave them out.
void AddNumber(TDicomAttributes &attributes, std::uint16_t element, int number)
{
    // A number that is there already stays. Without a positive one the element is added empty.
    TDicomAttribute &item = attributes.Add(0x0020, element);
    if (item.GetCount() == 0 && number > 0)
        item.SetAsInteger(0, number);
}

// Whoever gets the image measures as the user does, who may have calibrated it.
void SetScales(TDicomDataset &object, double scaleX, double scaleY)
{
    // Relative to the second value: 0.2000001 counts as 0.2. A spacing that differs by rounding
    // alone is thus left as the data set has it.
    const auto isNear = [](double a, double b) { return std::abs(a - b) <= 1e-6 * b; };
    double knownX = 0, knownY = 0;
    object.GetScaleXY(knownX, knownY);
    if (isNear(knownX, scaleX) && isNear(knownY, scaleY))
        return;
    // A scale of 1 in both directions stands for not calibrated, so the spacing goes instead of
    // claiming one millimetre per pixel.
    if (scaleX == 1 && scaleY == 1)
        RemovePixelSpacing(object.Attributes());
    else
        SetPixelSpacing(object.Attributes(), scaleY, scaleX);
}

void SetIfPresent(TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element, int value)
{
    if (attributes.GetItem(group, element))
        attributes.AddVariant(group, element, value);
}

// In the character set that a text needs; the data set names it.
void SetText(TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element, const QString &text)
{
    // Plain ASCII needs no character set. The name of the set counts for the whole data set, so
    // texts put in before must be ASCII or UTF-8 as well.
    std::string bytes = ToAnsi(text);
    if (std::ranges::any_of(bytes, [](char c) { return c & 0x80; })) {
        constexpr const char *utf8 = "ISO_IR 192";
        attributes.AddVariant(0x0008, 0x0005, utf8);
        bytes = EncodeDicomString(bytes, utf8);
    }
    attributes.AddVariant(group, element, bytes);
}

// An unknown date is an empty element.
void SetDate(TDicomAttributes &attributes, std::uint16_t group, std::uint16_t element, TDateTime value)
{
    TDicomAttribute &item = attributes.Add(group, element);
    if (value != 0)
        item.SetAsDatetime(0, value);
}

bool Fits(TValueRange range, int bits, bool isSigned)
{
    // For 12 bits the values may go from 0 to 4095, or with a sign from -2048 to 2047. The shift
    // is done in 64 bits, so that 32 bits have a limit, too.
    const std::int64_t end = std::int64_t{1} << (isSigned ? bits - 1 : bits);
    return range.Min >= (isSigned ? -end : 0) && range.Max < end;
}

// Values can have outgrown the bits that the data set knows of: differences, filled margins.
void DescribeGrey(TDicomAttributes &attributes, int bits, bool isSigned, TValueRange range)
{
    // Both kinds of monochrome are kept, as they differ in which end is black. After colour the
    // planar configuration goes as well, since it has a meaning only with several samples per
    // pixel.
    if (attributes.getInteger(0x0028, 0x0002) != 1
        || !attributes.GetString(0x0028, 0x0004).starts_with("MONOCHROME")) {
        attributes.AddVariant(0x0028, 0x0002, 1);
        attributes.AddVariant(0x0028, 0x0004, "MONOCHROME2");
        attributes.Remove(0x0028, 0x0006);
    }
    // A description that still fits is kept. With 16 bits allocated and 12 stored, a largest value
    // of 4095 changes nothing; 4096 leads to the lines below, which declare 16 bits stored and 15
    // as the highest.
    const int stored = attributes.getInteger(0x0028, 0x0101);
    if (attributes.getInteger(0x0028, 0x0100) == bits
        && (attributes.getInteger(0x0028, 0x0103) != 0) == isSigned && stored > 0 && stored <= bits
        && Fits(range, stored, isSigned)) {
        DescribeLowestBits(attributes);
        return;
    }
    attributes.AddVariant(0x0028, 0x0100, bits);
    attributes.AddVariant(0x0028, 0x0101, bits);
    attributes.AddVariant(0x0028, 0x0102, bits - 1);
    attributes.AddVariant(0x0028, 0x0103, isSigned);
}

// Films that never were DICOM objects know their speed from elsewhere.
void AddFrameTime(TDicomAttributes &attributes, const TFrameTimes &times)
{
    // Times that the data set already has take precedence.
    if (times.empty() || !ReadFrameTimes(attributes, static_cast<int>(times.size())).empty())
        return;
    constexpr int frameTime = 0x00181063;
    // Durations are in seconds and the element in milliseconds: 0.04 becomes 40. The first frame
    // speaks for the whole film.
    attributes.Add(0x0018, 0x1063).SetAsFloat(0, 1000 * times.front().Duration);
    // The frame increment pointer names the element that holds the time, by group and element in
    // one number.
    attributes.AddVariant(0x0028, 0x0009, frameTime);
}

TByteBuffer PackedRGB(const QImage &picture)
{
    // Rows of a QImage are padded to multiples of four bytes. At a width of 5 they take 16 bytes,
    // of which 15 are pixels, so they are copied one by one.
    const QImage rgb = picture.convertToFormat(QImage::Format_RGB888);
    const auto rowBytes = static_cast<std::size_t>(rgb.width()) * 3;
    TByteBuffer frame(rowBytes * static_cast<std::size_t>(rgb.height()));
    for (int y = 0; y < rgb.height(); ++y)
        std::memcpy(frame.Data() + rowBytes * static_cast<std::size_t>(y), rgb.constScanLine(y), rowBytes);
    return frame;
}

// Native bytes are the same in every native syntax, and what was packed with loss is unpacked as it
// is shown. Nothing else is converted: colours of a palette would leave as others.
int SyntaxOfStored(int stored, int wanted)
{
    // With a native syntax wanted, stored JPEG with loss is unpacked, while lossless data keep
    // their own syntax. Native data leave as explicit little endian if a packed syntax is wanted,
    // for they are not packed on the way.
    if (IsNativeSyntax(wanted) && (IsNativeSyntax(stored) || IsLossySyntax(stored)))
        return wanted;
    return IsNativeSyntax(stored) ? int{tsExplicitLittle} : stored;
}

// Whether the pixel data of an unchanged picture can leave as they came; else the picture does.
bool MayStoredPixelsLeave(const TDicomDataset &object, int syntax, bool isAnonymous)
{
    // Packed frames are files of a kind and can carry texts of their own. They are looked through
    // only for an anonymous copy in a packed syntax, and only after the other test has passed.
    const TWorkPart firstHalf(0, 0.5);
    return ArePixelsFitFor(object, syntax)
           && !(isAnonymous && !IsNativeSyntax(syntax) && MayFramesHoldTexts(object));
}

} // namespace

// Packing loses nothing for 8 and 16 bits but does for 24-bit colour. Other depths are written
// unpacked even if packing was asked for.
int ExportSyntax(TFormatExportDicomFiles format, int bitCount)
{
    if (format == dffImplicit)
        return tsImplicitLittle;
    if (format == dffPacked && (bitCount == 8 || bitCount == 16))
        return tsJpegLosslessSV1;
    if (format == dffPacked && bitCount == 24)
        return tsJpegBaseline;
    return tsExplicitLittle;
}

void TIsobr::SaveToStreamDicom(TByteStream &stream, int transferSyntax)
{
    // The syntax is passed by reference. What is written below is the one that the object really
    // needs, which can differ from the caller's.
    const std::unique_ptr<TDicomDataset> object = MakeDicomObject(transferSyntax, PatientAnonymization);
    object->SaveToStream(stream, {.TransferSyntax = transferSyntax});
}

void TIsobr::SaveToFileDicom(const QString &fileName)
{
    SaveToFileDicom(fileName, FormatExportDicomFiles);
}

void TIsobr::SaveToFileDicom(const QString &fileName, TFormatExportDicomFiles format)
{
    SaveToFileDicom(fileName, ExportSyntax(format, BitCount()));
}

void TIsobr::SaveToFileDicom(const QString &fileName, const QString &sourceAETitle)
{
    SaveToFileDicom(fileName, ExportSyntax(FormatExportDicomFiles, BitCount()), sourceAETitle);
}

void TIsobr::SaveToFileDicom(const QString &fileName, int transferSyntax, const QString &sourceAETitle)
{
    const std::unique_ptr<TDicomDataset> object = MakeDicomObject(transferSyntax, PatientAnonymization);
    if (!sourceAETitle.isEmpty())
        object->InfoAttributes().AddVariant(0x0002, 0x0016, ToAnsi(sourceAETitle));
    // Making the object of a film has taken the first half of the progress; for a single picture
    // saving has the whole of it.
    const TWorkPart rest(FIsKino ? 0.5 : 0, 1);
    object->SaveToFile(fileName, {.TransferSyntax = transferSyntax});
}

std::unique_ptr<TDicomDataset> TIsobr::SaveToFileOfBatch(const QString &fileName, bool isAnonymous)
{
    int syntax = ExportSyntax(FormatExportDicomFiles, BitCount());
    std::unique_ptr<TDicomDataset> object = MakeDicomObject(syntax, isAnonymous);
    const TWorkPart rest(FIsKino ? 0.5 : 0, 1);
    object->SaveToFile(fileName, {.TransferSyntax = syntax, .OfBatch = true});
    // The pixels are on disk by now. The caller gets the description alone, so a long batch does
    // not pile up pictures in memory.
    object->Attributes().RemoveImage();
    return object;
}

// Tells a segmentation of which only the description is left. It is asked before an object is
// handed out, and MakeDicomObject then throws.
bool TIsobr::IsSegmentationWithoutData() const
{
    const std::scoped_lock lock(FLock);
    if (FDicomImageDataType != ditSegmentationData || FStoredPixels || !FDicomDataSet)
        return false;
    // Surfaces have neither rows nor pixels; a file that was cut before its rows is told by its class.
    const TDicomAttributes &attributes = FDicomDataSet->Attributes();
    return attributes.getInteger(0x0028, 0x0010) > 0 || attributes.GetString(0x0008, 0x0016) == Segmentation;
}

std::unique_ptr<TDicomDataset> TIsobr::MakeDicomObject(int &transferSyntax, bool isAnonymous)
{
    if (FIsKino && !Empty()) {
        const TWorkPart firstHalf(0, 0.5);
        // Done before the lock is taken, and before AreFramesTooLong, which multiplies by the
        // number of frames.
        UnpackKino(); // tells how many frames it has
    }
    // The lock must allow the same thread to take it again, as methods called below do so.
    const std::scoped_lock lock(FLock);
    const bool isTooLong = FIsKino && AreFramesTooLong();
    const bool asItCame = LeavesAsItCame();
    auto object = FDicomDataSet ? CopyStoredObject() : CreateDicomDatasetFromProtocol();
    TDicomAttributes &attributes = object->Attributes();
    // Under its UID an archive would put the empty object in place of the whole one.
    if (IsSegmentationWithoutData())
        throw std::runtime_error("Данные сегментации не сохранились: в базе данных есть только её описание.");
    AddMissingUIDs(attributes);
    AddNumber(attributes, 0x0011, FIsobrDataID.NumberSerii);
    AddNumber(attributes, 0x0013, FIsobrDataID.NumberIsobr);
    if (!Empty()) {
        const TIsobrData data = DataWithoutSum();
        // Written if the user has changed it or a grey picture has none yet; a width of 0 or less
        // counts as no window.
        const TStoredWindow window{data.WCenter, data.WWidth};
        const bool isGrey = BitCount() == 8 || IsGrey16();
        // A device's own can have fractions, and differ from frame to frame.
        if (window.Width > 0
            && (window != SourceWindow() || (isGrey && ReadWindowToShow(attributes).Width == 0)))
            SetWindowToShow(attributes, window, isGrey);
        SetScales(*object, FScaleX, FScaleY);
    }
    const int stored = object->StoredSyntax();
    // A film too long for native pixel data stays packed if it is stored with loss, whatever
    // syntax was asked for. Unpacked it would not fit the length field.
    const int storedSyntax =
        isTooLong && IsLossySyntax(stored) ? stored : SyntaxOfStored(stored, transferSyntax);
    // An object without a picture leaves as it is, with the description and whatever pixel data it
    // has.
    if (Empty() || (asItCame && MayStoredPixelsLeave(*object, storedSyntax, isAnonymous))) {
        transferSyntax = storedSyntax;
    } else {
        // Native pixel data have one 32-bit length for all frames together, packed ones a length
        // for each piece. Greys are packed without loss, colours as JPEG.
        if (isTooLong && IsNativeSyntax(transferSyntax))
            transferSyntax = BitCount() == 8 || IsGrey16() ? tsJpegLosslessSV1 : tsJpegBaseline;
        // The copy has already been given the stored pixels. They have to go before frames are
        // added, or the object would hold both.
        if (asItCame) {
            attributes.RemoveImage();
            NamePictureCopy(attributes, FIsKino ? FKinoFrameCount : 1);
        }
        // A false answer leaves no frames behind, so adding them the ordinary way can follow
        // directly.
        if (!isTooLong || !AddJpegPictures(*object, isAnonymous))
            AddDicomFrames(*object);
        NamePixels(attributes);
        if (!ChangedObject().UID.empty()) // the icon shows the original
            attributes.Remove(0x0088, 0x0200);
        // If the object already holds pictures in this syntax, as after AddJpegPictures, they are
        // not packed again and no new loss has to be named.
        if (IsLossySyntax(transferSyntax) && object->StoredSyntax() != transferSyntax)
            NameLossyCopy(attributes);
    }
    // Comes after the steps that fill in the data set, so that none of them can bring the name
    // back.
    if (isAnonymous)
        HidePatientName(attributes);
    return object;
}

// Whoever has changed the pixels or made another object of the image has given it a UID.
bool TIsobr::LeavesAsItCame()
{
    // With no picture in memory there is nothing that could have changed, so it only matters
    // whether stored pixels exist.
    if (!FStoredPixels || Empty())
        return FStoredPixels != nullptr;
    const std::string uid = FDicomDataSet ? ReadIdentity(FDicomDataSet->Attributes()).UID : std::string();
    // The UID of the data set must still be that of the stored pixels. A different or empty one,
    // or a changed object, means that the picture has to be written anew.
    return !uid.empty() && uid == FStoredPixels->UID() && ChangedObject().UID.empty();
}

std::unique_ptr<TDicomDataset> TIsobr::CopyStoredObject()
{
    auto object = std::make_unique<TDicomDataset>();
    object->InfoAttributes().Assign(FDicomDataSet->InfoAttributes());
    object->Attributes().Assign(FDicomDataSet->Attributes());
    // Added to the copy, not to the image's own data set.
    if (LeavesAsItCame())
        FStoredPixels->AddTo(*object);
    return object;
}

bool TIsobr::AreFramesTooLong() const
{
    // Bytes of a pixel as it is exported: greys keep their depth, while all else becomes RGB with
    // three, whatever it takes in memory.
    const int pixelSize = BitCount() == 8 || IsGrey16() ? BitCount() / 8 : 3;
    // The first factor is widened so that the product is reckoned in 64 bits. A colour film of
    // 1920 by 1080 takes 6220800 bytes a frame and reaches the limit at 691 frames. The limit
    // itself is excluded, as that value means an undefined length.
    return std::int64_t{pixelSize} * Width() * Height() * FKinoFrameCount >= UndefinedLength;
}

// Gives the object the JPEG pictures of the film file as they lie there, without unpacking them.
// False means that the film is of another kind, or that its pictures may hold texts which an
// anonymous copy must not carry.
bool TIsobr::AddJpegPictures(TDicomDataset &object, bool isAnonymous)
{
    const ThxPlayVideo *const video = FKinoFile.Open();
    const TJpegFilm *const film = video ? video->JpegFilm() : nullptr;
    const std::string_view colorModel = film ? film->ColorModel() : std::string_view();
    if (colorModel.empty())
        return false;
    TDicomAttributes &attributes = object.Attributes();
    TDicomAttribute &pixels = attributes.Add(0x7FE0, 0x0010);
    // The frames refer to places in this stream, so it has to be in the object before the first is
    // added.
    object.SetStreamAndFileName(FKinoFile.ReadAVI(), {}, false);
    for (const auto &[position, size] : film->Pictures()) {
        // The pictures need not lie next to each other, so each one's place is sought.
        object.ImageStream()->SetPosition(position);
        pixels.AddFrame(std::make_unique<TDicomImageData>(tsJpegBaseline, size, *object.ImageStream()));
    }
    if (isAnonymous) {
        const TWorkPart firstHalf(0, 0.5);
        FLock.unlock(); // it reads the whole film
        // The caller's own guard releases the lock later, so it has to be held again on every way
        // out, an exception included.
        const auto lockAgain = qScopeGuard([this] { FLock.lock(); });
        if (MayFramesHoldTexts(object)) {
            attributes.RemoveImage();
            return false;
        }
    }

    if (colorModel == "MONOCHROME2") {
        // JPEG pictures of this kind have 8 bits without a sign, so the full range is given
        // instead of searching the film for it.
        DescribeGrey(attributes, 8, false, {0, 255});
        const TIsobrData data = DataWithoutSum(); // without a window readers choose one
        SetWindowToShow(attributes, {data.WCenter, data.WWidth}, true);
    } else {
        DescribeAsRGB(attributes);
        // The description for RGB names its own colour model. This has to come after it, or
        // colours would be read wrongly.
        attributes.AddVariant(0x0028, 0x0004, colorModel);
    }
    // The pictures have been through lossy packing before, and this flag says so.
    attributes.AddVariant(0x0028, 0x2110, "01");
    DescribeFrames(attributes);
    return true;
}

void TIsobr::AddDicomFrames(TDicomDataset &object)
{
    const TImgRef reference(*this);
    if (FDIB.Bits.Empty())
        throw std::runtime_error("Пиксели изображения не загружены.");
    TDicomAttributes &attributes = object.Attributes();
    TDicomAttribute &pixels = attributes.Add(0x7FE0, 0x0010);
    // Pictures of fewer than 8 bits count as colour, too, for their palettes are resolved into
    // RGB.
    const bool inColor = BitCount() != 8 && !IsGrey16();
    TValueRange range{0, 0};
    const auto frameOf = [&](TByteSpan bits) {
        if (BitCount() < 8)
            return PackedRGB(PlainPicture());
        if (!inColor) {
            // Gathered over all frames, since one bright frame late in a film can need more bits
            // than the first. It starts at 0 to 0, so zero always lies within it.
            const TValueRange frame = PixelRange({bits.data(), PixelFormat(), Width(), Height()});
            range = {std::min(range.Min, frame.Min), std::max(range.Max, frame.Max)};
        }
        return MakeDicomFrame(bits, Width(), Height(), BitCount());
    };

    if (FIsKino) { // a film need not fit into memory
        // Counted atomically, so that two exports at the same time do not write to one file.
        static std::atomic<int> number = 0;
        const QString fileName = TempFolder() + "/export" + QString::number(++number) + ".raw";
        object.SetStreamAndFileName(std::make_unique<TFileStream>(fileName, TFileMode::Create), fileName,
                                    true);
        TByteStream &file = *object.ImageStream();
        std::int64_t frameSize = 0;
        const TWorkPart firstHalf(0, 0.5); // the frames go through a file of their own
        FLock.unlock();                    // views may show the film meanwhile
        // Takes the lock again even if reading a frame throws; the caller counts on holding it.
        const auto lockAgain = qScopeGuard([this] { FLock.lock(); });
        ForEachKinoFrame([&](TByteSpan bits) {
            const TByteBuffer frame = frameOf(bits);
            // The size of the last frame is used for all of them below, which holds because they
            // share width, height and depth.
            frameSize = static_cast<std::int64_t>(frame.Size());
            file.Write(frame.Data(), frame.Size());
        });
        // The place is set just once: the loop relies on each frame leaving the stream at the
        // start of the next.
        file.SetPosition(0);
        for (int i = 0; i < FKinoFrameCount; ++i)
            pixels.AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, frameSize, file));
    } else {
        pixels.AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, frameOf(FDIB.Bits.Span())));
    }

    // Only after the frames, as the range of greys is not complete before.
    if (inColor)
        DescribeAsRGB(attributes);
    else
        DescribeGrey(attributes, BitCount(), IsGrey16() && !FDicomHeaderData.PixelRepresentation, range);
    DescribeFrames(attributes);
}

void TIsobr::DescribeFrames(TDicomAttributes &attributes) const
{
    attributes.AddVariant(0x0028, 0x0010, Height());
    attributes.AddVariant(0x0028, 0x0011, Width());
    if (FIsKino) {
        attributes.AddVariant(0x0028, 0x0008, FKinoFrameCount);
        AddFrameTime(attributes, KinoFrameTimes());
    } else {
        // A single picture taken from a film must not keep the film's number of frames.
        SetIfPresent(attributes, 0x0028, 0x0008, 1);
    }
}

// Makes the data set of an image that never had one, from the study and the fields of the image.
// Without a study the defaults of an empty one are used. The pixels themselves are added later.
std::unique_ptr<TDicomDataset> TIsobr::CreateDicomDatasetFromProtocol()
{
    const std::scoped_lock lock(FLock);
    const bool hasStudy = FProtocolData != nullptr;
    const TImagesProtocolData2 study = hasStudy ? FProtocolData->ProtocolData() : TImagesProtocolData2();
    auto dataset = std::make_unique<TDicomDataset>();
    TDicomAttributes &attributes = dataset->Attributes();
    SetText(attributes, 0x0010, 0x0010,
            TransliteratePatientName ? TransliteratePatientName(study.PatientName) : study.PatientName);
    // Of a study that came with DICOM files its number says nothing.
    attributes.AddVariant(0x0010, 0x0020,
                          study.DatabaseID == 0 && !study.StudyUID.isEmpty()
                              ? ToAnsi(study.PatientID)
                              : CardName(study, hasStudy ? study.NumberKartProt : 1));
    const QChar sex = study.PatientSex.toLower();
    // The letters are those of the Russian words for female and male; anything else is left empty
    // as not known.
    attributes.AddVariant(0x0010, 0x0040, sex == u'ж' ? "F" : sex == u'м' ? "M" : "");
    SetDate(attributes, 0x0010, 0x0030, std::trunc(study.PatientDateOfBirth));

    attributes.AddVariant(0x0008, 0x0008, "ORIGINAL\\PRIMARY\\\\0001");
    attributes.AddVariant(0x0008, 0x0016, SecondaryCapture);
    attributes.AddVariant(0x0008, 0x0060, "SC");
    attributes.AddVariant(0x0008, 0x0070, "Velmarin");
    attributes.AddVariant(0x0020, 0x0010, std::to_string(study.NumberIsslProt));
    AddMissingUIDs(attributes);
    const TDateTime studyTime = hasStudy ? study.DateTimeIssl : NowDateTime();
    // Dates of the study, series, acquisition and content. The matching times lie 0x10 higher, so
    // 0x0021 goes with 0x0031. The study has its own moment, the other three share that of the
    // image.
    for (const std::uint16_t element : {0x0020, 0x0021, 0x0022, 0x0023}) {
        const TDateTime value = element == 0x0020 ? studyTime : FIsobrDataID.DateTime;
        SetDate(attributes, 0x0008, element, std::trunc(value));
        // The part behind the point is the time of day, 0.5 being noon. It counts forward even in
        // dates below zero, hence the absolute value.
        if (value != 0)
            attributes.Add(0x0008, element + 0x0010).SetAsDatetime(0, std::abs(value - std::trunc(value)));
    }
    attributes.AddVariant(0x0020, 0x0011, FIsobrDataID.NumberSerii);
    attributes.AddVariant(0x0020, 0x0013, FIsobrDataID.NumberIsobr);
    if (const QString &clinic = FDicomHeaderData.InstitutName; !clinic.isEmpty())
        SetText(attributes, 0x0008, 0x0080, clinic);
    if (const QString &comment = FDicomHeaderData.ImageComment; !comment.isEmpty())
        SetText(attributes, 0x0020, 0x4000, comment);
    // The element needs two directions, for rows and for columns, parted by a backslash; a single
    // one is left out.
    if (const QString &orientation = FDicomHeaderData.PatientOrientation; orientation.contains('\\'))
        attributes.AddVariant(0x0020, 0x0020, ToAnsi(orientation));
    if (Empty())
        return dataset;

    const bool isSigned = IsGrey16() && !FDicomHeaderData.PixelRepresentation;
    const TIsobrData data = DataWithoutSum();
    attributes.AddVariant(0x0028, 0x0010, Height());
    attributes.AddVariant(0x0028, 0x0011, Width());
    if (BitCount() == 8 || IsGrey16()) {
        // The range is not known yet and is given as zero. AddDicomFrames describes the greys
        // again once it has seen them.
        DescribeGrey(attributes, BitCount(), isSigned, {});
        attributes.AddVariant(0x0028, 0x1052, data.RescaleIntercept);
        // Set as a floating-point number, so that a slope with a fraction is kept.
        attributes.Add(0x0028, 0x1053).SetAsFloat(0, FDicomHeaderData.RescaleSlope);
        attributes.AddVariant(0x0028, 0x1054, "US");
        attributes.AddVariant(0x0028, 0x1050, data.WCenter);
        attributes.AddVariant(0x0028, 0x1051, data.WWidth);
    } else {
        DescribeAsRGB(attributes);
    }
    if (FIsKino)
        attributes.AddVariant(0x0028, 0x0008, FKinoFrameCount);
    if (BitCount() == 8 || IsGrey16()) {
        // The smallest and largest pixel value, which have a meaning for greys alone.
        attributes.AddVariant(0x0028, 0x0106, data.Pmin);
        attributes.AddVariant(0x0028, 0x0107, data.Pmax);
    }
    if (Calibrated()) // nobody shall measure millimetres in a photo
        SetPixelSpacing(attributes, FScaleY, FScaleX);
    return dataset;
}
