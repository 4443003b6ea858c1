// Viewers as a book stores them: descriptions of the windows in which its pages are
// shown. They lie in the book's window segment, which numbers them. What an open
// window is like just now is the runtime's business.
// The bodies lie in base/books/viewers/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"
#include "common/stored.h"
#include "util/numbers.h"

namespace base {

struct RESREF;
enum class ResourceType : uint16_t;

struct WindowSegmentRecord {
    Stored<uint32_t> reserved;
    char name[32];
    Stored<OH> book;
    Stored<uint16_t> idTable;  // near offset
    Stored<uint32_t> nextId;
    Stored<uint16_t> userProperties;  // near handle
};
static_assert(liesInPlace<WindowSegmentRecord>(48));

enum class ViewerBorder : uint16_t { None = 1, Shadowed = 3, ThickFrame = 20, ThinFrame = 21, DialogFrame = 22 };
enum class CaptionBar : uint8_t { Undecided, None, Normal, Thin };
enum class ViewerType : uint8_t { Popup, Child };
enum class ViewerState : uint8_t { Normal, Maximized, Minimized, LockMinimized, None };
enum class ViewerTile : uint8_t { None, Top, Left, Bottom, Right };

// As a new viewer is. A position or size counts while the kind that goes with it is 0.
struct ViewerRecord {
    static constexpr uint16_t currentVersion = 517;

    Stored<uint16_t> version = currentVersion;
    Stored<uint32_t> id;
    char name[32] = {};                              // without a NUL when it has 32 characters
    Stored<uint16_t> caption;                        // near offset of a text
    Stored<uint16_t> userProperties = noNearHandle;  // near handle
    Stored<uint16_t> defaultPage;                    // near offset of a text
    Stored<POINT16> defaultPosition, defaultClientSize;
    uint8_t defaultPositionKind : 4 = 1, defaultClientSizeKind : 4 = 3;
    uint8_t maximumSizeKind : 4 = 1, minimumSizeKind : 4 = 1;
    uint8_t imageBuffers : 2 = 1, authorStatusBar : 1 = 1, readerStatusBar : 1 = 0;
    CaptionBar captionBar : 4 = CaptionBar::Normal;
    uint8_t useWindowsColors : 1 = 0;
    ViewerType defaultType : 3 = ViewerType::Popup;
    ViewerState defaultState : 4 = ViewerState::Normal;
    Stored<POINT16> maximumSize, minimumSize;  // pixels
    Stored<uint16_t> sharedScript;             // near offset of a StoredResourceRef
    Stored<ViewerBorder> borderStyle = ViewerBorder::ThickFrame;
    Stored<uint16_t> style = 30;
    Stored<uint16_t> icon, menuBar;  // stored ids of resources
    uint8_t autoShow : 1 = 0, autoClose : 1 = 0, hideOnDeactivate : 1 = 1, revertFocus : 1 = 0;
    uint8_t alwaysOnTop : 1 = 0, alwaysReader : 1 = 0, autoSize : 1 = 1, centerClient : 1 = 1;
    Stored<uint16_t> script;
    uint8_t scriptForm : 2 = 0, hideOnReader : 1 = 0, reserved : 1 = 0;
    ViewerTile tile : 4 = ViewerTile::None;
    Stored<COLORREF> matColor = 0x808080;
};
static_assert(liesInPlace<ViewerRecord>(82));

inline WindowSegmentRecord& windowSegmentOf(OP segment) { return *static_cast<WindowSegmentRecord*>(segment); }
inline ViewerRecord& viewerOf(OP viewer) { return *static_cast<ViewerRecord*>(viewer); }

// First argument of GetWindowSettings: all that it takes to make the window.
struct ViewerSettings {
    ViewerType defaultType{};
    ViewerState defaultState{};
    ViewerBorder borderStyle{};
    CaptionBar captionBar{};
    uint16_t style = 0;
    ViewerTile tile{};
    uint32_t imageBuffers = 0;
    bool alwaysReader = false, autoSize = false, alwaysOnTop = false, revertFocus = false, autoClose = false;
    bool readerStatusBar = false, authorStatusBar = false, useWindowsColors = false;
    COLORREF matColor = 0;
    uint32_t defaultClientSizeKind = 0;
    int32_t defaultWidth = 0, defaultHeight = 0;
    uint32_t defaultPositionKind = 0;
    int32_t defaultX = 0, defaultY = 0;
    char* caption = nullptr;  // the caller's buffer, filled when it has a size
    uint16_t captionSize = 0;
};

// First argument of GetSizeLimits.
struct ViewerLimits {
    uint32_t minimumKind = 0;
    int32_t minimumWidth = 0, minimumHeight = 0;
    uint32_t maximumKind = 0;
    int32_t maximumWidth = 0, maximumHeight = 0;
};

// First argument of Notice::ViewerSettingChanged; the second is the new value.
enum class ViewerChange : uint16_t {
    Frame = 1,  // value << 16 | BorderStyle, Style or CaptionBar
    Caption,    // the address of the text
    AlwaysReader,
    AlwaysOnTop,
    Tile,
    MatColor,
    RevertFocus,
    CenterClient,
    AuthorStatusBar,
    ReaderStatusBar,
    ImageBuffers,
    UseWindowsColors,
    AutoClose,
    MinimumSize,
    MaximumSize,
};

#pragma GCC visibility push(default)

ARG WindowSegMsgProc(STATUS* status, OP segment, StoreMessage message, ARG first, ARG second);
ARG WindowSegGetProp(STATUS* status, OP segment, Property property, ARG first, ARG second);
ARG WindowSegSetProp(STATUS* status, OP segment, Property property, ARG first, ARG second);
Result<OH> WindowSegNew(ObjFile file, OP book);

ARG ViewerMsgProc(STATUS* status, OP viewer, StoreMessage message, ARG first, ARG second);
ARG ViewerGetProp(STATUS* status, OP viewer, Property property, ARG first, ARG second);
ARG ViewerSetProp(STATUS* status, OP viewer, Property property, ARG first, ARG second);
// Its near offset. It is in no ID table yet.
Result<uint16_t> ViewerNewRecord(OP segment, uint32_t id, ObjectClass viewerClass);
Result<void> ViewerUpgrade(OP viewer);

// The stored id that a record is to hold from now on, for a resource that may be null.
Result<uint16_t> ViewerSetResourceRef(OP record, ResourceType type, uint16_t storedId, const RESREF* resource,
                                      int forceCopy);

#pragma GCC visibility pop

}
