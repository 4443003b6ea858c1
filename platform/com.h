// Component objects: counted objects that are reached through interfaces, and made from a class
// that the registry names. Read next: variant.h and dispatch.h for objects that scripts call,
// storage.h for their state, dataobject.h and hosting.h for objects that lie in a document.
//
// Every interface pointer that a function gives out is counted; one that it takes is not.
// An object is written as a ComObject and held by a ComPtr.
#pragma once

#include "platform/types.h"

#include <array>
#include <atomic>
#include <tuple>
#include <utility>

namespace platform {

// Below 0: a failure.
using HRESULT = int32_t;
constexpr bool SUCCEEDED(HRESULT result) { return result >= 0; }
constexpr bool FAILED(HRESULT result) { return result < 0; }

constexpr HRESULT S_OK = 0, S_FALSE = 1;
constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);
constexpr HRESULT E_NOINTERFACE = HRESULT(0x80004002);
constexpr HRESULT E_POINTER = HRESULT(0x80004003);
constexpr HRESULT E_ABORT = HRESULT(0x80004004);
constexpr HRESULT E_FAIL = HRESULT(0x80004005);
constexpr HRESULT E_UNEXPECTED = HRESULT(0x8000FFFF);
constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);
constexpr HRESULT RPC_E_CONNECTION_TERMINATED = HRESULT(0x80010006);
constexpr HRESULT RPC_E_SERVER_DIED = HRESULT(0x80010007);
constexpr HRESULT DISP_E_EXCEPTION = HRESULT(0x80020009);
constexpr HRESULT CLASS_E_NOAGGREGATION = HRESULT(0x80040110);
constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = HRESULT(0x80040111);
constexpr HRESULT REGDB_E_READREGDB = HRESULT(0x80040150);
constexpr HRESULT REGDB_E_CLASSNOTREG = HRESULT(0x80040154);
constexpr HRESULT MK_E_UNAVAILABLE = HRESULT(0x800401E3);
constexpr HRESULT MK_E_INVALIDEXTENSION = HRESULT(0x800401E6);
constexpr HRESULT MK_E_CANTOPENFILE = HRESULT(0x800401EA);
constexpr HRESULT CO_E_CLASSSTRING = HRESULT(0x800401F3);
constexpr HRESULT CO_E_DLLNOTFOUND = HRESULT(0x800401F8);
constexpr HRESULT CO_E_ERRORINDLL = HRESULT(0x800401F9);
constexpr HRESULT CO_E_OBJNOTREG = HRESULT(0x800401FB);

// Names a class, an interface or a type library. It lies in memory as it does in files.
struct GUID {
    uint32_t Data1 = 0;
    uint16_t Data2 = 0, Data3 = 0;
    std::array<uint8_t, 8> Data4 = {};

    constexpr bool isNull() const { return *this == GUID(); }
    friend constexpr bool operator==(const GUID&, const GUID&) = default;
};
static_assert(sizeof(GUID) == 16);
using IID = GUID;
constexpr GUID IID_NULL = {};

// Of "{00020400-0000-0000-C000-000000000046}", which must have that length. What is no digit counts as 0.
constexpr GUID GuidOfText(std::string_view text)
{
    const auto number = [&](size_t at, size_t digits) {
        uint32_t value = 0;
        for (const char c : text.substr(at, digits)) {
            const char lower = char(c | 0x20);
            value = value << 4 | (c >= '0' && c <= '9' ? c - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : 0);
        }
        return value;
    };
    GUID id = {number(1, 8), uint16_t(number(10, 4)), uint16_t(number(15, 4))};
    for (size_t i = 0; i < id.Data4.size(); ++i)
        id.Data4[i] = uint8_t(number(i < 2 ? 20 + 2 * i : 21 + 2 * i, 2));
    return id;
}

constexpr bool IsGuidText(std::string_view text)
{
    return text.size() >= 38 && text[0] == '{' && text[37] == '}' && text[9] == '-' && text[14] == '-'
        && text[19] == '-' && text[24] == '-';
}

// The basic interfaces and classes differ in their first number only.
constexpr GUID StandardGuid(uint32_t number) { return {number, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}}; }

// Where a class may run. Only libraries and classes that this process has registered are built.
constexpr uint32_t CLSCTX_INPROC_SERVER = 1, CLSCTX_INPROC_HANDLER = 2, CLSCTX_LOCAL_SERVER = 4, CLSCTX_ALL = 7;

#pragma GCC visibility push(default)

// Each interface has its identifier as `iid`, and names the one that it extends as `Base`.
struct IUnknown {
    static constexpr IID iid = StandardGuid(0);

    virtual HRESULT QueryInterface(const IID& wanted, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(1);

    virtual HRESULT CreateInstance(IUnknown* outer, const IID& wanted, void** object) = 0;
    virtual HRESULT LockServer(bool lock) = 0;
};

// Counted for each thread: S_OK the first time, then S_FALSE.
HRESULT CoInitialize();
void CoUninitialize();
inline HRESULT OleInitialize() { return CoInitialize(); }
inline void OleUninitialize() { CoUninitialize(); }

// A library of classes exports, and may export DllRegisterServer and DllUnregisterServer:
//     HRESULT DllGetClassObject(const GUID& classId, const IID& wanted, void** factory);
//     HRESULT DllCanUnloadNow();
// The class's key below HKEY_CLASSES_ROOT\CLSID names it under InprocServer32; TreatAs is followed.
HRESULT CoGetClassObject(const GUID& classId, uint32_t context, const IID& wanted, void** factory);
HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, uint32_t context, const IID& wanted, void** object);
// A class of the running program; it comes before those of the registry.
HRESULT CoRegisterClassObject(const GUID& classId, IUnknown* factory, uint32_t* cookie);
HRESULT CoRevokeClassObject(uint32_t cookie);
// Frees the libraries that say they have no objects left.
void CoFreeUnusedLibraries();

// The running object of a class.
HRESULT RegisterActiveObject(IUnknown* object, const GUID& classId, uint32_t* cookie);
HRESULT RevokeActiveObject(uint32_t cookie);

// In braces and capitals.
std::string StringFromCLSID(const GUID& id);
// Of that text, or of a class's name. The identifier is cleared when they fail.
HRESULT CLSIDFromString(std::string_view text, GUID* id);
HRESULT CLSIDFromProgID(std::string_view name, GUID* id);
HRESULT ProgIDFromCLSID(const GUID& id, std::string* name);
// The default value of a key below that of the class ("TypeLib"); "" when there is none.
std::string ClassKeyValue(const GUID& id, std::string_view key);
// Whether there is such a key; for "": whether the class has one of its own.
bool ClassKeyExists(const GUID& id, std::string_view key);
HRESULT CoCreateGuid(GUID* id);
// The class of a file's storage, else that of its ending.
HRESULT GetClassFile(const char* file, GUID* id);

// Every ComObject is known while it lives, by the pointer that it gives for IUnknown.
void NoteLiveObject(const IUnknown* object, bool lives);
bool IsLiveObject(const IUnknown* object);
size_t LiveObjectCount();

#pragma GCC visibility pop

// Holds one count of an object.
template<class T> class ComPtr {
public:
    ComPtr() = default;
    ComPtr(T* object) : object_(object)
    {
        if (object_)
            object_->AddRef();
    }
    ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
    ComPtr(ComPtr&& other) noexcept : object_(other.detach()) {}
    ComPtr& operator=(ComPtr other) noexcept
    {
        std::swap(object_, other.object_);
        return *this;
    }
    ~ComPtr() { reset(); }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }

    void reset()
    {
        if (T* const object = detach())
            object->Release();
    }
    // The count becomes the caller's.
    T* detach() { return std::exchange(object_, nullptr); }
    // For a function that gives out a pointer.
    T** put()
    {
        reset();
        return &object_;
    }
    void** putVoid() { return reinterpret_cast<void**>(put()); }

private:
    T* object_ = nullptr;
};

// Null when there is no object, or it has no such interface.
template<class I> ComPtr<I> QueryAs(IUnknown* object)
{
    ComPtr<I> result;
    if (object && FAILED(object->QueryInterface(I::iid, result.putVoid())))
        result.detach();
    return result;
}

// Counts an object for the caller of a method, and hands it over.
template<class I> HRESULT GiveOut(std::type_identity_t<I>* object, I** out)
{
    if (!out)
        return E_POINTER;
    *out = ComPtr<I>(object).detach();
    return S_OK;
}

// Whether I, or an interface that it extends, has that identifier.
template<class I> constexpr bool HasInterface(const IID& wanted)
{
    if constexpr (requires { typename I::Base; })
        return wanted == I::iid || HasInterface<typename I::Base>(wanted);
    else
        return wanted == I::iid;
}

// An object with these interfaces and those that they extend, which ends with its last count.
// It begins with none: `ComPtr<Thing> thing = new Thing;`.
template<class... Interfaces> class ComObject : public Interfaces... {
public:
    ComObject() { NoteLiveObject(unknown(), true); }
    virtual ~ComObject() { NoteLiveObject(unknown(), false); }
    ComObject(const ComObject&) = delete;
    ComObject& operator=(const ComObject&) = delete;

    IUnknown* unknown() { return static_cast<std::tuple_element_t<0, std::tuple<Interfaces...>>*>(this); }

    HRESULT QueryInterface(const IID& wanted, void** object) override
    {
        if (!object)
            return E_POINTER;
        *object = nullptr;
        if (!((HasInterface<Interfaces>(wanted) && (*object = static_cast<Interfaces*>(this))) || ...))
            return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++count_; }
    uint32_t Release() override
    {
        const uint32_t left = --count_;
        if (left == 0) {
            count_ = 1;  // a destructor may count its object once more
            delete this;
        }
        return left;
    }

private:
    std::atomic<uint32_t> count_ = 0;
};

// The factory of a class whose objects are made by `new T`.
template<class T> class ClassFactory : public ComObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown* outer, const IID& wanted, void** object) override
    {
        return outer ? CLASS_E_NOAGGREGATION : ComPtr<T>(new T)->QueryInterface(wanted, object);
    }
    HRESULT LockServer(bool) override { return S_OK; }
};

// A call into an object that somebody else has written: what it throws ends here.
template<class Call> HRESULT GuardedCall(Call&& call, HRESULT whenThrown = DISP_E_EXCEPTION)
{
    try {
        return call();
    } catch (...) {
        return whenThrown;
    }
}

}
