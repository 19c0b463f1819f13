#pragma once

// The events that the module's windows hear through WM_MODULE_NOTIFY. A window answers
// other than 0 when it already shows what it is asked for.
enum TModuleEvent : int {
    meCloseProtocol = 10,       // TProtocolID
    meNextImage = 23,           // TProtocolID
    meShowProtocols = 25,       // TImagesProtocolIDList: the window that shows these comes to the front
    meCloseSingleProtocol = 38, // TProtocolID
};

struct TProtocolID {
    int CardID = 0, ProtocolID = 0;
};
