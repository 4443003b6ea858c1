// The interfaces through which a control reaches its container. All but the frame are members of its site
// and share the site's count. A control may keep them for longer than its object lives; they do nothing then,
// or report an internal error.
#pragma once

#include "platform/hosting.h"
#include "util/inplacerecord.h"

namespace activex {

class Site;
IUnknown& unknownOf(Site& site);

template<class Interface> class SitePart : public Interface {
public:
    explicit SitePart(Site& site) : site_(site) {}

    HRESULT QueryInterface(const IID& wanted, void** object) override
    {
        return unknownOf(site_).QueryInterface(wanted, object);
    }
    uint32_t AddRef() override { return unknownOf(site_).AddRef(); }
    uint32_t Release() override { return unknownOf(site_).Release(); }

protected:
    ~SitePart() = default;

    Site& site_;
};

struct ClientSite final : SitePart<IOleClientSite> {
    using SitePart::SitePart;

    HRESULT SaveObject() override;
    HRESULT GetMoniker(IUnknown** moniker) override { return *moniker = nullptr, E_NOTIMPL; }
    HRESULT GetContainer(IOleContainer** container) override;
    HRESULT ShowObject() override;
    HRESULT OnShowWindow(bool shown) override;
    HRESULT RequestNewObjectLayout() override { return E_NOTIMPL; }
};

struct AdviseSink final : SitePart<IAdviseSink> {
    using SitePart::SitePart;

    void OnViewChange(uint32_t aspect, int32_t) override;
};

struct ControlSite final : SitePart<IOleControlSite> {
    using SitePart::SitePart;

    HRESULT OnControlInfoChanged() override;
    HRESULT LockInPlaceActive(bool lock) override;
    HRESULT GetExtendedControl(IDispatch** control) override;
    HRESULT TransformCoords(POINT* himetric, POINTF* container, uint32_t flags) override;
    HRESULT TranslateAccelerator(MSG* message, uint32_t) override;
    HRESULT OnFocus(bool gotFocus) override;
    HRESULT ShowPropertyFrame() override { return E_NOTIMPL; }
};

struct SimpleFrameSite final : SitePart<ISimpleFrameSite> {
    using SitePart::SitePart;
};

struct ControlEnumerator final : SitePart<IVBGetControl> {
    using SitePart::SitePart;

    HRESULT EnumControls(uint32_t, IUnknown** controls) override { return *controls = nullptr, E_NOTIMPL; }
};

// Properties that can only be read, and have no description.
class PlainProperties : public SitePart<IDispatch> {
public:
    using SitePart::SitePart;

    HRESULT GetTypeInfoCount(uint32_t* count) override { return *count = 0, S_OK; }
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo**) override { return E_NOTIMPL; }
    HRESULT Invoke(DISPID id, const IID& reserved, uint32_t, uint16_t flags, DISPPARAMS*, VARIANT* result, EXCEPINFO*,
                   uint32_t*) override;

protected:
    ~PlainProperties() = default;

    virtual HRESULT read(DISPID id, VARIANT& result) = 0;
};

constexpr DISPID ambientFont = -703;

// What the control may know of its surroundings.
class AmbientProperties final : public PlainProperties {
public:
    using PlainProperties::PlainProperties;

    HRESULT GetIDsOfNames(std::string_view, uint32_t, DISPID*) override { return E_NOTIMPL; }
    void ReleaseAmbientFont() { font_.reset(); }

private:
    HRESULT read(DISPID id, VARIANT& result) override;
    HRESULT readFont(VARIANT& result);

    ComPtr<IDispatch> font_;
};

// What the container keeps about the control.
class ExtendedControl final : public PlainProperties {
public:
    using PlainProperties::PlainProperties;

    HRESULT GetIDsOfNames(std::string_view name, uint32_t, DISPID* id) override;

private:
    HRESULT read(DISPID id, VARIANT& result) override;
};

struct InPlaceSite final : SitePart<IOleInPlaceSite> {
    using SitePart::SitePart;

    HRESULT GetWindow(HWND* window) override;
    HRESULT ContextSensitiveHelp(bool) override { return S_OK; }
    HRESULT CanInPlaceActivate() override;
    HRESULT OnInPlaceActivate() override;
    HRESULT OnUIActivate() override;
    HRESULT GetWindowContext(IOleInPlaceFrame** frame, IOleInPlaceUIWindow** document, RECT* position, RECT* clip,
                             OLEINPLACEFRAMEINFO* info) override;
    HRESULT Scroll(SIZE) override { return E_NOTIMPL; }
    HRESULT OnUIDeactivate(bool) override;
    HRESULT OnInPlaceDeactivate() override;
    HRESULT DiscardUndoState() override { return E_NOTIMPL; }
    HRESULT DeactivateAndUndo() override;
    HRESULT OnPosRectChange(const RECT* position) override;
};

// The frame of one view as one object sees it. Menus and borders are the client's, who is asked through the
// record that it keeps with the view; when that has gone, so have the answers.
class InPlaceFrame final : public ComObject<IOleInPlaceFrame> {
public:
    struct ObjectTraits {
        bool isServer = false;
        bool takesMenuDescriptor = true;
    };

    // Null when the view has no valid record.
    static ComPtr<InPlaceFrame> Create(uint16_t view, ObjectTraits traits);

    HRESULT GetWindow(HWND* window) override { return *window = GetParent(GetSiteWindow()), S_OK; }
    HRESULT GetBorder(RECT* border) override;
    HRESULT RequestBorderSpace(const RECT*) override { return S_OK; }
    HRESULT SetBorderSpace(const RECT* widths) override;
    HRESULT SetActiveObject(IOleInPlaceActiveObject* object, const char*) override;
    HRESULT InsertMenus(HMENU shared, std::array<int32_t, 6>* groupWidths) override;
    HRESULT SetMenu(HMENU shared, HGLOBAL descriptor, HWND activeWindow) override;
    HRESULT RemoveMenus(HMENU shared) override;
    HRESULT SetStatusText(const char*) override { return E_FAIL; }
    HRESULT EnableModeless(bool) override { return S_OK; }
    HRESULT TranslateAccelerator(MSG* message, uint16_t) override;

    IOleInPlaceUIWindow& document() { return document_; }
    HWND GetSiteWindow() const;
    void noteUIActive(bool active) const;
    // Of the view, whichever it is; but none before this frame has set one.
    OP GetCurrentObject() const;
    void SetCurrentObject(OP object);
    // The view has no current object any more, unless that is another one.
    void withdraw(OP object);

    // For the client. The last two answer true without an active object.
    bool ForwardAccelerator(MSG* message) const;
    // 0: there is none.
    HWND FocusActiveObject() const;
    bool ActivateFrame(bool active) const;
    bool ResizeActiveBorder(const RECT* border);

    const uint16_t view;

private:
    struct Document final : IOleInPlaceUIWindow {
        explicit Document(InPlaceFrame& owner) : frame(owner) {}

        HRESULT QueryInterface(const IID& wanted, void** object) override;
        uint32_t AddRef() override { return frame.AddRef(); }
        uint32_t Release() override { return frame.Release(); }
        HRESULT GetWindow(HWND* window) override { return *window = frame.GetSiteWindow(), S_OK; }
        HRESULT GetBorder(RECT* border) override { return GetClientRect(frame.GetSiteWindow(), border), S_OK; }
        HRESULT RequestBorderSpace(const RECT*) override { return S_OK; }
        HRESULT SetBorderSpace(const RECT*) override { return S_OK; }
        HRESULT SetActiveObject(IOleInPlaceActiveObject* object, const char* name) override
        {
            return frame.SetActiveObject(object, name);
        }

        InPlaceFrame& frame;
    };

    InPlaceFrame(uint16_t ofView, ObjectTraits traits) : view(ofView), traits_(traits) {}
    ARG Notify(FrameRequest request, ARG first, ARG second = 0) const;

    const ObjectTraits traits_;
    Document document_{*this};
    ComPtr<IOleInPlaceActiveObject> active_;
    HWND activeWindow_ = 0;
    bool hasSetCurrent_ = false;
};

// The keys that are the book's, also while a control has the focus.
HACCEL frameAccelerators();
// True: the message is one of them, and has lost its window.
bool leaveToBook(MSG& message);
constexpr uint32_t frameAcceleratorCount = 73;

// 0 when it has none.
HWND pageWindowOf(uint16_t view);

}
