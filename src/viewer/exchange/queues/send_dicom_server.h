#pragma once

#include "foundation/host_interfaces.h"
#include "viewer/exchange/queues/send_job.h"

class TdtmAnalisIMG;

// Let the user choose a server, and put the images into the queue to it. False when he did not.
bool ExecuteSendDICOMServer(const TdtmAnalisIMG &dataModule, const TPatImagesList &patients);
bool ExecuteSendDICOMServer(const TdtmAnalisIMG &dataModule, const TProtocolListForSendDicom &protocols);
