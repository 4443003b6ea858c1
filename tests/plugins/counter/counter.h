// An automation object for tests: the class "Test.Counter". counter.cpp begins with its members.
#pragma once

#include "platform/com.h"

constexpr platform::GUID counterClass = platform::GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0001}");

#pragma GCC visibility push(default)

platform::HRESULT DllRegisterServer();
platform::HRESULT DllGetClassObject(const platform::GUID& classId, const platform::IID& wanted, void** factory);
platform::HRESULT DllCanUnloadNow();
const char* DllGetTypeLibText();

#pragma GCC visibility pop
