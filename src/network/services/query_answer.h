#pragma once

#include "network/services/server_object.h"

// Rows from the request's first record on; a failure leaves nothing of them in the answer.
void FillResultDataset(TServerObject &object, TkivClientDataSet &result, int from, int fetchCount,
                       const TDicomAttribute *filter);
