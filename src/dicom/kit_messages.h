/*
 * Holds fixed message texts as constant character arrays, shared by whatever includes them. Being
 * inline, each is one object in the whole program, and being constexpr, it needs no set-up at
 * start. Texts with placeholders are only formats: the caller has to pass as many arguments as
 * there are placeholders, in the same order and of matching types, since nothing here checks them.
 */
#pragma once

// Texts that the DICOM components show or raise, UTF-8, to the letter (blanks at
// the end belong to them). Placeholders are those of QString::asprintf.
inline constexpr char MsgUnsupportedImageFormat[] = "Not Suport image's format:";
inline constexpr char MsgOverlayFontName[] = "Song font name";
// These six words form three pairs of opposite directions: Left and Right, Head and Foot, Front
// and After.
inline constexpr char MsgOrientLeft[] = "Left";
inline constexpr char MsgOrientRight[] = "Right";
inline constexpr char MsgOrientHead[] = "Head";
inline constexpr char MsgOrientFoot[] = "Foot";
inline constexpr char MsgOrientFront[] = "Front";
inline constexpr char MsgOrientAfter[] = "After";
inline constexpr char MsgGraphicEmpty[] = "Graphic is empty";
inline constexpr char MsgInvalidBitmap[] = "Invalid bitmap";
inline constexpr char MsgInvalidImageFormat[] = "Internal error: Invalid image format";
// Takes the method first and the class second. As in the other formats, %s needs a zero-terminated
// char string in UTF-8; a QString cannot be passed as it is.
inline constexpr char MsgMethodNotImplemented[] = "Method %s not implemented for %s class";
inline constexpr char MsgNoPalette[] = "The image does not have a palette";
inline constexpr char MsgUseNewImage[] = "Dimensions must be change with the NewImage method";
// Takes what is being assigned first, then what it is assigned to.
inline constexpr char MsgCannotAssign[] = "Cannot assign a %s to a %s";
inline constexpr char MsgUnknownClipboardFormat[] = "Unknown clipboard format, %d";
inline constexpr char MsgFrameDoesNotExist[] = "Frame %d does not exist";
inline constexpr char MsgNoMultipleImages[] = "The %s format does not support multiple images";
// The compression comes first and the image format second; both are %s, so a swap would go
// unnoticed by the compiler.
inline constexpr char MsgCompressionNotSupportedWith[] = "%s compression not supported with %s images";
inline constexpr char MsgLzwNotSupported[] = "LZW compression not supported";
inline constexpr char MsgUnsupportedCompressionTag[] = "Unsupported compression tag, %d";
inline constexpr char MsgInvalidSampleCount[] = "Invalid number of samples";
inline constexpr char MsgJpegGrayOrTrueColor[] = "JPEG image must be gray scale or true color";
inline constexpr char MsgTargaColorFormat[] = "TARGA image must be true color or 8 bit with palette";
inline constexpr char MsgDcxHeaderInvalid[] = "The DCX file header is not valid";
inline constexpr char MsgDcxHeaderFull[] = "The DCX file header is full";
inline constexpr char MsgInvalidPpm[] = "Not a valid PPM file";
// Takes a whole number, a text and another whole number, in this order.
inline constexpr char MsgConnectError[] = "connect error: %d ( server %s : %d )";
inline constexpr char MsgRetryNow[] = "retry again now?";
inline constexpr char MsgFilmBoxCreateFailed[] =
    "Film box fail to creating ,mayby the DICOM printer parameter wrong!";
inline constexpr char MsgNoImageInformation[] = "No image information receive!";
inline constexpr char MsgReleaseRequested[] = "Receive release request from server ! ";
inline constexpr char MsgAbortReceived[] = "Receive abort from server  ";
inline constexpr char MsgFilmBoxRejected[] = "printer rejected filmbox error! ";
inline constexpr char MsgConnectRejected[] = "Connect rejected error!";
// Cyrillic letters take two bytes each in UTF-8, so the array's size is not its number of
// characters, and the text must be decoded as UTF-8 before it is shown.
inline constexpr char MsgServerConnectError[] = "Ошибка подключения к серверу.";
inline constexpr char MsgRequestRejected[] = "Request connection be rejected:";
inline constexpr char MsgDisconnectFirst[] = "Please try to  new request after disconnect the conjunction";
inline constexpr char MsgReconnecting[] = "reconnect to server automatically";
// Ends in a colon and a blank, so a detail can follow at once; MsgRequestRejected ends in the
// colon alone.
inline constexpr char MsgConnectionFail[] = "Connection Fail: ";
inline constexpr char MsgDatasetRemovedWhileLocked[] = "Dataset being removed while locked.";
inline constexpr char MsgDatasetLocked[] = "Dataset is locked and cant be changed.";
