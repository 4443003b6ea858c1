// The control: its members, its events, and the little that a container needs. It draws nothing, and
// stores only its extent.

#include "capture/analyzer.h"

#include "capture/inner/texts.h"
#include "capture/inner/worker.h"
#include "common/records.h"
#include "platform/automationobject.h"
#include "platform/draw.h"
#include "platform/hosting.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/text.h"

namespace capture {
namespace {

// Lets COM clients set paths as properties, call Start, and get events while a worker thread does
// the analysis. Start copies the paths into a new Worker, which reaches the control by way of the
// shared Mailbox and messages to a hidden window. There procedure and takeMessage turn the
// messages into events, in the thread that made the control. Calls by name or id come through
// Invoke to callMember, which works on the same state as the direct methods. makeAnalyzer builds
// the control, alone or as part of another object.
constexpr char types[] = R"(
library MIMRECANALYZERLib {F1839D76-F1C7-4212-84B3-5A850F70EA2F} 1.0 1033 "MimrecAnalyzer 1.0 Type Library"
interface IAnalyzer {3133AE12-516E-457C-B2E7-D6733CFFB022} "IAnalyzer Interface"
    get 1 MapFile string                             "property MapFile"
    put 1 MapFile void (path string)                 "property MapFile"
    get 2 InputFile string                           "property InputFile"
    put 2 InputFile void (path string)               "property InputFile"
    get 3 OutputFile string                          "property OutputFile"
    put 3 OutputFile void (path string)              "property OutputFile"
    method 7 Start void                              "method Start"
    method 8 Abort void                              "method Abort"
    get 9 BlackBoxFile string                        "property BlackBoxFile"
    put 9 BlackBoxFile void (path string)            "property BlackBoxFile"
    get 10 SimulationStepCount short                 "property SimulationStepCount"
    method 11 Pause void                             "method Pause"
    method 12 Resume void                            "method Resume"
interface _IAnalyzerEvents {AE623503-E7FB-4C84-814E-DF9D6B048187} "_IAnalyzerEvents Interface"
    method 1 Progress void (PercentAnalyzed short)
    method 2 Step void (StepInfo string)
    method 3 ErrorNotify void (ErrorMessage string)
    method 4 Start void
    method 5 End void
    method 6 MoveProgress void (FractionDone short)
    method 7 CurrentObject void (szCurrentObject string)
class Analyzer {920E32D1-7F09-4D58-9AD0-BEBB1E1798CE} "Analyzer Class"
    implements IAnalyzer default
    implements _IAnalyzerEvents default source
)";

// The ids of IAnalyzer in the text above, to which callMember casts the id of a call. Both must
// change together: counting on from Start = 7 gives BlackBoxFile 9, StepCount 10 and Resume 12,
// while 4 to 6 belong to no member in either.
enum class Member : DISPID {
    MapFile = 1,
    InputFile,
    OutputFile,
    Start = 7,
    Abort,
    BlackBoxFile,
    StepCount,
    Pause,
    Resume
};

constexpr char windowName[] = "MimrecAnalysisCtrl";
constexpr uint32_t miscStatus = 0x20191;  // as the registry says
constexpr uint32_t systemFailure = 0x80070000;

// In hundredths of a millimetre.
struct Extent {
    uint32_t width = 5080, height = 5080;

    static constexpr void layout(auto& bytes, auto& e) { bytes.fields(e.width, e.height); }
};

HRESULT givePath(const std::string& kept, BSTR* path)
{
    return path ? (*path = SysAllocString(kept), S_OK) : E_POINTER;
}

HRESULT takePath(std::string& kept, BSTR path) { return kept = SysStringBytes(path), S_OK; }

class Analyzer : public ComObject<IAnalyzer, IConnectionPointContainer, IProvideClassInfo, IPersistStreamInit,
                                  IOleObject, IViewObject>,
                 DispatchTarget {
public:
    Analyzer()
    {
        // Made of an address, so that no other library has it.
        static const std::string className = Format("ATL:%08X", uint32_t(reinterpret_cast<uintptr_t>(windowName)));
        static const WNDCLASS description{.style = CS_HREDRAW | CS_VREDRAW | CS_DBLCLKS,
                                          .lpfnWndProc = procedure,
                                          .hCursor = LoadCursor(0, IDC_ARROW),
                                          .hbrBackground = COLOR_WINDOW + 1,
                                          .lpszClassName = className.c_str()};
        // Runs for each control. From the second on it fails because the name is taken, which does
        // not matter, since the first registration still serves.
        RegisterClass(&description);
        window_ =
            CreateWindowEx(0, className.c_str(), windowName, WS_POPUP | WS_DISABLED, 0, 0, 100, 100, 0, 0, 0, nullptr);
        // Messages sent while the window was being created found no control here, and procedure
        // left them to DefWindowProc.
        SetWindowLong(window_, GWL_USERDATA, reinterpret_cast<intptr_t>(this));
        mailbox_->window = window_;
    }
    // The worker may be waiting for this thread, so nobody waits for the worker.
    ~Analyzer() override
    {
        // Comes first, so that a worker which is still going finds no window for its next message.
        mailbox_->window = 0;
        Abort();
        // A message that a worker had already begun to send may still arrive while the window goes
        // down. It then finds no control, and the half-destroyed object is left alone.
        SetWindowLong(window_, GWL_USERDATA, 0);
        DestroyWindow(window_);
    }

    bool hasWindow() const { return window_ != 0; }

    HRESULT get_MapFile(BSTR* path) override { return givePath(files_.mapping, path); }
    HRESULT put_MapFile(BSTR path) override { return takePath(files_.mapping, path); }
    HRESULT get_InputFile(BSTR* path) override { return givePath(files_.input, path); }
    HRESULT put_InputFile(BSTR path) override { return takePath(files_.input, path); }
    HRESULT get_OutputFile(BSTR* path) override { return givePath(files_.output, path); }
    HRESULT put_OutputFile(BSTR path) override { return takePath(files_.output, path); }
    HRESULT get_BlackBoxFile(BSTR* path) override { return givePath(files_.blackBoxes, path); }
    HRESULT put_BlackBoxFile(BSTR path) override { return takePath(files_.blackBoxes, path); }

    // Answers S_OK even when nothing was started: the reason then comes as an ErrorNotify event,
    // before this call returns.
    HRESULT Start() override
    {
        if (const char* const failure = startWorker())
            raise(AnalyzerEvent::ErrorNotify, failure);
        return S_OK;
    }
    // Only asks. The thread goes on until it next checks, and the End event comes after that.
    // Without a worker nothing happens.
    HRESULT Abort() override { return tellWorker(&Worker::stop); }
    HRESULT Pause() override { return tellWorker(&Worker::pause); }
    HRESULT Resume() override { return tellWorker(&Worker::resume); }

    HRESULT get_SimulationStepCount(int16_t* count) override
    {
        if (!count)
            return E_POINTER;
        // The property is a 16-bit number, so 40000 states are answered as 32767.
        if (const std::optional<size_t> states = countStates(files_.input))
            return *count = int16_t(std::min<size_t>(*states, INT16_MAX)), S_OK;
        // The path is in the system code page while raise takes UTF-8, hence the conversion. The
        // count stays as the caller left it, and S_FALSE still passes for success in COM.
        raise(AnalyzerEvent::ErrorNotify,
              "Error: get_SimulationStepCount call failed.Failure to load capture file"
                  + utf8OfSystemText(files_.input));
        return S_FALSE;
    }

    HRESULT GetTypeInfoCount(uint32_t* count) override { return *count = 1, S_OK; }
    HRESULT GetTypeInfo(uint32_t index, uint32_t, ITypeInfo** info) override
    {
        return index == 0 ? GiveOut(type_.get(), info) : DISP_E_BADINDEX;
    }
    HRESULT GetIDsOfNames(std::string_view name, uint32_t, DISPID* id) override
    {
        return type_->GetIDsOfNames(name, id);
    }
    HRESULT Invoke(DISPID id, const IID&, uint32_t, uint16_t flags, DISPPARAMS* parameters, VARIANT* result,
                   EXCEPINFO* exception, uint32_t* badArgument) override
    {
        return DispInvoke(*this, *type_, id, flags, parameters, result, exception, badArgument);
    }

    HRESULT FindConnectionPoint(const IID& id, IConnectionPoint** point) override { return events_.find(id, point); }
    HRESULT GetClassInfo(ITypeInfo** info) override
    {
        return GiveOut(TypeInfoOfText(types, analyzerClass).get(), info);
    }

    HRESULT GetClassID(GUID* id) override { return *id = analyzerClass, S_OK; }
    HRESULT InitNew() override { return S_OK; }
    HRESULT Load(IStream* stream) override
    {
        std::array<std::byte, storedSize<Extent>()> bytes;
        uint32_t done = 0;
        // The result isn't needed, as done says how much arrived. Only that much is read as a
        // record, so unfilled bytes of the array never become an extent, and a failure leaves
        // extent_ as it was.
        stream->Read(bytes.data(), bytes.size(), &done);
        const Result<Extent> extent = readRecord<Extent>(std::span(bytes).first(done));
        return extent ? (extent_ = *extent, S_OK) : E_FAIL;
    }
    HRESULT Save(IStream* stream, bool) override
    {
        return stream->Write(writeRecord(extent_).data(), storedSize<Extent>(), nullptr);
    }
    HRESULT GetSizeMax(uint64_t* bytes) override { return *bytes = storedSize<Extent>(), S_OK; }

    HRESULT SetClientSite(IOleClientSite*) override { return S_OK; }
    HRESULT Close(uint32_t) override { return S_OK; }
    HRESULT DoVerb(int32_t, IOleClientSite*, HWND, const RECT*) override { return S_OK; }
    HRESULT GetUserClassID(GUID* id) override { return GetClassID(id); }
    HRESULT SetExtent(uint32_t, const SIZE* size) override
    {
        return extent_ = {uint32_t(size->cx), uint32_t(size->cy)}, S_OK;
    }
    HRESULT GetExtent(uint32_t, SIZE* size) override { return *size = {int(extent_.width), int(extent_.height)}, S_OK; }
    HRESULT Advise(IAdviseSink*, uint32_t*) override { return E_NOTIMPL; }
    HRESULT Unadvise(uint32_t) override { return E_NOTIMPL; }
    HRESULT GetMiscStatus(uint32_t, uint32_t* status) override { return *status = miscStatus, S_OK; }

    HRESULT Draw(uint32_t, HDC, HDC, const RECT*) override { return S_OK; }
    HRESULT SetAdvise(uint32_t, uint32_t, IAdviseSink*) override { return S_OK; }

private:
    // Answers why not.
    const char* startWorker()
    {
        // A paused worker counts as running. An aborted one does not, even if its thread hasn't
        // finished, so Start can be called right after Abort.
        if (worker_ && worker_->isRunning())
            return "Analysis in progress. Stop current analysis to start anew.";
        if (!isFound(files_.input))
            return "Analysis stopped. Unable to access file having capture data";
        if (!isFound(files_.mapping))
            return "Analysis stopped. Unable to access map.xml";
        // The output need only be named, since it may not exist yet. The black box file isn't
        // checked at all: without one, the settings name the classes.
        if (files_.output.empty())
            return "Analysis stopped. Output filename required";
        // Takes a copy of the paths, so later changes to the properties affect only the next
        // analysis. The last worker goes along because the new one must wait for its thread to
        // end.
        const std::shared_ptr<Worker> next = Worker::start(mailbox_, files_, worker_);
        if (!next)
            return "Failed analysis start. Failure to create thread.";
        // Replaced only on success; otherwise the next Start would lose the worker that it has to
        // wait for.
        worker_ = next;
        return nullptr;
    }

    HRESULT tellWorker(void (Worker::*request)())
    {
        if (worker_)
            (*worker_.*request)();
        return S_OK;
    }

    HRESULT callMember(const MemberCall& call) override
    {
        // Serves both directions. Whatever is not a get is taken for a put and reads bstrVal
        // without a look at the type, so the argument must be a string by the time it arrives
        // here.
        const auto access = [&](std::string& path) {
            return call.kind == DISPATCH_PROPERTYGET ? (call.result = VariantOfText(path), S_OK)
                                                     : takePath(path, call.arguments[0].bstrVal);
        };
        switch (Member(call.id)) {
        case Member::MapFile:
            return access(files_.mapping);
        case Member::InputFile:
            return access(files_.input);
        case Member::OutputFile:
            return access(files_.output);
        case Member::BlackBoxFile:
            return access(files_.blackBoxes);
        case Member::Start:
            return Start();
        case Member::Abort:
            return Abort();
        case Member::Pause:
            return Pause();
        case Member::Resume:
            return Resume();
        case Member::StepCount:
            // Sets the type along with a value, as iVal has meaning only under VT_I2. When the
            // capture can't be loaded, the caller finds this 0.
            call.result = VariantOfNumber(VT_I2, 0);
            return get_SimulationStepCount(&call.result.iVal);
        }
        return DISP_E_MEMBERNOTFOUND;
    }

    // A sink may let go of the control.
    void raise(AnalyzerEvent event, std::span<const VARIANT> arguments = {})
    {
        // Keeps events_ alive until the sinks have returned. Once it is let go the control may be
        // destroyed, so the callers of raise touch no member afterwards.
        const ComPtr<IUnknown> held = unknown();
        events_.raise(DISPID(event), arguments);
    }

    void raise(AnalyzerEvent event, const std::string& text)
    {
        VariantList argument(1);
        argument[0] = VariantOfPointer(VT_BSTR, SysAllocString(wideOf(text)));
        raise(event, std::span(&argument[0], 1));
    }

    // False: it is none of the worker's.
    bool takeMessage(uint32_t message, WPARAM wParam)
    {
        switch (message) {
        case UM_ANALYSIS_STARTED:
            return raise(AnalyzerEvent::Start), true;
        case UM_ANALYSIS_ENDED:
            return raise(AnalyzerEvent::End), true;
        // The worker waits in its send until the event has been raised, so it can't replace the
        // text before it is read here.
        case UM_STEP_TEXT:
            return raise(AnalyzerEvent::Step, mailbox_->textOf(UM_STEP_TEXT)), true;
        case UM_ERROR_TEXT:
            return raise(AnalyzerEvent::ErrorNotify, mailbox_->textOf(UM_ERROR_TEXT)), true;
        case UM_PROGRESS:
            return raise(AnalyzerEvent::MoveProgress, std::array{VariantOfNumber(VT_I2, int16_t(wParam))}), true;
        case UM_CURRENT_OBJECT:
            return raise(AnalyzerEvent::CurrentObject, mailbox_->textOf(UM_CURRENT_OBJECT)), true;
        }
        return false;
    }

    static LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
    {
        auto* const control = reinterpret_cast<Analyzer*>(GetWindowLong(window, GWL_USERDATA));
        // The control may be gone once takeMessage has answered true, so nothing of it is used
        // after that. Returning lets the worker go on.
        if (control && control->takeMessage(message, wParam))
            return 0;
        return DefWindowProc(window, message, wParam, lParam);
    }

    // Stands first so that it is destroyed last: the library counts as in use until the other
    // members are gone.
    LibraryUse use_;
    ComPtr<ITypeInfo> type_ = TypeInfoOfText(types, IAnalyzer::iid);
    EventSource events_{*unknown(), analyzerEvents};
    HWND window_ = 0;
    std::shared_ptr<Mailbox> mailbox_ = std::make_shared<Mailbox>();
    AnalysisFiles files_;
    Extent extent_;
    std::shared_ptr<Worker> worker_;  // the last one
};

// As a part of another object, which answers and counts for all its interfaces, and alone holds the inner one.
class AggregatedAnalyzer final : public Analyzer {
public:
    explicit AggregatedAnalyzer(IUnknown& outer) : outer_(outer) {}

    IUnknown& inner() { return inner_; }

    HRESULT QueryInterface(const IID& wanted, void** object) override { return outer_.QueryInterface(wanted, object); }
    uint32_t AddRef() override { return outer_.AddRef(); }
    uint32_t Release() override { return outer_.Release(); }

private:
    struct Inner final : IUnknown {
        explicit Inner(Analyzer& whole) : analyzer(whole) {}

        HRESULT QueryInterface(const IID& wanted, void** object) override
        {
            // For IUnknown the outer object must get this Inner, its only handle on the part
            // itself. The qualified calls in Inner skip the overrides above, which would lead back
            // to the outer object.
            return wanted == IUnknown::iid ? GiveOut(this, reinterpret_cast<IUnknown**>(object))
                                           : analyzer.Analyzer::QueryInterface(wanted, object);
        }
        uint32_t AddRef() override { return analyzer.Analyzer::AddRef(); }
        uint32_t Release() override { return analyzer.Analyzer::Release(); }

        Analyzer& analyzer;
    };

    // Not counted: the outer object holds the inner one, and a counted reference back would keep
    // both alive for ever.
    IUnknown& outer_;
    Inner inner_{*this};
};

}

HRESULT makeAnalyzer(IUnknown* outer, const IID& wanted, void** object)
{
    *object = nullptr;
    // The outer object needs the inner IUnknown to control the life of its part, so COM allows no
    // other interface at this moment.
    if (outer && wanted != IUnknown::iid)
        return CLASS_E_NOAGGREGATION;
    auto* const aggregated = outer ? new AggregatedAnalyzer(*outer) : nullptr;
    Analyzer* const made = aggregated ? aggregated : new Analyzer;
    // Holds the object during the query. If there is no window or no such interface, letting go of
    // it destroys the object; otherwise the caller's reference remains.
    const ComPtr<IUnknown> own = aggregated ? &aggregated->inner() : made->unknown();
    // A last error of 8 becomes 0x80070008, and even 0 yields a failure code.
    return made->hasWindow() ? own->QueryInterface(wanted, object) : HRESULT(systemFailure | LOWORD(GetLastError()));
}

}

const char* DllGetTypeLibText() { return capture::types; }
