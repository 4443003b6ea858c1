// Storages: trees of named streams in which component objects keep their state. They lie in memory,
// and every change counts at once. As bytes they are compound files (compoundfile.h).
//
// Names have up to 31 characters, none of them one of \ / : !, and are compared without regard to case.
#pragma once

#include "platform/com.h"

#include <span>
#include <vector>

namespace platform {

constexpr HRESULT STG_E_INVALIDFUNCTION = HRESULT(0x80030001);
constexpr HRESULT STG_E_FILENOTFOUND = HRESULT(0x80030002);
constexpr HRESULT STG_E_ACCESSDENIED = HRESULT(0x80030005);
constexpr HRESULT STG_E_FILEALREADYEXISTS = HRESULT(0x80030050);
constexpr HRESULT STG_E_MEDIUMFULL = HRESULT(0x80030070);
constexpr HRESULT STG_E_INVALIDNAME = HRESULT(0x800300FC);
constexpr HRESULT STG_E_DOCFILECORRUPT = HRESULT(0x80030109);

// Of a mode only STGM_CREATE counts: what has the name already is replaced.
constexpr uint32_t STGM_READWRITE = 2, STGM_SHARE_EXCLUSIVE = 0x10, STGM_CREATE = 0x1000;

enum STREAM_SEEK { STREAM_SEEK_SET, STREAM_SEEK_CUR, STREAM_SEEK_END };
enum STGTY { STGTY_STORAGE = 1, STGTY_STREAM = 2 };

struct STATSTG {
    std::string name;
    STGTY type = STGTY_STREAM;
    uint64_t cbSize = 0;
    GUID clsid = {};
};

#pragma GCC visibility push(default)

// Pointers for counts and positions may be null.
struct IStream : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0xC);

    // At the end it reads less, and that is no failure.
    virtual HRESULT Read(void* buffer, uint32_t bytes, uint32_t* read) = 0;
    virtual HRESULT Write(const void* data, uint32_t bytes, uint32_t* written) = 0;
    virtual HRESULT Seek(int64_t distance, STREAM_SEEK from, uint64_t* position) = 0;
    virtual HRESULT SetSize(uint64_t bytes) = 0;
    virtual HRESULT Commit() = 0;
    virtual HRESULT Stat(STATSTG* facts) = 0;
};

struct IStorage : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0xB);

    virtual HRESULT CreateStream(std::string_view name, uint32_t mode, IStream** stream) = 0;
    virtual HRESULT OpenStream(std::string_view name, IStream** stream) = 0;
    virtual HRESULT CreateStorage(std::string_view name, uint32_t mode, IStorage** storage) = 0;
    virtual HRESULT OpenStorage(std::string_view name, IStorage** storage) = 0;
    virtual HRESULT EnumElements(std::vector<STATSTG>* elements) = 0;
    virtual HRESULT RenameElement(std::string_view name, std::string_view newName) = 0;
    // The class and all elements; the destination keeps those that have other names.
    virtual HRESULT CopyTo(IStorage* destination) = 0;
    virtual HRESULT SetClass(const GUID& id) = 0;
    virtual HRESULT Commit() = 0;
    virtual HRESULT Stat(STATSTG* facts) = 0;
};

struct IPersist : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x10C);

    virtual HRESULT GetClassID(GUID* id) = 0;
};

struct IPersistStreamInit : IPersist {
    using Base = IPersist;
    static constexpr IID iid = GuidOfText("{7FD52380-4E07-101B-AE2D-08002B2EC713}");

    virtual HRESULT InitNew() = 0;
    virtual HRESULT Load(IStream* stream) = 0;
    virtual HRESULT Save(IStream* stream, bool clearDirty) = 0;
    virtual HRESULT GetSizeMax(uint64_t* bytes) = 0;
};

struct IPersistStorage : IPersist {
    using Base = IPersist;
    static constexpr IID iid = StandardGuid(0x10A);

    virtual HRESULT InitNew(IStorage* storage) = 0;
    virtual HRESULT Load(IStorage* storage) = 0;
    virtual HRESULT Save(IStorage* storage, bool sameAsLoad) = 0;
    virtual HRESULT SaveCompleted(IStorage* newStorage) = 0;
};

HRESULT StgCreateOnMemory(IStorage** storage);
// A stream by itself, over a copy of the bytes.
HRESULT CreateStreamOnMemory(std::span<const std::byte> bytes, IStream** stream);
// All of a stream, wherever it stands; it stands at its end afterwards.
HRESULT ReadWholeStream(IStream* stream, std::vector<std::byte>* bytes);

#pragma GCC visibility pop

}
