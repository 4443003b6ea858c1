// Objects whose members are called by name or number, the descriptions of their types, and their
// events. Whoever writes such an object reads automationobject.h next.
//
// Names are compared without regard to case. What a description hands out is good while it is counted.
#pragma once

#include "platform/variant.h"

#include <span>
#include <vector>

namespace platform {

using DISPID = int32_t;
constexpr DISPID DISPID_VALUE = 0;  // the default member
constexpr DISPID DISPID_UNKNOWN = -1;
constexpr DISPID DISPID_PROPERTYPUT = -3;  // names the new value of a property

// What a member is, and as bits what a call may mean.
enum INVOKEKIND : uint16_t {
    DISPATCH_METHOD = 1,
    DISPATCH_PROPERTYGET = 2,
    DISPATCH_PROPERTYPUT = 4,
    DISPATCH_PROPERTYPUTREF = 8,
};

constexpr HRESULT DISP_E_MEMBERNOTFOUND = HRESULT(0x80020003);
constexpr HRESULT DISP_E_UNKNOWNNAME = HRESULT(0x80020006);
constexpr HRESULT DISP_E_BADPARAMCOUNT = HRESULT(0x8002000E);
constexpr HRESULT DISP_E_PARAMNOTOPTIONAL = HRESULT(0x8002000F);
constexpr HRESULT DISP_E_NOTACOLLECTION = HRESULT(0x80020011);
constexpr HRESULT TYPE_E_INVDATAREAD = HRESULT(0x80028018);
constexpr HRESULT TYPE_E_LIBNOTREGISTERED = HRESULT(0x8002801D);
constexpr HRESULT TYPE_E_ELEMENTNOTFOUND = HRESULT(0x8002802B);
constexpr HRESULT TYPE_E_CANTLOADLIBRARY = HRESULT(0x80029C4A);
constexpr HRESULT CONNECT_E_NOCONNECTION = HRESULT(0x80040200);
constexpr HRESULT CONNECT_E_CANNOTCONNECT = HRESULT(0x80040202);

// The last argument comes first, and before it those that have names.
struct DISPPARAMS {
    VARIANT* rgvarg = nullptr;
    const DISPID* rgdispidNamedArgs = nullptr;
    uint32_t cArgs = 0, cNamedArgs = 0;
};

// What an object says with DISP_E_EXCEPTION. The texts go with it.
struct EXCEPINFO {
    BSTR bstrSource = nullptr, bstrDescription = nullptr;

    EXCEPINFO() = default;
    ~EXCEPINFO()
    {
        if (bstrSource || bstrDescription) {
            SysFreeString(bstrSource);
            SysFreeString(bstrDescription);
        }
    }
    EXCEPINFO(const EXCEPINFO&) = delete;
    EXCEPINFO& operator=(const EXCEPINFO&) = delete;
};

enum TYPEKIND : uint8_t {
    TKIND_ENUM,
    TKIND_RECORD,
    TKIND_MODULE,
    TKIND_INTERFACE,
    TKIND_DISPATCH,
    TKIND_COCLASS,
    TKIND_ALIAS
};

// Flags of functions and variables, of parameters, and of the interfaces of a class.
constexpr uint16_t MEMBERFLAG_RESTRICTED = 1, MEMBERFLAG_READONLY = 2, MEMBERFLAG_HIDDEN = 0x40,
                   MEMBERFLAG_NONBROWSABLE = 0x400;
constexpr uint16_t PARAMFLAG_FIN = 1, PARAMFLAG_FOUT = 2, PARAMFLAG_FOPT = 0x10;
constexpr uint16_t IMPLTYPEFLAG_FDEFAULT = 1, IMPLTYPEFLAG_FSOURCE = 2;

// Types that every library knows.
constexpr GUID GUID_COLOR = GuidOfText("{66504301-BE0F-101A-8BBB-00AA00300CAB}");
constexpr IID IID_IFontDisp = GuidOfText("{BEF6E003-A874-101A-8BBA-00AA00300CAB}");
constexpr IID IID_IPictureDisp = GuidOfText("{7BF80981-BF32-101A-8BBB-00AA00300CAB}");

using HREFTYPE = uint32_t;

struct TYPEDESC {
    VARTYPE vt = VT_VOID;
    const TYPEDESC* lptdesc = nullptr;  // what a VT_PTR points to
    HREFTYPE hreftype = 0;              // of a VT_USERDEFINED, for GetRefTypeInfo
};

struct PARAMDESC {
    std::string name;
    TYPEDESC type = {};
    uint16_t flags = 0;
};

// The function that puts a property has the new value as its last parameter.
struct FUNCDESC {
    std::string name;
    DISPID memid = DISPID_UNKNOWN;
    INVOKEKIND invkind = DISPATCH_METHOD;
    TYPEDESC result = {};
    std::vector<PARAMDESC> parameters = {};
    uint16_t flags = 0;
    std::string help = {};
};

// A property without functions, or a constant of an enumeration.
struct VARDESC {
    std::string name;
    DISPID memid = DISPID_UNKNOWN;
    TYPEDESC type = {};
    uint16_t flags = 0, parameterFlags = 0;
    int32_t value = 0;
    std::string help = {};
};

struct IMPLTYPE {
    HREFTYPE type = 0;
    uint16_t flags = 0;
};

struct TYPEATTR {
    std::string name;
    GUID guid = {};
    TYPEKIND typekind = TKIND_DISPATCH;
    TYPEDESC tdescAlias = {};
    std::vector<FUNCDESC> functions = {};
    std::vector<VARDESC> variables = {};
    std::vector<IMPLTYPE> interfaces = {};
    std::string help = {};
};

struct TLIBATTR {
    std::string name;
    GUID guid = {};
    uint16_t wMajorVerNum = 0, wMinorVerNum = 0;
    uint32_t lcid = 0;
    std::string help = {};
};

#pragma GCC visibility push(default)

struct ITypeLib;

struct ITypeInfo : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x20401);

    virtual const TYPEATTR& GetTypeAttr() = 0;
    virtual HRESULT GetIDsOfNames(std::string_view name, DISPID* id) = 0;
    virtual HRESULT GetRefTypeInfo(HREFTYPE type, ITypeInfo** info) = 0;
    virtual HRESULT GetContainingTypeLib(ITypeLib** library) = 0;
    // Calls a member that is described here. The last three may be null.
    virtual HRESULT Invoke(IDispatch* object, DISPID id, uint16_t flags, DISPPARAMS* parameters, VARIANT* result,
                           EXCEPINFO* exception, uint32_t* badArgument) = 0;
};

struct ITypeLib : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x20402);

    virtual const TLIBATTR& GetLibAttr() = 0;
    virtual uint32_t GetTypeInfoCount() = 0;
    virtual HRESULT GetTypeInfo(uint32_t index, ITypeInfo** info) = 0;
    virtual HRESULT GetTypeInfoOfGuid(const GUID& id, ITypeInfo** info) = 0;
};

struct IDispatch : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x20400);

    virtual HRESULT GetTypeInfoCount(uint32_t* count) = 0;
    virtual HRESULT GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** info) = 0;
    virtual HRESULT GetIDsOfNames(std::string_view name, uint32_t locale, DISPID* id) = 0;
    // reserved is IID_NULL. The last three may be null; badArgument counts as rgvarg does.
    virtual HRESULT Invoke(DISPID id, const IID& reserved, uint32_t locale, uint16_t flags, DISPPARAMS* parameters,
                           VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument) = 0;
};

struct IProvideClassInfo : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{B196B283-BAB4-101A-B69C-00AA00341D07}");

    virtual HRESULT GetClassInfo(ITypeInfo** info) = 0;
};

// Where those who want the events of one interface enter themselves. Cookies are above 0.
struct IConnectionPoint : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{B196B286-BAB4-101A-B69C-00AA00341D07}");

    virtual HRESULT Advise(IUnknown* sink, uint32_t* cookie) = 0;
    virtual HRESULT Unadvise(uint32_t cookie) = 0;
};

struct IConnectionPointContainer : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = GuidOfText("{B196B284-BAB4-101A-B69C-00AA00341D07}");

    virtual HRESULT FindConnectionPoint(const IID& events, IConnectionPoint** point) = 0;
};

// A type library is a text; components/typetext.cpp describes its form.
HRESULT LoadTypeLibFromText(std::string_view text, ITypeLib** library);
// Of a file with such a text, or of a library that exports `const char* DllGetTypeLibText()`.
HRESULT LoadTypeLib(const char* file, ITypeLib** library);
// The file that the key HKEY_CLASSES_ROOT\TypeLib\{id}\1.0\File names.
HRESULT LoadRegTypeLib(const GUID& id, uint16_t major, uint16_t minor, ITypeLib** library);
// The description of an interface that is in no library.
HRESULT CreateDispTypeInfo(std::vector<FUNCDESC> functions, ITypeInfo** info);

// The argument with that name or position, counted from the first, in the type asked for.
HRESULT DispGetParam(const DISPPARAMS* parameters, uint32_t position, VARTYPE type, VARIANT* result,
                     uint32_t* badArgument);

#pragma GCC visibility pop

}
