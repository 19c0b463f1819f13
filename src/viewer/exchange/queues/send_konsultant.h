#pragma once

#include "viewer/exchange/queues/send_job.h"

class TdtmAnalisIMG;

// Lets the user choose one of the host's consultants, and puts the images into the queue to his
// server.
void ExecuteSendKonsultant(const TdtmAnalisIMG &dataModule, const TPatImagesList &patients);
