// What the network window and its host send each other with WM_COPYDATA. Texts follow
// the block, each ended by NUL; their places count from its end.
#pragma once

#include <cstdint>

namespace net {

constexpr uintptr_t requestTag = 0xABCDEFAB, replyTag = 0x12345678;
constexpr int32_t noText = -1;

enum class BlockType : uint32_t {
    Data = 2,
    FetchFile = 3,
    FileReady = 4,
    Status = 8,
    LaunchInformation = 9,
    FileUrl = 10,
    Url = 11
};

// Other numbers are the host's own.
enum class HostStatus : int32_t { Good = 1, Invalid = 19 };

struct RequestBlock {
    BlockType type{};
    uint32_t kind = 1, id = 0, textBytes = 0;
    int32_t namePlace = 0, secondNamePlace = noText;

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.fields(b.type, b.kind, b.id, b.textBytes, b.textBytes, b.namePlace, b.secondNamePlace);
    }
};

struct DataReply {
    static constexpr uint32_t lastKind = 2;  // later ones are ignored

    uint32_t id = 0, flags = 0;
    HostStatus status{};
    uint32_t position = 0, kind = 0, length = 0;

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.unused(8);
        bytes.fields(b.id, b.flags, b.status, b.position, b.kind);
        bytes.unused(4);
        bytes.fields(b.length);
    }
};

// The text is the path of the copy.
struct FileReadyReply {
    static constexpr uint32_t storesData = 4;  // an option

    uint32_t size = 0, id = 0, extra = 0, options = 0;
    HostStatus status{};
    uint32_t textLength = 0;

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.unused(4);
        bytes.fields(b.size, b.id, b.extra, b.options, b.status);
        bytes.unused(4);
        bytes.fields(b.textLength);
    }
};

struct StatusReply {
    uint32_t id = 0;
    HostStatus status{};

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.unused(8);
        bytes.fields(b.id, b.status);
    }
};

struct LaunchReply {
    int32_t urlPlace = noText, localPathPlace = noText, fileNamePlace = noText;

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.unused(16);
        bytes.fields(b.urlPlace, b.localPathPlace, b.fileNamePlace);
    }
};

struct UrlReply {
    uint32_t id = 0;
    HostStatus status{};
    uint32_t textLength = 0;

    static constexpr void layout(auto& bytes, auto& b)
    {
        bytes.unused(4);
        bytes.fields(b.id, b.status);
        bytes.unused(4);
        bytes.fields(b.textLength);
    }
};

}
