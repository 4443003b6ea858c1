// The control "MimrecAnalyzer.Analyzer". It turns the capture of a program's session (its windows state by
// state, and the input between them) into an analysis, from which an authoring tool builds pages. A mapping
// file says which windows become which objects. All three are XML; inner/analysis.h is the way in.
//
// The work is done on a thread of its own. Events come on the control's thread while that takes messages.
#pragma once

#include "common/types.h"
#include "platform/dispatch.h"

constexpr GUID analyzerClass = GuidOfText("{920E32D1-7F09-4D58-9AD0-BEBB1E1798CE}");
constexpr IID analyzerEvents = GuidOfText("{AE623503-E7FB-4C84-814E-DF9D6B048187}");

enum class AnalyzerEvent : DISPID {
    Progress = 1,  // never raised
    Step,          // a text
    ErrorNotify,   // a text
    Start,
    End,           // once after each Start, whichever way it has gone
    MoveProgress,  // per cent
    CurrentObject  // the class of a window
};

#pragma GCC visibility push(default)

// Failures are told by ErrorNotify.
struct IAnalyzer : IDispatch {
    using Base = IDispatch;
    static constexpr IID iid = GuidOfText("{3133AE12-516E-457C-B2E7-D6733CFFB022}");

    virtual HRESULT get_MapFile(BSTR* path) = 0;
    virtual HRESULT put_MapFile(BSTR path) = 0;
    virtual HRESULT get_InputFile(BSTR* path) = 0;
    virtual HRESULT put_InputFile(BSTR path) = 0;
    virtual HRESULT get_OutputFile(BSTR* path) = 0;
    virtual HRESULT put_OutputFile(BSTR path) = 0;
    // The analysis keeps the paths as they are now.
    virtual HRESULT Start() = 0;
    // Doesn't wait. The next analysis may be started at once, and begins when this one has ended.
    virtual HRESULT Abort() = 0;
    virtual HRESULT get_BlackBoxFile(BSTR* path) = 0;
    virtual HRESULT put_BlackBoxFile(BSTR path) = 0;
    // S_FALSE: the capture can't be loaded.
    virtual HRESULT get_SimulationStepCount(int16_t* count) = 0;
    virtual HRESULT Pause() = 0;
    virtual HRESULT Resume() = 0;
};

HRESULT DllCanUnloadNow();
HRESULT DllGetClassObject(const GUID& classId, const IID& wanted, void** factory);
const char* DllGetTypeLibText();
HRESULT DllRegisterServer();
HRESULT DllUnregisterServer();

#pragma GCC visibility pop
