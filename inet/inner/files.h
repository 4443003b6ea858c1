// Remote files that scripts read and write piece by piece. The first read or write opens
// one, and it stays open for that alone until it is closed.
#pragma once

#include "inet/inner/connections.h"

namespace inet {

class CINetFile : public CINetObject {
public:
    using CINetObject::CINetObject;

    // The number of bytes.
    uint32_t read(std::span<char> to);
    void seek(int32_t distance, uint32_t from);

protected:
    enum class Mode { Closed, Reading, Writing };

    virtual std::string GetUrl() = 0;
    virtual bool Open(Mode mode) = 0;
    bool ensureOpen(Mode mode);
    std::vector<PropertyTable> propertyTables() override;

    Mode mode_ = Mode::Closed;
    uint64_t offset_ = 0;

private:
    Pointer makeOwnedObject(const std::string& type, const std::string& newAlias) override;
    void recordLastErrorOf(HINTERNET handle);
    UrlCacheEntry cacheEntry();
};

// Its handle is the connection's: closing either closes both.
class CINetUrlFile : public CINetFile {
public:
    using CINetFile::CINetFile;

    Word GetTypeName() const override { return Word::UrlFile; }
    HINTERNET GetHandle() const override { return owner_->GetHandle(); }
    uint32_t GetOpenFlags() const override { return owner_->GetOpenFlags(); }
    void Close() override;

private:
    CINetUrlConnection& connection() const { return static_cast<CINetUrlConnection&>(*owner_); }
    std::string GetUrl() override { return connection().url(); }
    bool Open(Mode mode) override;
    std::vector<PropertyTable> propertyTables() override;
};

// The current file of its connection.
class CINetFtpFile : public CINetFile {
public:
    using CINetFile::CINetFile;

    Word GetTypeName() const override { return Word::FtpFile; }
    void Close() override;
    uint32_t write(std::span<const char> bytes);

private:
    CINetFtpConnection& connection() const { return static_cast<CINetFtpConnection&>(*owner_); }
    std::string GetUrl() override;
    bool Open(Mode mode) override;
    std::vector<PropertyTable> propertyTables() override;
    FindData remoteVersion();
};

}
