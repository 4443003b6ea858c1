// Requests to the resource manager, most of which it passes to the filter of the type, and what
// is built on them: resources from files and to files. Read resources.h first; filters.h tells the
// arguments of what reaches a filter.
#pragma once

#include "base/display/filters.h"
#include "common/result.h"
#include "platform/text.h"

#include <string>

namespace base {

struct DibView;
struct ENVPACKET;
enum class FontRequest : uint16_t;

// clang-format off
enum class ResourceRequest : uint16_t {
    // With the data of the resource that the request names, if any, and its first two arguments.
    Render = 1,
    Preview = 2,
    Edit = 3,             // a shared script takes a SCRIPTDATA* as third argument, or answers its text
    Ask = 4,
    Print = 10,
    DropSource = 25,      // the third argument is 1
    // With the three arguments.
    RenderBlock = 5,      // the first points to them
    Import = 6,
    Export = 7,
    OwnExport = 8,
    OwnImport = 9,
    FromStock = 14,
    Convert = 15,
    MakeEmpty = 16,
    FromMetafile = 21,
    ExpandRuns = 22,
    FromDib = 23,
    Other = 26,
    // The manager's own.
    Duplicate = 11,       // RESREF*, which names the copy afterwards
    Replace = 12,         // RESREF*, ResourceDataSource*
    ReplaceByOther = 13,  // RESREF*, RESREF*
    ReplaceByBlock = 17,  // RESREF*, a block that stays the caller's
    FindByContent = 18,   // ResourceLikeness* -> stored id
    FindCopy = 19,        // a book -> stored id there
    AskScript = 20,       // ScriptQuestion and its two arguments; the request holds the stored id
};

enum class ScriptQuestion : uint16_t {
    HandlerNames = 1,     // HandlerSelection*, ENVPACKET* -> a list
    Handler = 2,          // MSGPACKET* -> whether there is one
};
// clang-format on

struct RESMSG {
    uint32_t size = sizeof(RESMSG);
    HWND source = 0;
    ResourceType type{};
    uint16_t id = 0;  // 0: no particular one
    uint16_t book = 0;
    ResourceRequest request{};
    FilterError result = FilterError::None;  // answered
    ARG first = 0, second = 0, third = 0;
};

// ResourceSource::BlockOrFile: a file when there is a path, else finished data.
struct ResourceDataSource {
    const char* path = nullptr;
    HGLOBAL block = 0;
    ENVPACKET* packet = nullptr;  // for the files of clips and shared scripts
};

enum class PictureForm : uint16_t {
    Finished = 0,  // the data of a resource
    Dib = 1,
    Handle = 2,  // a bitmap or a palette
    DibWithChromaKey = 3,
};

// ResourceSource::Converted. All stays the caller's.
struct ResourceConversion {
    HANDLE source = 0;
    HPALETTE palette = 0;
    PictureForm form{};
};

struct ResourceExport {
    const char* path = nullptr;
    bool interlaced = false;
    bool ownColors = false;  // even when the book has a palette

    // Else a bitmap becomes a bitmap file, whatever the name.
    bool isGif() const
    {
        const std::string_view name(path), ending(".gif");
        return name.size() >= ending.size() && lstrcmpi(name.substr(name.size() - ending.size()), ending) == 0;
    }
};

// ResourceQuestion::ClipSource. The answer is 0 when the file was found.
struct ClipSearch {
    std::string hardDiskPaths, cdPaths;  // as authors write them
    std::string bookFolder;
    std::string found;
    uint32_t showConfirm = 0;  // the book's, for a filter that asks its user
};

struct ResourceTypeQuery {
    bool hasFilter = false;
    RESTYPEINFO info;
};

struct ResourceFileChoice {
    HWND owner = 0;
    ResourceType type{};
    const char* title = nullptr;
    bool forSaving = false;
    bool offersInterlace = false;
    bool interlaced = false;  // in and out
    std::string path = {};    // answered; empty when cancelled
};

#pragma GCC visibility push(default)

ARG ResMgrSendMessage(STATUS* status, RESMSG* request);
Result<const RESTYPEINFO*> ResMgrGetTypeInfo(ResourceType type);
int ResMgrQueryInfo(STATUS* status, ResourceType type, ResourceTypeQuery* out);

// ResMgrAddResource, and the viewers of the book are told.
int ResMgrImport(STATUS* status, RESREF* out, uint16_t book, ResourceType type, const char* name, ResourceSource kind,
                 ARG source);
// Frees the source's block.
Result<void> ResMgrReplace(const RESREF* resource, const ResourceDataSource* source);
// The name counts only for clips, and may be null.
int ResMgrExport(STATUS* status, const RESREF* resource, const char* name, const ResourceExport* file);
int ResMgrExportByHandle(STATUS* status, HGLOBAL data, ResourceType type, const char* name, const ResourceExport* file);

// Of fonts; the requests are those of embeddedfonts.h.
int ResMgrInstall(STATUS* status, const RESREF* font, FontRequest request);

int ResMgrChooseFile(STATUS* status, ResourceFileChoice* choice);
// The program that the settings name for the type.
Result<void> ResMgrLaunchEditor(const RESMSG* request);

// A packed DIB that is run-length encoded is replaced by one that isn't: 1.
Result<int> DIBExpandRLE(HGLOBAL* block);
// A new block with the data of a bitmap resource.
Result<HGLOBAL> DIBSendToBitmapHandler(const DibView* dib, COLORREF chromaColor, int useChromaKey);

#pragma GCC visibility pop

inline RESMSG requestAbout(const RESREF& resource, ResourceRequest request, ARG first = 0, ARG second = 0,
                           ARG third = 0)
{
    return {.type = resource.type,
            .id = resource.id,
            .book = resource.book,
            .request = request,
            .first = first,
            .second = second,
            .third = third};
}

inline Result<ARG> sendRequest(RESMSG request) { return ask(ResMgrSendMessage, &request); }

}
