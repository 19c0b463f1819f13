/*
 * Makes new images out of existing ones: whole clones, single frames of a film, copies for
 * printing, and blank images that take over a header. CloneIsobr copies pixels and film state, and
 * TakeDescription the rest. The two frame methods start from such a clone, cut it off from series
 * and film, and then correct its DICOM header, for which KeepHeaderOfFrame reduces an enhanced
 * header to one frame. Pixels and description are copied under the source's lock, which is
 * released before the series is set.
 */
#include "archive/local_images.h"
#include "dicom/dataset.h"
#include "dicom/functional_groups.h"
#include "dicom/new_uid.h"
#include "image_model/formats/measurements.h"
#include "image_model/image/dicom_overlay.h"
#include "image_model/image/isobr.h"
#include "image_model/image/window_level.h"
#include "image_model/study/study_item.h"

// Copies of images. They share study, series and cine file with the original, and nothing else.

IIsobr TIsobr::CloneIsobr()
{
    auto copy = std::make_shared<TIsobr>();
    {
        const TImgRef reference(*this);
        const std::scoped_lock lock(FLock);
        // An image without pixels, or one whose buffer cannot be made, still passes on its
        // description and film state.
        if (!Empty() && copy->CreateIsobrBuffer(Width(), Height(), BitCount(), FDIB.Grey16)) {
            copy->FDIB.Colors = FDIB.Colors;
            copy->ReplaceBits(TByteBuffer::CopyOf(FDIB.Bits.Span()));
        }
        copy->TakeDescription(*this);
        copy->FIsKino = FIsKino.load();
        copy->FSummaKadrKino = FSummaKadrKino.load();
        copy->FFilmData = FFilmData;
        copy->FKinoFile.Borrow(FKinoFile);
        copy->FKinoFrameCount = FKinoFrameCount;
        copy->FKinoFrameRate = FKinoFrameRate;
        copy->FNumberMinFrame = FNumberMinFrame;
    }
    copy->SetSeries(Series());
    return copy;
}

// All but pixels, film and series. The steps that led to the pixels stay behind: what has them
// already must not go through them again.
void TIsobr::TakeDescription(TIsobr &source)
{
    FProtocolData = source.FProtocolData;
    FIsobrDataID = source.FIsobrDataID;
    FTomoSyntesis = source.FTomoSyntesis.load();
    FIsobrData = source.FIsobrData;
    FScaleX = source.FScaleX;
    FScaleY = source.FScaleY;
    ++FScaleChanges;
    FLut = source.FLut;
    FLUTTableChanged = source.FLUTTableChanged;
    FPaletteCustom = source.FPaletteCustom;
    FDicomImageDataType = source.FDicomImageDataType;
    FDicomHeaderData = source.FDicomHeaderData;
    FStoredPixels = source.FStoredPixels;
    if (source.FDicomDataSet) {
        CopyDicomDatasetWithoutPixels(*source.FDicomDataSet);
        LoadDicomOverlay();
    }

    // Measurements, overlays and tools travel through memory in the form of the stored record.
    // They must be loaded in the order in which they were written, and they reach this image only
    // with MoveToImage.
    TMemoryStream stream;
    SaveMeasurements(stream, source);
    SaveOverlays(stream, source);
    source.MeasuringToolList().SaveToStream(stream);
    stream.SetPosition(0);
    TLoadedMeasurements measurements(*this);
    measurements.LoadMeasurements(stream);
    measurements.LoadOverlays(stream);
    measurements.LoadTools(stream);
    measurements.MoveToImage();
    FExportedPixels = FPixelChanges;
    if (const TObjectIdentity &object = source.ChangedObject(); !object.UID.empty())
        SetIdentity(object);
    // Stands last, so that nothing done above leaves a fresh copy marked as changed.
    FModified = false;
}

// Makes a still image of the frame now shown. With subtract the pixels are taken to be differences
// between frames, so window, sign and lookup table of the original no longer describe them and are
// replaced or dropped.
IIsobr TIsobr::CloneIsobrFrameFromKino(bool subtract)
{
    const IIsobr copy = CloneIsobr();
    copy->SetSeries(nullptr);
    const std::scoped_lock lock(copy->FLock);
    copy->FIsKino = copy->FSummaKadrKino = false;
    copy->FreeKinoFile();
    // The frame number is asked of the original, as the copy has just given up its film.
    copy->KeepHeaderOfFrame(KinoCurrentFrame());
    copy->BecomeNewObject();
    // Differences can be negative.
    const bool isSigned = subtract && copy->IsGrey16();
    if (isSigned)
        copy->FDicomHeaderData.PixelRepresentation = false;
    // A table made for the original values does not fit differences; the sequence 0028,3010 goes
    // below for the same reason.
    if (subtract)
        copy->FLut.clear();
    if (!copy->FDicomDataSet)
        return copy;

    TDicomAttributes &attributes = copy->FDicomDataSet->Attributes();
    // Without create an element is only corrected where it already stands, so a header that has no
    // number of frames does not gain one. The window is forced in for differences, because readers
    // would otherwise have none that fits.
    const auto set = [&](std::uint16_t group, std::uint16_t element, int value, bool create) {
        if (create || attributes.GetItem(group, element))
            attributes.AddVariant(group, element, value);
    };
    set(0x0028, 0x0008, 1, false);
    set(0x0028, 0x1050, copy->WindowCenter(), subtract);
    set(0x0028, 0x1051, copy->WindowWidth(), subtract);
    if (isSigned)
        set(0x0028, 0x0103, 1, false);
    if (subtract)
        attributes.Remove(0x0028, 0x3010);
    set(0x0020, 0x0011, copy->FIsobrDataID.NumberSerii, true);
    set(0x0020, 0x0013, copy->FIsobrDataID.NumberIsobr, true);
    // The parsed header is kept in step with the data set, which has just been given the same
    // numbers.
    copy->FDicomHeaderData.NumberSerii = copy->FIsobrDataID.NumberSerii;
    copy->FDicomHeaderData.NumberImage = copy->FIsobrDataID.NumberIsobr;
    return copy;
}

// Enhanced objects know the place and the scale of every frame. The picture looks as before.
void TIsobr::KeepHeaderOfFrame(int frame)
{
    if (!FDicomDataSet)
        return;
    TDicomAttributes &attributes = FDicomDataSet->Attributes();
    // These are the shared and the per-frame functional groups. A header with neither is a plain
    // one and stays as it is.
    if (!attributes.GetItem(0x5200, 0x9229) && !attributes.GetItem(0x5200, 0x9230))
        return;
    KeepFunctionsOfFrame(attributes, frame);
    // Readers of plain images look for these at the top.
    for (const std::uint16_t element : {0x0032, 0x0037}) {
        const TDicomAttribute *found = FindFrameFunction(attributes, 0x0020, element);
        for (int i = 0; found && i < found->GetCount(); ++i)
            attributes.Add(0x0020, element).SetAsFloat(i, found->GetAsFloat(i));
    }
    // The window is first expressed in stored pixel values, using the rescale still in force. A
    // frame can have another slope or intercept, and the same window numbers would then show other
    // greys; going back from stored values keeps the look.
    const double slope = FDicomHeaderData.RescaleSlope;
    const int center = GetStoredWindowCenter(WindowCenter(), RescaleIntercept(), slope);
    const int width = GetStoredWindowWidth(WindowWidth(), slope);
    const TRescale rescale = ReadRescale(attributes);
    const bool isScaled = rescale.Slope != slope || rescale.Intercept != RescaleIntercept();
    // The data set is handed in again so that the fields read from it follow the reduced header.
    // References into it are not used after this, which is why the rescale is read before.
    TakeDicomHeader(std::move(FDicomDataSet));
    if (!isScaled)
        return;
    FIsobrData.RescaleIntercept = rescale.Intercept;
    SetStoredWindow(width, center);
}

// Extracts a frame by number, counted from 0, so frame 0 becomes image number 1. The film itself
// is moved to that frame and stays there.
IIsobr TIsobr::GetImageFrameFromKino(int frame)
{
    const TImgRef reference(*this);
    MoveImageFrameFromKino(frame);
    const IIsobr copy = CloneIsobr();
    copy->SetSeries(nullptr);
    const std::scoped_lock lock(copy->FLock);
    copy->FIsKino = false;
    copy->FreeKinoFile();
    copy->FIsobrDataID.NumberIsobr = frame + 1;
    if (!copy->FDicomDataSet)
        return copy;

    TDicomAttributes &attributes = copy->FDicomDataSet->Attributes();
    // The frame's UID is built from that of the film and the frame number, which keeps the frames
    // of one film apart. An empty UID is left alone.
    if (const std::string uid = attributes.GetString(0x0008, 0x0018); !uid.empty())
        attributes.AddVariant(0x0008, 0x0018, JoinUID(uid, frame + 1));
    if (attributes.GetItem(0x0028, 0x0008))
        attributes.AddVariant(0x0028, 0x0008, 1);
    attributes.AddVariant(0x0020, 0x0013, frame + 1);
    copy->KeepHeaderOfFrame(frame);
    copy->TakeDicomHeader(std::move(copy->FDicomDataSet));

    // Fetched anew, because the data set was given away and taken back.
    TDicomAttributes &own = copy->FDicomDataSet->Attributes();
    const TDicomAttribute *center = FindFrameFunction(own, 0x0028, 0x1050);
    const TDicomAttribute *width = FindFrameFunction(own, 0x0028, 0x1051);
    // Used only as a pair. Both values are read before the top-level elements are written, since
    // the pointers may lead to those very elements.
    if (center && width) {
        copy->FIsobrData.WCenter = center->GetAsInteger(0);
        copy->FIsobrData.WWidth = width->GetAsInteger(0);
        own.AddVariant(0x0028, 0x1050, copy->FIsobrData.WCenter);
        own.AddVariant(0x0028, 0x1051, copy->FIsobrData.WWidth);
    }
    const TDicomAttribute *spacing = FindFrameFunction(own, 0x0028, 0x0030);
    // Pixel spacing names the distance between rows first: 0.5 and 0.25 give FScaleY 0.5 and
    // FScaleX 0.25. An image already calibrated keeps its scale.
    if (!copy->Calibrated() && spacing && spacing->GetAsFloat(0) > 0 && spacing->GetAsFloat(1) > 0) {
        copy->FScaleX = spacing->GetAsFloat(1);
        copy->FScaleY = spacing->GetAsFloat(0);
    }
    copy->FModified = false;
    return copy;
}

IIsobr TIsobr::CloneIsobrToPrint()
{
    const IIsobr copy = IsKino() ? CloneIsobrFrameFromKino(false) : CloneIsobr();
    if (const IProtocolItem study = copy->Protocol()) {
        study->LocalDB().SaveImageTemp(*copy);
        copy->SetIsSavedLocalDBOnly(true);
    }
    return copy;
}

// Gives this image a new buffer of the given size, with the source's depth, colours and
// description but not its pixels. The source must be another image, since this one is emptied
// first.
void TIsobr::AssignHeader(TIsobr &source, int width, int height)
{
    {
        // Taking both locks in one step avoids a deadlock when two threads assign the same two
        // images in opposite directions.
        const std::scoped_lock lock(FLock, source.FLock);
        FreeIsobr();
        if (!CreateIsobrBuffer(width, height, source.BitCount(), source.FDIB.Grey16))
            throw std::runtime_error("Недопустимый размер изображения.");
        FDIB.Colors = source.FDIB.Colors;
        TakeDescription(source);
        BecomeNewObject();
        // Rows and columns in the header must agree with the new buffer, not with the source.
        if (FDicomDataSet && FDicomDataSet->Attributes().GetItem(0x0028, 0x0010)) {
            FDicomDataSet->Attributes().AddVariant(0x0028, 0x0010, height);
            FDicomDataSet->Attributes().AddVariant(0x0028, 0x0011, width);
        }
    }
    SetSeries(source.Series());
}

// Turns 16-bit greys into 8-bit ones through the current window. The caller provides widthByte8
// bytes for each row; for other kinds of image, or without pixels, the target is left untouched.
void TIsobr::CopyBits16to8(std::uint8_t *bits8, int widthByte8)
{
    const TImgRef reference(*this);
    const std::scoped_lock lock(FLock);
    if (!IsGrey16() || FDIB.Bits.Empty())
        return;
    const double slope = FDicomHeaderData.RescaleSlope;
    Convert16To8(BitsPtr(), bits8, Width(), FDicomHeaderData.PixelRepresentation,
                 GetStoredWindowCenter(WindowCenter(), RescaleIntercept(), slope),
                 GetStoredWindowWidth(WindowWidth(), slope), widthByte8, WidthByte(), Height());
}
