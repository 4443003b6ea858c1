// Sessions, and the two kinds of connections that they own. Operations leave a failure in
// the object's status record; those that answer a flag tell whether there was none.
#pragma once

#include "inet/inner/object.h"

namespace inet {

// Opens its handle when that is first needed. The time-outs live on the handle.
class CINetSession : public CINetObject {
public:
    using CINetObject::CINetObject;

    Word GetTypeName() const override { return Word::Session; }
    bool Open();
    void Close() override;

private:
    Pointer makeOwnedObject(const std::string& type, const std::string& newAlias) override;
    std::vector<PropertyTable> propertyTables() override;
    Property optionProperty(Word name, InternetOption option);

    InternetAccess access_ = InternetAccess::Preconfigured;
    std::string proxyServers_, proxyBypass_;
};

enum class Overwrite : bool { No, Yes };

class CINetConnection : public CINetObject {
public:
    using CINetObject::CINetObject;
    ~CINetConnection() override { closeLog(); }

    // Unless it is open.
    virtual bool Open() = 0;
    void Close() override;
    // Adds the server's last response to the log file.
    void WriteLog();

protected:
    enum class CacheMode { SystemDefault, Always, Never };

    std::vector<PropertyTable> propertyTables() override;
    std::string detailsOf(HINTERNET handle, const InternetEvent& event) override;
    void closeForSetting() override;
    void tellWaiting() override;

    // Opens the session; 0 when that fails.
    HINTERNET sessionHandle();
    // Takes the handle that a call has answered, or records why there is none.
    bool finishOpening(HINTERNET handle, uint32_t flags, const std::string& server);
    bool mayOwnFile();
    bool mayWrite(const std::string& path, Overwrite overwrite);
    // What a transfer reads at a time. The option tells it unless the script does.
    uint32_t pieceBytes(HINTERNET handle, InternetOption option) const;
    // Runs the transfer of a whole file, unless one is under way: a notification may ask for another.
    void transferFile(const std::function<void()>& transfer);
    // The local file is replaced when all has come, or when the script stops the transfer.
    void receiveFile(HINTERNET source, const std::string& path, uint64_t expectedBytes, FILETIME lastWrite);

    CacheMode cacheMode_ = CacheMode::SystemDefault;
    bool reload_ = false;
    // While a file is copied: tells the script how far that is, so that it can stop it.
    std::function<void()> tellProgress_;

private:
    bool copyToFile(HINTERNET source, HANDLE file, uint64_t expectedBytes, uint64_t& total);
    void setLogFileName(const std::string& name);
    void closeLog();

    bool transfersFile_ = false, closesAfterTransfer_ = false;
    uint32_t bufferSize_ = 0;
    std::string logFileName_;
    HANDLE log_ = INVALID_HANDLE_VALUE;
    bool logging_ = false;
    uint32_t logError_ = 0;  // stays for good
};

// A URL as text and in parts. Changing a part leaves the text until it is built again.
// Failures leave their reason as the last error.
struct UrlObject {
    bool setFrom(const std::string& url);
    bool build();
    std::optional<std::string> combine(const std::string& relative) const;

    URL_COMPONENTS parts;
    bool escape = false, decode = true;
    std::string text;
};

class CINetUrlConnection : public CINetConnection {
public:
    using CINetConnection::CINetConnection;

    Word GetTypeName() const override { return Word::UrlConnection; }
    bool Open() override;

    const std::string& url() const { return url_.text; }
    void setUrl(const std::string& url);
    void setUrlFromParts();
    std::string relativeUrl(const std::string& relative);
    void setRelativeUrl(const std::string& relative);

    // Leaves the connection closed.
    void GetFile(const std::string& path, Overwrite overwrite);
    std::string remoteVersionSize();
    std::string remoteVersionDate();
    std::string post(const std::string& formData);

private:
    struct ResponseInfo {
        uint64_t contentLength = 0;
        FILETIME lastModified{};
        uint32_t statusCode = 0;
        std::string statusText{};

        static ResponseInfo of(HINTERNET request);
    };

    Pointer makeOwnedObject(const std::string& type, const std::string& newAlias) override;
    std::vector<PropertyTable> propertyTables() override;
    Property caselessProperty(Word name, std::string& part);
    // The parts of the URL's text, as HEAD and POST use them.
    std::optional<URL_COMPONENTS> requestAddress();
    HINTERNET connectTo(const URL_COMPONENTS& address);
    uint32_t secureFlag(const URL_COMPONENTS& address) const;
    bool checkResponse(const ResponseInfo& response);
    ResponseInfo remoteInfo();

    UrlObject url_;
    bool secure_ = false;
};

class CINetFtpConnection : public CINetConnection {
public:
    using CINetConnection::CINetConnection;

    Word GetTypeName() const override { return Word::FtpConnection; }
    bool Open() override;
    void Close() override;

    const std::string& currentFile() const { return currentFile_; }
    bool hasCurrentFile();
    FtpTransferType transferType() const { return transferType_; }
    std::string currentUrl();
    std::optional<FindData> currentFileInfo();

    // The entries that have one of the attributes; hidden ones only when that is among them.
    std::string list(const std::string& pattern, uint32_t attributes);
    void getFile(const std::string& remote, const std::string& path, Overwrite overwrite);
    void putFile(const std::string& path, const std::string& remote);
    bool isFileCurrent(const std::string& remote, const std::string& path);
    // Any other call of the internet client that takes the connection's handle.
    void command(const std::function<bool(HINTERNET)>& call);

private:
    Pointer makeOwnedObject(const std::string& type, const std::string& newAlias) override;
    std::vector<PropertyTable> propertyTables() override;
    std::string currentDirectory();
    void setCurrentDirectory(const std::string& name);
    // Empty after a failure only.
    std::vector<FindData> search(const std::string& pattern);
    bool fileObjectIsClosed();
    bool copyToServer(HANDLE file, HINTERNET target, uint64_t& total);

    std::string serverName_, userName_, password_, currentFile_;
    std::optional<FindData> currentFileInfo_;
    uint16_t port_ = 21;
    FtpTransferType transferType_ = FtpTransferType::Binary;
    bool passive_ = false, longListing_ = false;
};

inline bool isFtp(InternetHandleType type)
{
    return type == InternetHandleType::FtpConnection || type == InternetHandleType::FtpSearch
        || type == InternetHandleType::FtpFile;
}

}
