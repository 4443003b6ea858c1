// The class of tests/plugins/counter/, registered, with a store and a host.
#pragma once

#include "activex/hosting.h"
#include "platform/dispatch.h"
#include "tests/base/book.h"
#include "tests/plugins/counter/counter.h"
#include "util/classregistry.h"

// Fails the test when an object is left over.
class CounterClass {
public:
    explicit CounterClass(int hostChoice = 0)
    {
        int found = 0;
        REQUIRE(BRIS_DllRegisterServer("COUNTER.DLL", &found) == S_OK);
        REQUIRE(SUCCEEDED(OCXOleInitialize(hostChoice)));
    }
    ~CounterClass()
    {
        OCXOleUninitialize();
        CHECK(LiveObjectCount() == objectsBefore_);
    }

    static ComPtr<IDispatch> make()
    {
        ComPtr<IDispatch> counter;
        REQUIRE(CoCreateInstance(counterClass, nullptr, CLSCTX_ALL, IDispatch::iid, counter.putVoid()) == S_OK);
        return counter;
    }

private:
    TestStore store_;
    size_t objectsBefore_ = LiveObjectCount();
};
