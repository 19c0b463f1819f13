#pragma once

#include <stdexcept>

// What a client's request fails with, by what its caller can do about it. Texts are for
// people; the cause stands at the end.
class TTransferError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

// This object can't be sent, or not to this peer. Others still can.
class TObjectError : public TTransferError {
    using TTransferError::TTransferError;
};

// The peer is there, but has not confirmed the request, and the association has ended. Other
// objects can still be sent.
class TUnconfirmedError : public TTransferError {
    using TTransferError::TTransferError;
};

// The caller has interrupted the request: nothing to report.
class TInterruptedError : public TTransferError {
    using TTransferError::TTransferError;
};

// A received data set that can't be read. The association is as good as before.
class TDamagedDatasetError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};
