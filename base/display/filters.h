// Between the resource manager and the filters, which know what the data of a type of resources
// mean. They come from a library of their own, VLFILTER.
#pragma once

#include "base/model/resources.h"

namespace base {

// clang-format off
// "Resource" stands for the bytes in FILTERPARAM::resource; the others are data, first and second.
// Blocks and handles that are answered are new, and the caller's.
enum class FilterMessage : uint16_t {
    Register = 4096,
    Exit = 4097,
    Import = 4098,          // path, 1 for a packed DIB in place of a bitmap's data, ENVPACKET* or null -> block
    MakeObject = 4102,      // resource -> icon, cursor, bitmap or palette
    Export = 4104,          // block, ResourceExport*, palette for a GIF or name of a clip -> 1
    Edit = 4106,            // resource or none, -, SCRIPTDATA* -> block of data; without one -> block of text
    Render = 4108,          // resource, HDC, RECT*: fills the rectangle
    Preview = 4110,         // resource, HDC, RECT*: in its middle, and only made smaller
    RenderBlock = 4111,     // block, HDC, RECT*
    Ask = 4112,             // resource, ResourceQuestion, std::span<char>* or ClipSearch* -> answer
    OwnExport = 4129,       // with dialogs of the filter's own
    OwnImport = 4130,
    Print = 4131,           // resource, HDC, RECT*
    FromStock = 4132,       // number -> block
    Convert = 4133,         // handle, PictureForm, palette -> block
    MakeEmpty = 4134,       // HGLOBAL* -> 0
    FromMetafile = 4135,
    ExpandRuns = 4136,      // block of a packed DIB -> block
    FromDib = 4137,         // DibView*, -, CHROMAKEYINFO* -> block
    DropSource = 4145,      // resource -> block
    Other = 4146,
};
// clang-format on

enum class FilterError : uint16_t {
    None = 0,
    NotHandled = 1,
    NoMemory = 2,
    NotThisKind = 3,
    DiskFull = 4,
    NoDrawingObject = 5,
    NoFilter = 6,
    Failed = 7,
    FileNotFound = 8,
    ReadOnly = 9,
    Cancelled = 10,
    NotFound = 13,
};

// What each error is to those who asked the manager; those beyond are Status::Failed.
constexpr Status filterStatuses[] = {
    Status::Ok,
    Status::NotForThisResource,
    Status::NoMemory,
    Status::BadResource,
    Status::DiskFull,
    Status::NoPenOrPattern,
    Status::NoFilter,
    Status::Failed,
    Status::BadPath,
    Status::ReadOnly,
    Status::Cancelled,
    Status::Unexpected199,
    Status::Unexpected200,
    Status::Failed,
    Status::Unexpected236,
    Status::Unexpected245,
    Status::Ok,
    Status::EmptyPicture,
    Status::ReadFailed,
    Status::ReadFailed,
    Status::ReadFailed,
    Status::Unexpected249,
    Status::Unexpected250,
    Status::ScriptTextRemoved,
    Status::Unexpected167,
};

struct FILTERPARAM {
    ResourceType type{};
    FilterMessage message{};
    HWND source = 0;                           // of the request, for dialogs
    std::span<const std::byte> resource = {};  // where it lies: for the length of the call
    ARG data = 0, first = 0, second = 0;
    FilterError error = FilterError::None;  // answered
};

struct RESTYPEINFO {
    static constexpr uint32_t offersEditing = 2;

    ResourceType type{};
    ARG (*procedure)(FILTERPARAM* call) = nullptr;
    const char* name = "";
    const char* description = "";
    const char* pattern = "";  // "*.bmp"
    // For file dialogs: names and patterns, parted by "|". What stands between two "^" is only for saving.
    const char* fileKinds = "";
    uint32_t flags = 0;
    uint32_t subKindCount = 1;
    uint32_t ownValue = 0;
};

// What VLRegisterFilter answers. It stays while the library is loaded.
using FILTERLIST = std::span<const RESTYPEINFO>;

}
