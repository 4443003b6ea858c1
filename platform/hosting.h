// Controls and embedded objects, and the container that they lie in: what each side may ask of
// the other. Extents are hundredths of a millimetre, rectangles pixels of the container's window.
#pragma once

#include "platform/dataobject.h"
#include "platform/dispatch.h"
#include "platform/window.h"

namespace platform {

constexpr HRESULT OLE_E_BLANK = HRESULT(0x80040007);
constexpr HRESULT INPLACE_E_NOTOOLSPACE = HRESULT(0x800401A1);

constexpr int himetricPerInch = 2540;

constexpr int32_t OLEIVERB_PRIMARY = 0, OLEIVERB_SHOW = -1, OLEIVERB_HIDE = -3, OLEIVERB_UIACTIVATE = -4,
                  OLEIVERB_INPLACEACTIVATE = -5, OLEIVERB_DISCARDUNDOSTATE = -6, OLEIVERB_PROPERTIES = -7;
constexpr uint32_t OLECLOSE_NOSAVE = 1;
constexpr uint32_t OLEMISC_ONLYICONIC = 2, OLEMISC_STATIC = 8, OLEMISC_INVISIBLEATRUNTIME = 0x400,
                   OLEMISC_ALWAYSRUN = 0x800, OLEMISC_NOUIACTIVATE = 0x4000, OLEMISC_SETCLIENTSITEFIRST = 0x20000;
constexpr uint32_t ADVF_PRIMEFIRST = 2;
constexpr uint32_t XFORMCOORDS_POSITION = 1, XFORMCOORDS_SIZE = 2, XFORMCOORDS_HIMETRICTOCONTAINER = 4,
                   XFORMCOORDS_CONTAINERTOHIMETRIC = 8;

// Events that all controls number alike.
constexpr DISPID DISPID_CLICK = -600, DISPID_DBLCLICK = -601, DISPID_KEYDOWN = -602, DISPID_KEYPRESS = -603,
                 DISPID_KEYUP = -604, DISPID_MOUSEDOWN = -605, DISPID_MOUSEMOVE = -606, DISPID_MOUSEUP = -607;

constexpr GUID CLSID_StaticMetafile = StandardGuid(0x315), CLSID_StaticDib = StandardGuid(0x316);

struct POINTF {
    float x = 0, y = 0;
};

// The keys that a control wants to hear of.
struct CONTROLINFO {
    HACCEL hAccel = 0;
    uint16_t cAccel = 0;
    uint32_t dwFlags = 0;
};

struct OLEINPLACEFRAMEINFO {
    bool fMDIApp = false;
    HWND hwndFrame = 0;
    HACCEL haccel = 0;
    uint32_t cAccelEntries = 0;
};

// The head of the clipboard format "Object Descriptor".
struct OBJECTDESCRIPTOR {
    uint32_t cbSize = sizeof(OBJECTDESCRIPTOR);
    GUID clsid = {};
};

struct FONTDESC {
    std::string name;
    int64_t cySize = 0;  // ten-thousandths of a point
    int16_t sWeight = 400, sCharset = 0;
    bool fItalic = false, fUnderline = false, fStrikethrough = false;
};

enum PICTYPE : int16_t { PICTYPE_NONE = 0, PICTYPE_BITMAP = 1, PICTYPE_METAFILE = 2, PICTYPE_ICON = 3 };

struct PICTDESC {
    PICTYPE picType = PICTYPE_NONE;
    HANDLE handle = 0;
    HPALETTE hpal = 0;
    SIZE extent = {};  // of a metafile, in 0.01 mm
};

#pragma GCC visibility push(default)

struct IOleWindow : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x114);

    virtual HRESULT GetWindow(HWND* window) = 0;
    virtual HRESULT ContextSensitiveHelp(bool) { return E_NOTIMPL; }
};

// The container's side

struct IOleInPlaceActiveObject;

struct IOleContainer : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x11B);

    virtual HRESULT ParseDisplayName(std::string_view, IUnknown**) { return E_NOTIMPL; }
    virtual HRESULT EnumObjects(uint32_t, IUnknown**) { return E_NOTIMPL; }
    virtual HRESULT LockContainer(bool) { return E_NOTIMPL; }
};

struct IOleClientSite : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x118);

    virtual HRESULT SaveObject() = 0;
    virtual HRESULT GetMoniker(IUnknown** moniker) = 0;
    virtual HRESULT GetContainer(IOleContainer** container) = 0;
    virtual HRESULT ShowObject() = 0;
    virtual HRESULT OnShowWindow(bool shown) = 0;
    virtual HRESULT RequestNewObjectLayout() = 0;
};

struct IOleInPlaceUIWindow : IOleWindow {
    using Base = IOleWindow;
    static constexpr IID iid = StandardGuid(0x115);

    virtual HRESULT GetBorder(RECT* border) = 0;
    virtual HRESULT RequestBorderSpace(const RECT* widths) = 0;
    virtual HRESULT SetBorderSpace(const RECT* widths) = 0;
    virtual HRESULT SetActiveObject(IOleInPlaceActiveObject* object, const char* name) = 0;
};

struct IOleInPlaceFrame : IOleInPlaceUIWindow {
    using Base = IOleInPlaceUIWindow;
    static constexpr IID iid = StandardGuid(0x116);

    virtual HRESULT InsertMenus(HMENU shared, std::array<int32_t, 6>* groupWidths) = 0;
    virtual HRESULT SetMenu(HMENU shared, HGLOBAL descriptor, HWND activeWindow) = 0;
    virtual HRESULT RemoveMenus(HMENU shared) = 0;
    virtual HRESULT SetStatusText(const char* text) = 0;
    virtual HRESULT EnableModeless(bool enable) = 0;
    virtual HRESULT TranslateAccelerator(MSG* message, uint16_t command) = 0;
};

struct IOleInPlaceSite : IOleWindow {
    using Base = IOleWindow;
    static constexpr IID iid = StandardGuid(0x119);

    virtual HRESULT CanInPlaceActivate() = 0;
    virtual HRESULT OnInPlaceActivate() = 0;
    virtual HRESULT OnUIActivate() = 0;
    virtual HRESULT GetWindowContext(IOleInPlaceFrame** frame, IOleInPlaceUIWindow** document, RECT* position,
                                     RECT* clip, OLEINPLACEFRAMEINFO* info) = 0;
    virtual HRESULT Scroll(SIZE distance) = 0;
    virtual HRESULT OnUIDeactivate(bool undoable) = 0;
    virtual HRESULT OnInPlaceDeactivate() = 0;
    virtual HRESULT DiscardUndoState() = 0;
    virtual HRESULT DeactivateAndUndo() = 0;
    virtual HRESULT OnPosRectChange(const RECT* position) = 0;
};

struct IOleControlSite : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{B196B289-BAB4-101A-B69C-00AA00341D07}");

    virtual HRESULT OnControlInfoChanged() = 0;
    virtual HRESULT LockInPlaceActive(bool lock) = 0;
    virtual HRESULT GetExtendedControl(IDispatch** control) = 0;
    virtual HRESULT TransformCoords(POINT* himetric, POINTF* container, uint32_t flags) = 0;
    virtual HRESULT TranslateAccelerator(MSG* message, uint32_t modifiers) = 0;
    virtual HRESULT OnFocus(bool gotFocus) = 0;
    virtual HRESULT ShowPropertyFrame() = 0;
};

struct ISimpleFrameSite : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{742B0E01-14E6-101B-914E-00AA00300CAB}");

    virtual HRESULT PreMessageFilter(const MSG&, LRESULT*) { return E_NOTIMPL; }
    virtual HRESULT PostMessageFilter(const MSG&, LRESULT*) { return E_NOTIMPL; }
};

struct IVBGetControl : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{40A050A0-3C31-101B-A82E-08002B2B2337}");

    virtual HRESULT EnumControls(uint32_t which, IUnknown** controls) = 0;
};

// The object's side

struct IOleObject : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x112);

    virtual HRESULT SetClientSite(IOleClientSite* site) = 0;
    virtual HRESULT Close(uint32_t how) = 0;
    virtual HRESULT DoVerb(int32_t verb, IOleClientSite* site, HWND parent, const RECT* position) = 0;
    virtual HRESULT GetUserClassID(GUID* id) = 0;
    virtual HRESULT SetExtent(uint32_t aspect, const SIZE* extent) = 0;
    virtual HRESULT GetExtent(uint32_t aspect, SIZE* extent) = 0;
    virtual HRESULT Advise(IAdviseSink* sink, uint32_t* cookie) = 0;
    virtual HRESULT Unadvise(uint32_t cookie) = 0;
    virtual HRESULT GetMiscStatus(uint32_t aspect, uint32_t* status) = 0;
};

struct IViewObject : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x10D);

    // device: the one that the drawing is meant for, or 0.
    virtual HRESULT Draw(uint32_t aspect, HDC device, HDC context, const RECT* bounds) = 0;
    virtual HRESULT SetAdvise(uint32_t aspects, uint32_t flags, IAdviseSink* sink) = 0;
};

struct IViewObject2 : IViewObject {
    using Base = IViewObject;
    static constexpr IID iid = StandardGuid(0x127);

    virtual HRESULT GetViewExtent(uint32_t aspect, SIZE* extent) = 0;
};

// An object without it is always running.
struct IRunnableObject : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x126);

    virtual HRESULT Run() = 0;
    virtual bool IsRunning() = 0;
    virtual HRESULT SetContainedObject(bool contained) = 0;
};

struct IOleInPlaceObject : IOleWindow {
    using Base = IOleWindow;
    static constexpr IID iid = StandardGuid(0x113);

    virtual HRESULT InPlaceDeactivate() = 0;
    virtual HRESULT UIDeactivate() = 0;
    virtual HRESULT SetObjectRects(const RECT* position, const RECT* clip) = 0;
};

struct IOleInPlaceActiveObject : IOleWindow {
    using Base = IOleWindow;
    static constexpr IID iid = StandardGuid(0x117);

    virtual HRESULT TranslateAccelerator(MSG* message) = 0;
    virtual HRESULT OnFrameWindowActivate(bool active) = 0;
    virtual HRESULT ResizeBorder(const RECT* border, IOleInPlaceUIWindow* window, bool isFrame) = 0;
};

struct IOleControl : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{B196B288-BAB4-101A-B69C-00AA00341D07}");

    virtual HRESULT GetControlInfo(CONTROLINFO* info) = 0;
    virtual HRESULT OnMnemonic(MSG* message) = 0;
    virtual HRESULT OnAmbientPropertyChange(DISPID property) = 0;
    virtual HRESULT FreezeEvents(bool freeze) = 0;
};

// Having it says that the control shows its properties on OLEIVERB_PROPERTIES.
struct ISpecifyPropertyPages : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{B196B28B-BAB4-101A-B69C-00AA00341D07}");
};

HRESULT OleRun(IUnknown* object);
bool OleIsRunning(IUnknown* object);
HRESULT OleSetContainedObject(IUnknown* object, bool contained);
HRESULT OleDraw(IUnknown* object, uint32_t aspect, HDC context, const RECT* bounds);
// Writes the object's class too.
HRESULT OleSave(IPersistStorage* object, IStorage* storage, bool sameAsLoad);
// The storage's class, or the one that its key AutoConvertTo names; the storage gets that one then.
HRESULT OleDoAutoConvert(IStorage* storage, GUID* classId);

// These make an object that keeps its state in the storage, and give it the site.
HRESULT OleCreate(const GUID& classId, IOleClientSite* site, IStorage* storage, IUnknown** object);
// Of the storage in the format "Embedded Object" or "Embed Source".
HRESULT OleCreateFromData(IDataObject* data, IOleClientSite* site, IStorage* storage, IUnknown** object);
// Of a file that is a storage. It lies in the library vlplatformcompound.
HRESULT OleCreateFromFile(const char* file, IOleClientSite* site, IStorage* storage, IUnknown** object);
// Of a copy of the source, by its class.
HRESULT OleCreateFromStorage(IStorage* source, IOleClientSite* site, IStorage* storage, IUnknown** object);
// There are no links: this fails.
HRESULT OleCreateLinkToFile(const char* file, IOleClientSite* site, IStorage* storage, IUnknown** object);
// Commands of a shared menu reach the frame as they are, so there is nothing to set up; only the window is checked.
HRESULT OleSetMenuDescriptor(HGLOBAL descriptor, HWND frame, HWND activeWindow);

// With the properties Name, Size, Bold, Italic, Underline, Strikethrough, Weight and Charset.
HRESULT OleCreateFontIndirect(const FONTDESC* description, IDispatch** font);
// With the properties Handle, hPal, Type, Width and Height. With own, the handles go with it.
HRESULT OleCreatePictureIndirect(const PICTDESC* description, bool own, IDispatch** picture);

#pragma GCC visibility pop

}
