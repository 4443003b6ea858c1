/*
 * A control and an embeddable document for tests, both drawn as a bar with a caption. Through its
 * site a gauge reaches its container: DoVerb leads to activate, which makes the window and, when
 * keys are wanted, takes the frame; UIDeactivate and InPlaceDeactivate give these back in the
 * opposite order. The window procedure finds the object stored with its window and passes paints
 * and input to answer, which draws or raises events. Chart reuses this but keeps its state in a
 * storage and adds menus to the frame, and OfferedChart brings a chart to the clipboard.
 */
#include "tests/plugins/gauge/gauge.h"

#include "platform/automationobject.h"
#include "platform/clipboard.h"
#include "platform/draw.h"
#include "platform/font.h"
#include "platform/hosting.h"
#include "platform/input.h"
#include "platform/memory.h"
#include "platform/menu.h"
#include "platform/presentations.h"
#include "platform/text.h"
#include "platform/transfer.h"

#include <cstring>
#include <stdexcept>

using namespace platform;

namespace {

constexpr char types[] = R"(
library Gauges {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0100} 1.0
interface IGauge {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0102}
    variable 1 Level long                        # per cent of the bar that is filled
    variable 2 Caption string
    variable 3 Tint color                        # can't be read while the level is below 0
    variable 4 Anything variant
    get 5 Mark string (number short)
    put 5 Mark void (number short, text string)
    get 6 Living long                            # how many gauges there are
    method 7 Raise long (amount long)            # raises Changed, and answers its last argument
    method 8 Fail void (how short)               # 1: answers a failure; 2: throws
    method 9 Ambient variant (id long)
    method 10 Widen void (pixels long)           # asks its container for the room
    method 11 Borrow string                      # the frame's menus, while it gets the keys; tells what it got
    method 12 TellSizes void (on bool)           # all gauges raise Changed when they get a size
interface GaugeEvents {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0103}
    method 1 Changed void (level long, answer long*)
    method -600 Click void
    method -603 KeyPress void (character short*)
    method -605 MouseDown void (button short, shift short, x long, y long)
class Gauge {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0101}
    implements IGauge default
    implements GaugeEvents default source
)";
constexpr IID members = GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0102}");
constexpr IID events = GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0103}");
// Follows the numbers in the text above, which is how callMember receives them.
enum : DISPID { Level = 1, Caption, Tint, Anything, Mark, Living, Raise, Fail, Ambient, Widen, Borrow, TellSizes };
constexpr DISPID changed = 1;
constexpr char windowClass[] = "TestGauge";

int living = 0;
// Shared by all gauges, and it stays as it is until TellSizes is called again.
bool tellsSizes = false;

class Gauge : public AutomationObject<IConnectionPointContainer, IPersistStreamInit, IOleObject, IViewObject,
                                      IOleInPlaceObject, IOleInPlaceActiveObject, IOleControl, ISpecifyPropertyPages> {
public:
    Gauge() : AutomationObject(TypeInfoOfText(types, members))
    {
        const WNDCLASS description = {.lpfnWndProc = procedure, .cbWndExtra = 4, .lpszClassName = windowClass};
        // The window class lives as long as there are gauges: the first one registers it and the
        // last one removes it. Charts count too, as they run this constructor.
        if (living++ == 0)
            RegisterClass(&description);
    }
    ~Gauge() override
    {
        // The window must go first, because a class can't be unregistered while windows of it
        // exist.
        DestroyWindow(window_);
        if (--living == 0)
            UnregisterClass(windowClass, 0);
    }

    HRESULT FindConnectionPoint(const IID& id, IConnectionPoint** point) override { return events_.find(id, point); }

    HRESULT GetClassID(GUID* id) override { return *id = gaugeClass, S_OK; }
    HRESULT InitNew() override { return S_OK; }
    HRESULT Load(IStream* stream) override { return stream->Read(&state_, sizeof state_, nullptr); }
    // With a level below 0 it fails when it has written.
    HRESULT Save(IStream* stream, bool) override
    {
        const HRESULT written = stream->Write(&state_, sizeof state_, nullptr);
        return state_.level < 0 ? E_FAIL : written;
    }
    HRESULT GetSizeMax(uint64_t* bytes) override { return *bytes = sizeof state_, S_OK; }

    HRESULT SetClientSite(IOleClientSite* site) override { return site_ = site, S_OK; }
    HRESULT Close(uint32_t) override { return InPlaceDeactivate(); }
    // Verbs not named here activate the object. OLEIVERB_INPLACEACTIVATE asks for the window
    // alone, while others, such as OLEIVERB_SHOW, ask for the keys as well. The place is read only
    // in that branch and must be given there.
    HRESULT DoVerb(int32_t verb, IOleClientSite*, HWND parent, const RECT* place) override
    {
        if (verb == OLEIVERB_HIDE)
            ShowWindow(window_, SW_HIDE);
        else if (verb == OLEIVERB_PROPERTIES)
            state_.level = 77;  // as if its user had
        else if (verb != OLEIVERB_DISCARDUNDOSTATE)
            activate(parent, *place, verb != OLEIVERB_INPLACEACTIVATE);
        return S_OK;
    }
    HRESULT GetUserClassID(GUID* id) override { return GetClassID(id); }
    HRESULT SetExtent(uint32_t, const SIZE* extent) override
    {
        extent_ = *extent;
        // The event is declared with a pointer for an answer, so it gets one, though nothing reads
        // what a handler writes there. Whatever raise returns becomes the answer to the container.
        int32_t answer = 0;
        const VARIANT told = VariantOfPointer(VARTYPE(VT_BYREF) | VT_I4, &answer);
        return tellsSizes ? events_.raise(changed, std::array{VariantOfNumber(VT_I4, state_.level), told}) : S_OK;
    }
    HRESULT GetExtent(uint32_t, SIZE* extent) override { return *extent = extent_, S_OK; }
    HRESULT Advise(IAdviseSink*, uint32_t*) override { return E_NOTIMPL; }
    HRESULT Unadvise(uint32_t) override { return E_NOTIMPL; }
    // Asks the container to call SetClientSite before it loads or initialises the object.
    HRESULT GetMiscStatus(uint32_t, uint32_t* status) override { return *status = OLEMISC_SETCLIENTSITEFIRST, S_OK; }

    HRESULT Draw(uint32_t, HDC, HDC context, const RECT* bounds) override
    {
        RECT bar = *bounds, text = *bounds;
        // Multiplies before it divides, as whole numbers would otherwise lose the fraction: level
        // 25 in a width of 200 fills 50 pixels.
        bar.right = bar.left + (bar.right - bar.left) * state_.level / 100;
        const HBRUSH tint = CreateSolidBrush(state_.tint);
        FillRect(context, bounds, GetStockObject(LTGRAY_BRUSH));
        FillRect(context, &bar, tint);
        // The tint brush was made for this call and is deleted again. The grey one is a stock
        // object and needs no deletion.
        DeleteObject(tint);
        // Without this the caption would stand on a box of background colour and hide part of the
        // bar.
        SetBkMode(context, TRANSPARENT);
        DrawText(context, caption().c_str(), -1, &text, DT_SINGLELINE);
        return S_OK;
    }
    HRESULT SetAdvise(uint32_t, uint32_t, IAdviseSink*) override { return S_OK; }

    // Without a window the answer is a failure, and the caller's handle is set to 0.
    HRESULT GetWindow(HWND* window) override { return (*window = window_) ? S_OK : E_FAIL; }
    HRESULT InPlaceDeactivate() override
    {
        // The keys go back before the window does. The call is virtual, so a chart removes its
        // menus at this point.
        UIDeactivate();
        // Clears window_ before the window is destroyed, so whatever is called meanwhile no longer
        // finds it. The site is told only when a window really went.
        if (DestroyWindow(std::exchange(window_, 0)))
            siteAs<IOleInPlaceSite>()->OnInPlaceDeactivate();
        return S_OK;
    }
    HRESULT UIDeactivate() override
    {
        // Taking the frame out of frame_ first makes a second or nested call do nothing. The local
        // pointer keeps the frame alive until both sides have been told.
        if (const ComPtr<IOleInPlaceFrame> frame = std::move(frame_)) {
            frame->SetActiveObject(nullptr, nullptr);
            siteAs<IOleInPlaceSite>()->OnUIDeactivate(false);
        }
        return S_OK;
    }
    HRESULT SetObjectRects(const RECT* place, const RECT*) override
    {
        // Remembered for a later click, which activates with the same place, and for Widen, which
        // reckons from it.
        place_ = *place;
        MoveWindow(window_, place_.left, place_.top, place_.right - place_.left, place_.bottom - place_.top, true);
        return S_OK;
    }

    HRESULT TranslateAccelerator(MSG*) override { return S_FALSE; }
    HRESULT OnFrameWindowActivate(bool) override { return S_OK; }
    HRESULT ResizeBorder(const RECT*, IOleInPlaceUIWindow*, bool) override { return S_OK; }

    HRESULT GetControlInfo(CONTROLINFO* info) override
    {
        // Loaded at the first call and then shared by all gauges. The 1 is the number of keys in
        // the table.
        static const HACCEL keys = LoadAccelerators(GetModuleHandle("GAUGE"), 1);
        return *info = {keys, 1}, S_OK;
    }
    // The level rises by 10, which shows a test that the key arrived.
    HRESULT OnMnemonic(MSG*) override { return state_.level += 10, S_OK; }
    HRESULT OnAmbientPropertyChange(DISPID) override { return S_OK; }
    HRESULT FreezeEvents(bool) override { return S_OK; }

protected:
    // The site object also offers the container's other interfaces. Callers use the result at
    // once, so a site must be set and must support the interface they name.
    template<class I> ComPtr<I> siteAs() const { return QueryAs<I>(site_.get()); }
    // A caption of 32 bytes fills the array and leaves no room for a closing NUL, so the length is
    // limited by the array's size.
    std::string caption() const { return {state_.caption, strnlen(state_.caption, sizeof state_.caption)}; }

    virtual void activate(HWND parent, RECT place, bool withKeys)
    {
        const auto site = siteAs<IOleInPlaceSite>();
        if (!window_) {
            site->OnInPlaceActivate();
            // Created without a size and hidden. SetObjectRects then puts it in its place, and it
            // is shown last.
            window_ = CreateWindowEx(0, windowClass, "", WS_CHILD | WS_CLIPSIBLINGS, 0, 0, 0, 0, parent, 0, 0, nullptr);
            // The procedure needs this pointer for paints and input, so it is set before the
            // window is shown. Messages during the creation itself go to DefWindowProc.
            SetWindowLong(window_, 0, reinterpret_cast<intptr_t>(this));
            SetObjectRects(&place, nullptr);
        }
        // Shows the window without activating it, since the keys may not be wanted.
        ShowWindow(window_, SW_SHOWNA);
        // A frame in frame_ means that the gauge has the keys already, so the site isn't told a
        // second time.
        if (!withKeys || frame_)
            return;
        ComPtr<IOleInPlaceUIWindow> document;
        RECT clip;
        OLEINPLACEFRAMEINFO info;
        site->OnUIActivate();
        // Fills frame_, which from here on marks the gauge as having the keys. The place, the clip
        // and the info are filled in as well but not used.
        if (SUCCEEDED(site->GetWindowContext(frame_.put(), document.put(), &place, &clip, &info)))
            frame_->SetActiveObject(this, nullptr);
    }

    static LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
    {
        // Not counted while it is being destroyed.
        const bool isInput = message == WM_LBUTTONDOWN || message == WM_LBUTTONUP || message == WM_CHAR;
        if (message != WM_PAINT && !isInput)
            return DefWindowProc(window, message, wParam, lParam);
        // The ComPtr holds a reference until answer has returned, because a handler of an event
        // may let go of the last other one. Messages sent by DestroyWindow in the destructor must
        // not come here: counting up and down again would delete the object twice.
        ComPtr(reinterpret_cast<Gauge*>(GetWindowLong(window, 0)))->answer(message, int16_t(wParam));
        return 0;
    }

    virtual void answer(uint32_t message, int16_t character)
    {
        const VARIANT zero = VariantOfNumber(VT_I2, 0);
        if (message == WM_LBUTTONDOWN) {
            // The container hears of the focus first, then the gauge takes the keys and the focus,
            // and the event comes last, so its handler finds the gauge active.
            siteAs<IOleControlSite>()->OnFocus(true);
            activate(GetParent(window_), place_, true);
            SetFocus(window_);
            // Button 1 is the left one. The shift state and the position go out as 0 wherever the
            // click was.
            events_.raise(DISPID_MOUSEDOWN, std::array{VariantOfNumber(VT_I2, 1), zero, zero, zero});
        } else if (message == WM_LBUTTONUP) {
            events_.raise(DISPID_CLICK);
        } else if (message == WM_CHAR) {
            // Passed by reference, as the event declares it. A handler may change the character,
            // but nothing here uses it afterwards.
            events_.raise(DISPID_KEYPRESS, std::array{VariantOfPointer(VARTYPE(VT_BYREF) | VT_I2, &character)});
        } else {
            // BeginPaint and EndPaint mark the window as drawn. Without them WM_PAINT would keep
            // coming.
            PAINTSTRUCT paint;
            RECT inside;
            GetClientRect(window_, &inside);
            Draw(DVASPECT_CONTENT, 0, BeginPaint(window_, &paint), &inside);
            EndPaint(window_, &paint);
        }
    }

    // The frame's size, the number of its menus, and whether the shared menu has shown.
    std::string borrowFromFrame() const
    {
        RECT border;
        HWND window = 0;
        std::array<int32_t, 6> groups = {};
        const HMENU shared = CreateMenu();
        frame_->GetWindow(&window);
        frame_->GetBorder(&border);
        frame_->InsertMenus(shared, &groups);
        frame_->SetMenu(shared, 0, window_);
        // Must be read between SetMenu and RemoveMenus, while the shared menu is in place. A
        // border ending at 300,200 and three menus that show give "300x200 3 1".
        const std::string told = Format("%dx%d %d %d", border.right, border.bottom, GetMenuItemCount(shared),
                                        int(GetMenu(window) == shared));
        // The frame takes its own menus out first, because DestroyMenu also destroys the submenus
        // that are still inside.
        frame_->RemoveMenus(shared);
        DestroyMenu(shared);
        return told;
    }

    HRESULT callMember(const MemberCall& call) override
    {
        const std::span<VARIANT> given = call.arguments;
        const bool gets = call.kind == DISPATCH_PROPERTYGET;
        const auto give = [&](VARIANT result) { return call.result = result, S_OK; };
        // Whatever isn't a get may change what the bar shows. The window is only marked here; the
        // paint comes as a later message, when the change has been made.
        if (window_ && !gets)
            InvalidateRect(window_, nullptr, false);
        switch (call.id) {
        case Level:
            return gets ? give(VariantOfNumber(VT_I4, state_.level)) : (state_.level = given[0].lVal, S_OK);
        case Tint:
            if (gets && state_.level < 0)
                return E_FAIL;
            return gets ? give(VariantOfNumber(VT_I4, state_.tint)) : (state_.tint = given[0].ulVal, S_OK);
        case Caption:
            // The NUL is copied along, so a short text hides the rest of a longer one before it. A
            // text of 32 bytes or more is cut at 32 and has no NUL.
            if (!gets)
                (SysStringBytes(given[0].bstrVal) + '\0').copy(state_.caption, sizeof state_.caption);
            return gets ? give(VariantOfText(caption())) : S_OK;
        case Anything:
        case Mark: {
            // Anything and Mark(0) are the same slot. A negative number becomes a huge size_t and
            // so fails the check below, like 4 and above.
            const size_t place = call.id == Mark ? size_t(given[0].iVal) : 0;
            if (place >= unsaved_.size())
                return DISP_E_BADINDEX;
            return gets ? VariantCopy(&call.result, &unsaved_[place]) : VariantCopy(&unsaved_[place], &given.back());
        }
        case Living:
            return give(VariantOfNumber(VT_I4, living));
        case Raise:
            // The handler writes its answer right into this number, so it must be a VT_I4
            // beforehand.
            call.result = VariantOfNumber(VT_I4, 0);
            // The level is raised while the arguments are put together, so the handler gets the
            // new one.
            return events_.raise(changed,
                                 std::array{VariantOfNumber(VT_I4, state_.level += given[0].lVal),
                                            VariantOfPointer(VARTYPE(VT_BYREF) | VT_I4, &call.result.lVal)});
        case Ambient:
            // The site answers ambient properties through its IDispatch; the number is passed on
            // as given.
            return siteAs<IDispatch>()->Invoke(given[0].lVal, IID_NULL, 0, DISPATCH_PROPERTYGET, nullptr, &call.result,
                                               nullptr, nullptr);
        case Widen: {
            // This only asks. place_ changes when the container answers with SetObjectRects.
            const RECT wider = {place_.left, place_.top, place_.right + given[0].lVal, place_.bottom};
            return siteAs<IOleInPlaceSite>()->OnPosRectChange(&wider);
        }
        case TellSizes:
            return tellsSizes = given[0].boolVal != 0, S_OK;
        case Borrow:
            // The frame is at hand only while the gauge has the keys, so without them this fails.
            return frame_ ? give(VariantOfText(borrowFromFrame())) : E_FAIL;
        default:
            return given[0].iVal == 2 ? throw std::runtime_error("thrown") : E_FAIL;
        }
    }

    // Saved and loaded as one block of 40 bytes: 4 for the level, 4 for the tint and 32 for the
    // caption. A change to these members changes the stored form.
    struct {
        int32_t level = 0;
        COLORREF tint = RGB(0, 128, 0);
        char caption[32] = {};
    } state_;
    // Holds Anything and the four Marks, which Save leaves out.
    VariantList unsaved_{4};
    EventSource events_{*unknown(), events};
    ComPtr<IOleClientSite> site_;
    ComPtr<IOleInPlaceFrame> frame_;  // while it gets the keys
    HWND window_ = 0;
    RECT place_;
    SIZE extent_;
};

// It keeps its state in a storage and has no members. While it is edited it has menus and 20 pixels for tools
// at the top of the frame, and each click adds 25 to its level.
class Chart final : public Gauge, public IPersistStorage, public IOleCache {
public:
    HRESULT QueryInterface(const IID& wanted, void** object) override
    {
        constexpr IID ofControls[] = {IDispatch::iid, IOleControl::iid, IPersistStreamInit::iid,
                                      IConnectionPointContainer::iid, ISpecifyPropertyPages::iid};
        // Gauge would hand these out, so they are refused before it is asked. A container then
        // meets a plain document and not a control.
        if (std::ranges::count(ofControls, wanted))
            return *object = nullptr, E_NOINTERFACE;
        if (wanted == IPersistStorage::iid)
            return GiveOut<IPersistStorage>(this, reinterpret_cast<IPersistStorage**>(object));
        if (wanted == IOleCache::iid)
            return GiveOut<IOleCache>(this, reinterpret_cast<IOleCache**>(object));
        return Gauge::QueryInterface(wanted, object);
    }
    // Several bases declare AddRef and Release. Overriding them here makes all of them use the one
    // count in Gauge.
    uint32_t AddRef() override { return Gauge::AddRef(); }
    uint32_t Release() override { return Gauge::Release(); }

    HRESULT GetClassID(GUID* id) override { return *id = chartClass, S_OK; }
    HRESULT InitNew(IStorage*) override { return state_.level = 25, S_OK; }
    HRESULT Load(IStorage* storage) override
    {
        ComPtr<IStream> stream;
        // A storage without a stream named "Bar" makes loading fail.
        return SUCCEEDED(storage->OpenStream("Bar", stream.put())) ? Gauge::Load(stream.get()) : E_FAIL;
    }
    HRESULT Save(IStorage* storage, bool) override
    {
        ComPtr<IStream> stream;
        // STGM_CREATE replaces a stream left by an earlier save. A level below 0 makes the save
        // fail here too, since Gauge::Save decides.
        storage->CreateStream("Bar", STGM_CREATE, stream.put());
        return Gauge::Save(stream.get(), true);
    }
    HRESULT SaveCompleted(IStorage*) override { return S_OK; }
    void setLevel(int32_t level) { state_.level = level; }

    // Its icon is blue.
    HRESULT Cache(uint32_t) override { return state_.tint = RGB(0, 0, 255), S_OK; }
    HRESULT SetData(uint32_t, HGLOBAL) override { return S_OK; }
    HRESULT Uncache(uint32_t) override { return S_OK; }

    HRESULT UIDeactivate() override
    {
        // Must come before Gauge::UIDeactivate, which empties frame_. The frame takes its menus
        // back before the shared menu is destroyed.
        if (frame_) {
            frame_->RemoveMenus(menu_);
            DestroyMenu(menu_);
        }
        return Gauge::UIDeactivate();
    }

private:
    using Gauge::InitNew, Gauge::Load, Gauge::Save;

    void activate(HWND parent, RECT place, bool) override
    {
        if (frame_)
            return;
        // Passes true whatever the verb asked for, so a chart takes the keys whenever it is
        // activated.
        Gauge::activate(parent, place, true);
        // The container may have refused its frame, and then there is nothing to put menus on.
        if (!frame_)
            return;
        const RECT tools = {0, 20, 0, 0};
        std::array<int32_t, 6> groups = {};
        // Kept in menu_ because UIDeactivate has to remove and destroy this same menu.
        frame_->InsertMenus(menu_ = CreateMenu(), &groups);
        frame_->SetMenu(menu_, 0, window_);
        frame_->SetBorderSpace(&tools);
    }

    void answer(uint32_t message, int16_t character) override
    {
        // Only paints reach the gauge's own answer. Clicks and characters on a chart therefore
        // raise no events and don't move the focus.
        if (message == WM_PAINT) {
            Gauge::answer(message, character);
        } else if (message == WM_LBUTTONDOWN) {
            state_.level += 25;
            InvalidateRect(window_, nullptr, false);
        }
    }

    HMENU menu_ = 0;
};

// A chart as its program puts it on the clipboard.
struct OfferedChart : ComObject<IDataObject> {
    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override
    {
        if (QueryGetData(format) != S_OK)
            return DV_E_FORMATETC;
        medium->tymed = format->tymed;
        // The chart is saved into a new storage in memory, which is handed over in the medium. The
        // caller receives what OleSave returned.
        if (format->tymed == TYMED_ISTORAGE)
            return StgCreateOnMemory(&medium->pstg), OleSave(chart.get(), medium->pstg, false);
        // Only the class is filled in. GHND gives movable memory, which has to be locked before it
        // can be written.
        const OBJECTDESCRIPTOR descriptor = {.clsid = chartClass};
        medium->hGlobal = GlobalAlloc(GHND, sizeof descriptor);
        std::memcpy(GlobalLock(medium->hGlobal), &descriptor, sizeof descriptor);
        return GlobalUnlock(medium->hGlobal), S_OK;
    }
    HRESULT QueryGetData(const FORMATETC* asked) override
    {
        const auto isAsked = [&](const FORMATETC& own) {
            // The medium is compared as a whole, so a request that combines several media in tymed
            // matches nothing.
            return own.cfFormat == asked->cfFormat && own.tymed == asked->tymed;
        };
        return std::ranges::any_of(formats, isAsked) ? S_OK : DV_E_FORMATETC;
    }
    HRESULT EnumFormatEtc(uint32_t, IEnumFORMATETC** all) override
    {
        return CreateFormatEnumerator(formats, nullptr, all);
    }

    ComPtr<Chart> chart = new Chart;
    // Begins with the description alone; OfferChart adds the storage when there is something to
    // embed.
    std::vector<FORMATETC> formats = {{.cfFormat = uint16_t(RegisterClipboardFormat("Object Descriptor"))}};
};

}

HRESULT DllRegisterServer()
{
    // Tells of the gauge only. The chart is entered separately by RegisterChart.
    registerControl(gaugeClass, "Test.Gauge", "GAUGE", "{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0100}");
    enterClassKey("CLSID\\" + StringFromCLSID(gaugeClass), "Gauge Control");
    enterClassKey(".gauge", "Test.Gauge");
    return S_OK;
}

int32_t RegisterChart()
{
    const std::string id = StringFromCLSID(chartClass), key = "CLSID\\" + id;
    enterClassKey("Test.Chart\\CLSID", id);
    enterClassKey(key, "Chart Document");
    enterClassKey(key + "\\ProgID", "Test.Chart");
    // This key marks the class as one that a user can insert into a document.
    enterClassKey(key + "\\Insertable", "");
    // Both entries name the file of this same library.
    for (const char* const server : {"\\LocalServer32", "\\InprocHandler32"})
        enterClassKey(key + server, GetModuleFileName(GetModuleHandle("GAUGE")));
    return S_OK;
}

int32_t OfferChart(int32_t level)
{
    const ComPtr<OfferedChart> offer = new OfferedChart;
    offer->chart->setLevel(level);
    // A chart with a level below 0 can't be saved without a failure, so it offers its description
    // but no embedded object.
    if (level >= 0)
        offer->formats.push_back(
            {.cfFormat = uint16_t(RegisterClipboardFormat("Embedded Object")), .tymed = TYMED_ISTORAGE});
    // OLE keeps its own reference to the offer, so it outlives the local pointer.
    return OleSetClipboard(offer.get());
}

HRESULT DllGetClassObject(const GUID& classId, const IID& wanted, void** factory)
{
    if (classId == chartClass)
        return ComPtr<IClassFactory>(new ClassFactory<Chart>)->QueryInterface(wanted, factory);
    if (classId != gaugeClass)
        return CLASS_E_CLASSNOTAVAILABLE;
    return ComPtr<IClassFactory>(new ClassFactory<Gauge>)->QueryInterface(wanted, factory);
}

// Charts are counted in this number as well, so either kind of object keeps the library loaded.
HRESULT DllCanUnloadNow() { return living == 0 ? S_OK : S_FALSE; }

const char* DllGetTypeLibText() { return types; }
