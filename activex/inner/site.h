// The container's side of one control or embedded object, from when the book's object is loaded until it is
// let go. A site may be empty: its class's objects can't be made here, or the stored state can't be read.
//
// Whatever is asked of a control may raise an event, whose script may do anything, even release the site.
// So whoever works with a site holds a count of it, and one of each interface that he calls; a released
// site is empty and has no record.
#pragma once

#include "activex/inner/container.h"
#include "activex/inner/sinks.h"
#include "activex/inner/wrapper.h"
#include "base/display/view.h"
#include "base/model/hostedcontrol.h"

struct OcxSite {};

namespace activex {

// Without closing, an object only gives up its menus and keys.
enum class Closing : bool { No, Yes };

// How large the place is that an object is given with a verb.
enum class VerbArea { Site, Extent };

// Of a rectangle: all of it, a border inside it, or one that shares only the outermost pixels with it.
enum class Hatch { Whole = 1, BorderInside, BorderOutside };
void drawHatch(HDC context, RECT rect, Hatch kind, int width = 0);

// From one picture that an object keeps of itself to another.
struct AspectChange {
    uint32_t from = DVASPECT_CONTENT, to = DVASPECT_ICON;
    HGLOBAL icon = 0;  // a METAFILEPICT
    bool followsView = false, dropsOld = false;
};
enum class AspectChanged { No, Yes, NeedsUpdate };

// Pixels of the screen, and hundredths of a millimetre.
SIZE himetricOfPixels(SIZE pixels);
SIZE pixelsOfHimetric(SIZE himetric);

// Calls a method of an interface that may be missing, and may throw.
template<class I, class Base, class... P>
HRESULT callOn(ComPtr<I> object, HRESULT (Base::*method)(P...), std::type_identity_t<P>... arguments)
{
    return object ? GuardedCall([&] { return (object.get()->*method)(arguments...); }) : E_NOINTERFACE;
}

class Site final : public OcxSite, public ComObject<IUnknown>, public EventSite {
public:
    // sites/lifetime.cpp

    // Null when the object has one already.
    static ComPtr<Site> create(OP object, uint16_t view);
    // Null unless it lives.
    static ComPtr<Site> find(OcxSite* site);
    // Neither saves. After the first the site stays, with its storage. False: the object refuses.
    bool close();
    void release();

    HRESULT QueryInterface(const IID& wanted, void** object) override;
    IUnknown& controllingObject() override { return *unknown(); }
    const CControlTypeDescriptor* typeDescriptor() const override { return findDescriptor(descriptor_); }
    OP bookObject() const override { return record_; }
    uint16_t viewId() const override { return view_; }
    bool dropsEvents() override;
    bool sendsBookMessages() override { return eventSettings().sendsBookMessages; }
    void forgetEventSettings() { eventSettings_.reset(); }
    void freezeEvents();
    void thawEvents();

    bool isEmpty() const { return !object_; }
    bool isServer() const { return typeDescriptor() && typeDescriptor()->isServer(); }
    bool isOfClass(const GUID& id) const { return typeDescriptor() && typeDescriptor()->classId == id; }
    // Null when the object has no such interface.
    template<class I> ComPtr<I> as() const { return QueryAs<I>(ole_.get()); }
    uint32_t miscStatus() const;
    bool isAuthorMode();
    void setAuthorMode(bool on) { authorMode_ = on; }

    // sites/creation.cpp. After a failure the site is empty.

    // From the book's image; a new one when there is none.
    bool restore();
    bool CreateNew(const GUID& classId);
    bool CreateFromInsertDialog(const OLEUIINSERTOBJECT& chosen);
    bool CreateFromData(IDataObject& data);
    bool LoadFromStorage();
    bool readControlInfo();
    AspectChanged switchAspect(const AspectChange& change);

    // sites/images.cpp

    // After a failure the book has the image that it had.
    Status save();
    // The same, and an object that fails is a script error. One that has no way to save itself isn't.
    Status saveOrReport();
    // Where no script waits for the outcome: the user is told of any failure, unless he knows of it.
    void saveOrTell();
    // Its state may be another one than the book's image.
    Status noteChange();

    // sites/activation.cpp

    void enterView(uint16_t view, bool isAuthor, const ViewMapping& mapping, HWND above);
    // While an event of the control is being sent, it is only hidden; the rest is made up for by finishLeaving.
    void leaveView(Closing closing);
    void finishLeaving();
    // Without a window, in that of the page.
    bool doVerb(int32_t verb, VerbArea area = VerbArea::Site, HWND window = 0);
    // Its window goes below the given one, or where the order of objects wants it.
    void activateAndShow(HWND above = 0);
    bool deactivate(Closing closing);
    // Another that was the current one of the view steps back.
    void becomeCurrent();
    bool gainFocus();
    // With all groups round it.
    bool isVisible() const;
    void setReaderVisible(bool visible);
    void showOrHide();
    bool takesTabFocus();
    HWND objectWindow() const;
    HWND pageWindow() const { return pageWindowOf(view_); }
    // Made on first use; null outside a view.
    ComPtr<InPlaceFrame> frame();
    bool takesMenuDescriptor() const;

    // sites/placing.cpp

    // Pixels of the page's window, as it is scrolled and magnified.
    RECT rectangle() const;
    // Pixels of the present output, from the page's corner.
    RECT placeOnPage() const;
    // True: it is another one.
    bool setMapping(const ViewMapping& mapping);
    const ViewMapping& mapping() const { return mapping_; }
    POINT toPage(POINT pixels) const;
    POINT toClient(POINT onPage) const;
    POINT cursorOnPage() override;
    bool liesInObject(POINT onPage) override;
    void applyRectangle();
    // These two tell the object of what the record is about to get. The answer says that it wants another size.
    bool setBounds(const RECT& onPage);
    std::optional<SIZE> setSize(SIZE onPage);
    bool setExtent(const RECT& onPage);
    bool SetExtentFromSite() { return setExtent(bounds()); }
    void FitSiteToExtent();
    HRESULT acceptRectangle(const RECT& pixels);

    // sites/drawing.cpp

    // The context has the page's corner as its origin.
    void draw(HDC context, ControlDrawing how);
    // At once, into the page's window.
    void drawInWindow();
    // After it has changed its looks.
    void repaintNow();
    void setOpenElsewhere(bool isOpen);

    ClientSite clientSite{*this};
    AdviseSink adviseSink{*this};
    InPlaceSite inPlaceSite{*this};
    ControlSite controlSite{*this};
    ControlEventSink eventSink{*this};
    AmbientProperties ambient{*this};
    SimpleFrameSite simpleFrame{*this};
    ExtendedControl extendedControl{*this};
    ControlEnumerator enumerator{*this};

    CAutomationError error;
    CDispatchWrapper dispatch;
    ComPtr<IOleInPlaceObject> inPlace;  // while it is active
    std::optional<CONTROLINFO> controlInfo;
    bool isLockedActive = false;
    bool isEditedByAuthor = false;
    bool isLoading = false;
    // The record isn't ready for scripts yet, so the events of a control that is being made are dropped.
    bool isBeingMade = false;
    bool isChangingFocus = false;

private:
    struct EventSettings {
        bool isSuspended = false, sendsBookMessages = false;
    };

    Site(OP object, uint16_t view);
    EventSettings eventSettings();
    void disconnect();
    void ReleaseObject();

    bool PrepareSite();
    bool ConnectObject();
    bool FinishObject();
    bool createFromFile(const OLEUIINSERTOBJECT& chosen);
    void readReaderVisible();
    ComPtr<IConnectionPoint> eventPoint() const;
    bool isSavedWithBook();
    Status saveIntoStorage();

    void forgetView();
    void giveUpCurrent();
    bool isDrawable();
    bool mayBeUIActive() const;
    void activateUnseen();

    void drawObject(HDC context, HDC device, int times);
    void drawOutline(HDC context) const;

    RECT bounds() const;
    RECT toClient(const RECT& onPage) const;
    bool changeBounds(const RECT& onPage);
    std::optional<SIZE> extentInPixels() const;
    void setObjectRects(const RECT& pixels);
    std::optional<SIZE> resize(const RECT& pixels);

    OP record_;
    const uint32_t descriptor_;
    uint16_t view_;
    ViewMapping mapping_;
    ComPtr<InPlaceFrame> frame_;

    ComPtr<IUnknown> object_;
    ComPtr<IOleObject> ole_;
    ComPtr<IViewObject> viewObject_;
    ComPtr<IStorage> storage_;
    uint32_t adviseCookie_ = 0, eventCookie_ = 0;
    uint32_t freezeCount_ = 0;

    // Asked of the store once.
    std::optional<bool> authorMode_;
    std::optional<EventSettings> eventSettings_;

    bool isConnected_ = false;
    bool isShown_ = false;
    bool isLeaving_ = false;
    bool isHiddenFromReaders_ = false;
    bool isOpenElsewhere_ = false;
    bool isFailureKnown_ = false;  // of the last save, and nothing has changed since
    bool isDrawing_ = false, isSettingRectangles_ = false, isResizing_ = false;
};

// The compound file in the book, which an object has also without a site.
Result<std::vector<std::byte>> readImage(OP object);
Status replaceImage(OP object, std::span<const std::byte> image);
void freeImage(OP object);

// The class that an object descriptor in that format names.
std::optional<GUID> describedClass(IDataObject& data, uint16_t format);

// The stream of a control that keeps its state in one.
constexpr char contentsName[] = "CONTENTS";

// A player of media that doesn't bear being moved by an author, nor being given the focus.
constexpr GUID touchyPlayer = GuidOfText("{CFCDAA03-8BE4-11CF-B84B-0020AFBBCCFA}");

}
