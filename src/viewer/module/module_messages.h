#pragma once

// The events that the module's windows hear through WM_MODULE_NOTIFY. A window answers
// other than 0 when it already shows what it is asked for.
enum TModuleEvent : int {
    meCloseProtocol = 10,       // TProtocolID
    meNextImage = 23,           // TProtocolID
    meShowProtocols = 25,       // TImagesProtocolIDList: the window that shows these comes to the front
    meOverlayDeleted = 35,      // IIsobr, from which it is gone
    meOverlayChanged = 36,      // IIsobr
    meAllOverlaysDeleted = 37,  // IIsobr
    meCloseSingleProtocol = 38, // TProtocolID
};

struct TProtocolID {
    int CardID = 0, ProtocolID = 0;
};
