// capture.xml has three states with one of everything; analysis.xml is what map.xml makes of them.

#include "tests/capture/analyzing.h"

#include "platform/file.h"
#include "platform/inner/path.h"
#include "platform/module.h"
#include "tests/ole/reader.h"
#include "util/config.h"

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>
#include <thread>

namespace {

std::string contentsOf(const fs::path& file)
{
    std::ifstream in(file);
    return {std::istreambuf_iterator<char>(in), {}};
}

// With one text in place of another, wherever that stands.
std::string sample(const char* name, std::string_view from = "", std::string_view to = "")
{
    std::string text = contentsOf(fs::path(TEST_FOLDER) / name);
    for (size_t at = 0; !from.empty() && (at = text.find(from, at)) != text.npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

struct Analysis : AnalyzerClient {
    Analysis()
    {
        REQUIRE(control);
        fs::current_path(getenv("VELLUMIA_HOME"));
        SetCurrentDirectory(DrivePath(fs::current_path().native()));
        for (const char* const name : {"capture.xml", "map.xml"})
            std::ofstream(name) << sample(name);
        std::ofstream("a&b.bmp");
        std::ofstream("boxes.txt") << "\r\nListed\r\n";
        set("InputFile", "capture.xml");
        set("MapFile", "map.xml");
        set("BlackBoxFile", "boxes.txt");
        set("OutputFile", "out.xml");
        onEvent = [this](AnalyzerEvent event, const std::string& text) {
            trail += event == AnalyzerEvent::Start ? "(" : event == AnalyzerEvent::End ? ")" : text + ";";
            if (text == pauseAt && !text.empty())
                pauseAt = "", call("Pause"), PostMessage(0, WM_USER, 0, 0);
        };
    }

    static bool isWhole() { return contentsOf("out.xml") == sample("analysis.xml", "\n", "\r\n"); }

    std::string trail, pauseAt;
};

const std::string allEvents = "(Analyzing baseline data;Frame;MsoCommandBar;Edit;Mini;Button;33;"
                              "Analyzing step:1;ComboBoxEx32;Analyzing items;Analyzing items;66;Listed;"
                              "Analyzing step:2;ToolbarWindow32;ThunderRT6ListBox;100;)";

}

TEST_CASE_FIXTURE(Analysis, "a capture becomes its analysis, with events in order")
{
    CHECK(call("SimulationStepCount") == 3);
    call("Pause");
    call("Start");
    waitForEnd();
    CHECK(trail == allEvents);
    CHECK(isWhole());
}

TEST_CASE_FIXTURE(Analysis, "without their file the black boxes are those of the settings")
{
    STATUS status = 0;
    InitConfig(&status, 0, GetCurrentDirectory().c_str(), 0, nullptr, nullptr);
    WriteVlkIniProfileString("Simulation Capture", "BlackBoxClasses", "Other,Listed");
    set("BlackBoxFile", "");
    call("Start");
    waitForEnd();
    CHECK(isWhole());
    ShutdownConfig();
}

TEST_CASE_FIXTURE(Analysis, "a script runs a capture through the analyzer, and hears of it")
{
    fs::remove("out.xml");
    const Reader reader("a.vlk");
    REQUIRE(reader.run(
        "script of this page = "
        + driving::literalOf({"to handle extMoveProgress done; put done & \" \" after trail of this book; end",
                              "to handle extErrorNotify what; put what after trail of this book; end",
                              "to handle extEnd; put \"end\" after trail of this book; end"})));
    REQUIRE(reader.run(
        R"(system a; a = createAutoObject("MimrecAnalyzer.Analyzer", this page); extMapFile of a = "map.xml";)"
        R"(extInputFile of a = "capture.xml"; extBlackBoxFile of a = "boxes.txt";)"
        R"(extOutputFile of a = "out.xml"; get extStart() of a)"));
    CHECK(comesTrue([&] { return reader.value("trail of this book").ends_with("end"); }));
    CHECK(reader.value("trail of this book") == "33 66 100 end");
    CHECK(isWhole());
    CHECK(std::system("xmllint --noout out.xml") == 0);

    // It ends in the middle of the next one.
    reader.run("system a; get extStart() of a; get extPause() of a; send exit");
    CHECK(reader.exitCode() == 0);
}

TEST_CASE_FIXTURE(Analysis, "an analysis pauses, and one that follows an abort is whole")
{
    pauseAt = "Mini";
    call("Start");
    waitForEnd();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    MSG message;
    PeekMessage(&message, 0, 0, 0, PM_NOREMOVE);
    const std::string begun = allEvents.substr(0, allEvents.find("Button"));
    CHECK(trail == begun);
    SUBCASE("resumed")
    {
        call("Resume");
        waitForEnd();
        CHECK(trail == allEvents);
    }
    SUBCASE("aborted")
    {
        for (const char* const member : {"Start", "Abort", "Start"})
            call(member);
        waitForEnd();
        waitForEnd();
        CHECK(trail == begun + "Analysis in progress. Stop current analysis to start anew.;)" + allEvents);
    }
    CHECK(isWhole());
}

TEST_CASE_FIXTURE(Analysis, "a control that goes during an event takes its worker along")
{
    onEvent = [&](AnalyzerEvent, const std::string&) { control.reset(), PostMessage(0, WM_USER, 0, 0); };
    call("Start");
    waitForEnd();
    const auto canUnload =
        reinterpret_cast<HRESULT (*)()>(GetProcAddress(GetModuleHandle("MIMRECANALYZER"), "DllCanUnloadNow"));
    while (canUnload() != S_OK)
        std::this_thread::yield();
}

TEST_CASE_FIXTURE(Analysis, "a stranger's message with a number of the worker's does no harm")
{
    const HWND window = FindWindow(nullptr, "MimrecAnalysisCtrl");
    REQUIRE(window);
    for (const uint32_t message : {WM_USER + 103, WM_USER + 105, WM_USER + 107})
        SendMessage(window, message, 0, 8);
    CHECK(trail == ";;;");
}

TEST_CASE("what can't be analysed is told, once")
{
    const std::string badStates = "Error in intializing step information.", badMap = "Error loading XML file";
    const struct {
        const char *file, *from, *to;
        std::string error;
    } cases[] = {
        {"map.xml", "</Mapping>", "", badMap},
        {"map.xml", "<Mapping>", "<!DOCTYPE Mapping [<!ENTITY e SYSTEM 'boxes.txt'>]><Mapping>&e;", badMap},
        {"map.xml", "<VLKIgnore/>", "", badMap},
        {"map.xml", ">201<", ">none<", badMap},
        {"map.xml", ">0x0800<", ">0xO800<", badMap},
        {"map.xml", "Mapping>", "Other>", badMap},
        {"map.xml", ">combo<", "><", "Could not find Mapping object for ComboBox:"},
        {"map.xml", ">TRUE<", ">tRUE<", "Error: Could not find Mapping object for Edit:second"},
        {"capture.xml", "</MimRec>", "", badStates},
        {"capture.xml", "<ID>2</ID><Image>", "<ID>4</ID><Image>", badStates},
        {"capture.xml", "<ID>2</ID><Image>", "<ID>-1</ID><Image>", badStates},
        {"capture.xml", "<ID>3</ID><Image>", "<Image>", badStates},
        {"capture.xml", "<ID>3</ID><Image>", "<ID>three</ID><Image>", badStates},
        {"capture.xml", "<hWnd>3</hWnd>", "", badStates},
        {"capture.xml", "a&amp;b", "aЖb", "Error: Cannot find bitmap file Q:\\gone\\a?b.bmp"},
        {"capture.xml", "Image>", "Other>", badStates},
        {"capture.xml", "GetStateEvent>", "Other>", "Could not find any steps in the capture data"},
        {"capture.xml", "a&amp;b", "c", "Error: Cannot find bitmap file Q:\\gone\\c.bmp"},
        {"capture.xml", "RECT>", "Other>",
         "Error: The recorded simulation does not contain any objectsthat can be rendered"},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        Analysis analysis;
        std::ofstream(c.file) << sample(c.file, c.from, c.to);
        analysis.call("Start");
        analysis.waitForEnd();
        CHECK(analysis.trail == "(" + c.error + ";)");
    }
}

TEST_CASE_FIXTURE(Analysis, "a capture isn't replaced by its own analysis")
{
    set("OutputFile", ".\\Capture.xml");
    call("Start");
    waitForEnd();
    CHECK(trail == "(Error: Unable to write analysis file .\\Capture.xml;)");
    CHECK(contentsOf("capture.xml") == sample("capture.xml"));
}

TEST_CASE_FIXTURE(Analysis, "paths that lead nowhere are told")
{
    set("OutputFile", "none\\out.xml");
    call("Start");
    waitForEnd();
    for (const char* const property : {"OutputFile", "MapFile", "InputFile"}) {
        set(property, "");
        call("Start");
    }
    call("SimulationStepCount");
    CHECK(trail
          == "(Error: Unable to write analysis file none\\out.xml;)Analysis stopped. Output filename required;"
             "Analysis stopped. Unable to access map.xml;Analysis stopped. Unable to access file having capture data;"
             "Error: get_SimulationStepCount call failed.Failure to load capture file;");
}

TEST_CASE("as a part of another object the analyzer lets that one answer and count, and describes itself")
{
    struct Outer : ComObject<IUnknown> {
        HRESULT QueryInterface(const IID& wanted, void** object) override
        {
            return wanted == IUnknown::iid ? ComObject::QueryInterface(wanted, object)
                                           : inner->QueryInterface(wanted, object);
        }
        ComPtr<IUnknown> inner;
    };
    const size_t before = LiveObjectCount();
    ComPtr<Outer> outer = new Outer;
    const auto make = [&](const IID& wanted) {
        return CoCreateInstance(analyzerClass, outer.get(), CLSCTX_ALL, wanted, outer->inner.putVoid());
    };
    CHECK(make(IDispatch::iid) == CLASS_E_NOAGGREGATION);
    REQUIRE(make(IUnknown::iid) == S_OK);
    auto analyzer = QueryAs<IAnalyzer>(outer.get());
    CHECK(QueryAs<IUnknown>(analyzer.get()).get() == outer.get());
    outer.reset();
    ComPtr<ITypeInfo> type;
    analyzer->GetTypeInfo(0, 0, type.put());
    CHECK(type->GetTypeAttr().help + "/" + type->GetTypeAttr().functions[7].help == "IAnalyzer Interface/method Abort");
    type.reset();
    analyzer.reset();
    CHECK(LiveObjectCount() == before);
}

TEST_CASE_FIXTURE(Analysis, "the library takes its class out of the registry, and enters it again")
{
    const auto call = [](const char* name) {
        return reinterpret_cast<HRESULT (*)()>(GetProcAddress(GetModuleHandle("MIMRECANALYZER"), name))();
    };
    CHECK(call("DllUnregisterServer") == S_OK);
    CHECK(!ClassKeyExists(analyzerClass, ""));
    CHECK(!AnalyzerClient().control);
    CHECK(call("DllRegisterServer") == S_OK);
    CHECK(ClassKeyValue(analyzerClass, "MiscStatus\\1") == "131473");
    CHECK(AnalyzerClient().control);
}
