#pragma once

#include "network/association/association.h"

#include <QStringList>

class TDicomClientThread;

// Files that answer a C-GET or C-MOVE, found one after the other.
class IImagesForMove {
public:
    virtual ~IImagesForMove() = default;
    // False when none is left. With drop the file will not be sent any more.
    virtual bool GetNextFile(QString &fileName, bool drop) = 0;
    // Sets the port at which the caller's host takes its images; 0 leaves it unknown.
    virtual void GetMoveDestination(TDicomClientThread &thread, const std::string &callingTitle,
                                    const std::string &host, int &port) = 0;
    virtual void FileDone(const QString &fileName) = 0; // sent, failed or dropped
    virtual std::vector<int> GetSOPClasses() = 0;       // registry constants, to be proposed
};

// What a handler has found for a peer: it fills one of these.
struct TImagesToSend {
    std::shared_ptr<IImagesForMove> Images;
    TAssociation::TDatasets Datasets;
    QStringList Files;
    bool DeleteFiles = false; // once they are sent, or cannot be

    bool Empty() const { return !Images && Datasets.empty() && Files.isEmpty(); }
};

// Hands them out, whatever they are.
class TImageSupply {
public:
    virtual ~TImageSupply() = default;
    virtual std::vector<int> SOPClasses() const = 0;
    virtual bool Next(bool drop) = 0;
    virtual TDatasetSource &Open() = 0; // raises TObjectError for one that can't be read
    virtual void Done() = 0;

    static std::unique_ptr<TImageSupply> Of(TImagesToSend images);
};

// Sends them and counts what becomes of each.
class TSubOperations {
public:
    // Sends one image and returns the status of its answer. Raises TObjectError when only
    // this one can't be sent.
    using TStore = std::function<int(TDatasetSource &)>;
    using TGoOn = std::function<bool(const TSuboperations &)>; // asked after each image
    using TLog = std::function<void(const std::string &)>;

    TSubOperations(TImageSupply &supply, TLog log) : FSupply(supply), FLog(std::move(log)) {}

    void Run(const TStore &store, const TGoOn &goOn);
    void DropAll() { Drop(FCounts.Failed); }
    const TSuboperations &Counts() const { return FCounts; }
    int Status() const; // for the final answer
    // Why the sending has ended early; empty when it hasn't.
    const std::string &Failure() const { return FFailure; }

private:
    void Count(int status);
    void Drop(int &count);

    TImageSupply &FSupply;
    TLog FLog;
    TSuboperations FCounts;
    std::string FFailure;
};
