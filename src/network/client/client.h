#pragma once

#include "network/association/association.h"

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The DICOM client: one request at a time to one peer. It connects and associates by
// itself and keeps the association for the next request; Disconnect before changing the
// kind of request. What goes wrong raises; what the peer thinks of a request that it has
// answered is in GetState. Failures are of the types in transfer_errors.h. Used by one thread; only Interrupt
// may be called from others.
class TBrlDicomConnection {
public:
    // One call for each image that C-GET brings. The handler may take the data set.
    // False ends C_GET_Process, and with it the association.
    using TOnCGETProcessEvent = std::function<bool(
        TBrlDicomConnection &, std::unique_ptr<TDicomAttributes> &dataset, int imageCount)>;
    using TDamagedImageEvent = std::function<void(const std::string &reason)>;
    using TOnPDUProcessEvent = std::function<void(TBrlDicomConnection &, int pduCount)>;
    // Asks the user where to try again: one of the hosts or a new one, as "name:port"; nothing ends it.
    using TOnSelectHostEvent = std::function<std::optional<std::string>(
        const std::string &message, const std::vector<std::string> &hosts)>;
    using TDataset = std::unique_ptr<TDicomAttributes>;

    TBrlDicomConnection();
    ~TBrlDicomConnection();
    TBrlDicomConnection(const TBrlDicomConnection &) = delete;
    TBrlDicomConnection &operator=(const TBrlDicomConnection &) = delete;

    TAssociation &Association() { return FAssociation; }
    const TAssociation &Association() const { return FAssociation; }
    int ReceiveTimeout() const { return FAssociation.ReceiveTimeout(); }
    void SetReceiveTimeout(int milliseconds) { FAssociation.SetReceiveTimeout(milliseconds); }
    // ms that the peer may leave what is sent to it unread.
    int SendTimeout() const { return FSocket.SendTimeout(); }
    void SetSendTimeout(int milliseconds) { FSocket.SetSendTimeout(milliseconds); }
    std::string GetLocalIP() const { return FSocket.LocalIPAddress(); }

    // SOP classes (registry constants) to propose with the next association.
    void addPresentationContext(int sopClass);
    void ClearPresentationContext();
    void AddCGETPresentationContexts();
    // Transfer syntaxes to propose for each of them, in order of preference.
    void SetTransferSyntax(std::span<const int> syntaxes)
    {
        FTransferSyntaxes.assign(syntaxes.begin(), syntaxes.end());
    }
    void AddTransferSyntax(int syntax);
    void ResetSynTax(); // only the uncompressed ones

    // True when the peer has answered. Data sets that came with the answer are in
    // ReceiveDatasets, from where the caller takes them.
    [[nodiscard]] bool C_Echo();
    [[nodiscard]] bool C_FIND(TDataset identifier);
    [[nodiscard]] bool C_MWL(TDataset identifier);
    [[nodiscard]] bool
    C_MOVE(TDataset identifier); // returns with the first answer, while images are on their way
    // Returns with the final answer, for which everything together may take this long.
    [[nodiscard]] bool C_MOVE_Process(TDataset identifier, std::chrono::milliseconds limit);
    [[nodiscard]] bool C_GET(TDataset identifier);
    [[nodiscard]] bool C_GET_Process(TDataset identifier); // keeps no image
    [[nodiscard]] bool C_STORAGE(TDatasetSource &dataset);
    [[nodiscard]] bool C_STORAGE(TDicomAttributes &dataset);
    [[nodiscard]] bool C_STORAGE(const QString &fileName); // sent as it is when the peer takes its syntax
    [[nodiscard]] bool N_CREATE(int sopClass, const std::string &sopInstance, TDataset dataset);
    [[nodiscard]] bool N_SET(int sopClass, const std::string &sopInstance, TDataset dataset);
    [[nodiscard]] bool N_GET(int sopClass, const std::string &sopInstance, TDataset dataset);
    [[nodiscard]] bool N_ACTION(int sopClass, const std::string &sopInstance, TDataset dataset);
    [[nodiscard]] bool N_DELETE(int sopClass, const std::string &sopInstance, TDataset dataset);
    [[nodiscard]] bool N_EVENT_REPORT(int sopClass, const std::string &sopInstance, TDataset dataset);
    TDataset N_GETPrinter(int sopInstance);
    // A ready-made command; both objects stay the caller's.
    [[nodiscard]] bool SendCommand(std::uint8_t contextID, TDicomAttributes &command,
                                   TDicomAttributes *dataset);
    // The same for commands that build on earlier ones: a peer forgets those with the
    // association, so a lost one raises and is not made again.
    [[nodiscard]] bool SendNextCommand(std::uint8_t contextID, TDicomAttributes &command,
                                       TDicomAttributes *dataset);
    // Connects and associates once, without asking anybody. What the peer says to it: an
    // acknowledge, a reject or an abort.
    const TDicomResponse &OpenAssociation();

    TAssociation::TDatasets &ReceiveDatasets() { return FAssociation.ReceiveDatasets(); }
    int GetState() const;                                            // status of the last answer
    void SendStatus(int status) { FAssociation.SendStatus(status); } // answers what the peer has requested

    // Services that only programs of this family offer, to callers that they trust.
    [[nodiscard]] bool C_Database(TDataset dataset);
    TDataset GetFile(const std::string &fileName);
    void SetFile(const std::string &fileName, const QString &sourceFileName);
    void SetFileStream(const std::string &fileName, TByteStream &stream);
    [[nodiscard]] bool M_STORAGE(TDicomDataset &dataset, bool withFileStream);
    [[nodiscard]] bool M_GET(const std::string &studyUID,
                             std::vector<std::unique_ptr<TDicomDataset>> &datasets);
    void SendFilePduRequest(TAssociateFilePdu &pdu);

    void Clear() { FAssociation.Clear(); }
    void Disconnect();
    // From any thread, for good: the request under way and every later one fail.
    void Interrupt() { FSocket.Interrupt(); }

    std::string Host = "127.0.0.1";
    int Port = 104;
    std::string CallingTitle, CalledTitle;
    int MaxPduSize = 1 << 20;
    // Other peers to try when this one cannot be reached, each "name:port". Without
    // CanRetryConnected neither they are tried nor the user is asked.
    std::vector<std::string> RetryHostList;
    bool CanRetryConnected = true;
    // Shows a dialog: connections on other threads than the main one switch CanRetryConnected off.
    TOnSelectHostEvent OnSelectHost = SelectHost;
    static inline TOnSelectHostEvent SelectHost; // the process's
    TOnCGETProcessEvent OnCGETProcess;
    TDamagedImageEvent OnDamagedImage; // one that came with C-GET and can't be read
    TOnPDUProcessEvent OnPDUProcess;

private:
    void AddPresentationContexts(TRequest &request) const;
    TCommandSet BuildCommand(int field, int sopClass, const std::string &sopInstance);
    void Send(int field, int sopClass, TDatasetSource *dataset, const std::string &sopInstance);
    bool Transfer(const std::function<bool()> &steps);
    bool ReceiveAnswersUntil(std::chrono::steady_clock::time_point deadline);
    bool SendRequest(int field, int sopClass, TDatasetSource *dataset, const std::string &sopInstance);
    bool SendRequest(int field, int sopClass, const TDataset &dataset, const std::string &sopInstance = {});
    bool SendQuery(int field, int sopClass, const TDataset &identifier);
    bool Retrieve(const TDataset &identifier, bool keepImages);
    bool ReceiveSubOperations(bool keepImages);
    bool IsSubOperationUnderWay() const;
    bool ReceiveImage(int count, TAssociation::TDatasets *kept);
    TDataset TakeFirstDataset();

    bool IsOpen() const { return FAssociation.IsConnected(); }
    void Connect();
    bool ConnectSocket();
    const TDicomResponse &Associate();
    void SendWithRetries(const std::function<bool()> &send);
    bool RetryNextHost(const std::string &message);
    void AdvanceRetryHost();
    void UseHost(const std::string &entry);
    std::string HostEntry() const { return Host + ":" + std::to_string(Port); }
    bool ReceiveAnswer();
    void ReceiveMessage(int pduType);
    bool AnswerEvent();
    void CheckAnswer();
    bool ReceiveFilePdu(TAssociateFilePdu &pdu);
    void Drop();

    TQWSockClient FSocket;
    TAssociation FAssociation{FSocket};
    int FMessageID = 0;
    int FRequestField = 0, FRequestID = 0; // of the request that awaits its answer
    int FPduCount = 0;
    std::vector<int> FPresentationContext, FTransferSyntaxes;
    int FRetryHostCurrentIndex = 0, FRetryHostLastIndex = -1;
};
