// Type libraries and their descriptions as objects, and where they are found. A description
// keeps its library alive.

#include "platform/inner/typelibrary.h"

#include "platform/file.h"
#include "platform/inner/module.h"
#include "platform/libraryfile.h"
#include "platform/module.h"
#include "platform/settings.h"

#include <fstream>
#include <sstream>

namespace platform {
namespace {

// Turns the text of a type library into objects that describe its types, and finds that text in a
// module, in a file or through the registry. LoadRegTypeLib leads to LoadTypeLib and that to
// LoadTypeLibFromText, which fills a TypeLibrary's data. A TypeInfo refers into data.types, so
// that vector must not change once one is handed out. Built-in types come first there and are left
// out of the count and of GetTypeInfo's indexes.
class TypeLibrary final : public ComObject<ITypeLib> {
public:
    const TLIBATTR& GetLibAttr() override { return data.attributes; }
    uint32_t GetTypeInfoCount() override { return uint32_t(data.types.size() - data.builtInCount); }
    HRESULT GetTypeInfo(uint32_t index, ITypeInfo** info) override { return describe(data.builtInCount + index, info); }
    HRESULT GetTypeInfoOfGuid(const GUID& id, ITypeInfo** info) override
    {
        // Types without an identifier carry a null one, so a null id would match one of those. Not
        // found gives the place past the last, which describe refuses.
        const auto found = id.isNull() ? data.types.end() : std::ranges::find(data.types, id, &TYPEATTR::guid);
        return describe(size_t(found - data.types.begin()), info);
    }

    HRESULT describe(size_t place, ITypeInfo** info);

    TypeLibraryData data;
};

class TypeInfo final : public ComObject<ITypeInfo> {
public:
    TypeInfo(TypeLibrary* library, const TYPEATTR& type) : library_(library), type_(type) {}

    const TYPEATTR& GetTypeAttr() override { return type_; }

    HRESULT GetIDsOfNames(std::string_view name, DISPID* id) override
    {
        // The first match wins, and variables are searched only when no function matched.
        const auto findIn = [&](const auto& members) {
            for (const auto& member : members)
                if (member.name.size() == name.size() && (member.name == name || AsciiCompare(member.name, name) == 0))
                    return member.memid;
            return DISPID_UNKNOWN;
        };
        *id = findIn(type_.functions);
        if (*id == DISPID_UNKNOWN)
            *id = findIn(type_.variables);
        return *id == DISPID_UNKNOWN ? DISP_E_UNKNOWNNAME : S_OK;
    }

    // The reference is a place in data.types with the built-in types counted, so unlike in
    // GetTypeInfo nothing is added.
    HRESULT GetRefTypeInfo(HREFTYPE type, ITypeInfo** info) override { return library_->describe(type, info); }

    HRESULT GetContainingTypeLib(ITypeLib** library) override
    {
        // Only a library made by CreateDispTypeInfo has no name, since readTypeText refuses a text
        // without one.
        const bool isInOne = !library_->data.attributes.name.empty();
        GiveOut(isInOne ? library_.get() : nullptr, library);
        return isInOne ? S_OK : E_NOINTERFACE;
    }

    HRESULT Invoke(IDispatch* object, DISPID id, uint16_t flags, DISPPARAMS* parameters, VARIANT* result,
                   EXCEPINFO* exception, uint32_t* badArgument) override
    {
        if (!object)
            return E_NOINTERFACE;
        return GuardedCall([&] {
            return object->Invoke(id, IID_NULL, LOCALE_SYSTEM_DEFAULT, flags, parameters, result, exception,
                                  badArgument);
        });
    }

private:
    ComPtr<TypeLibrary> library_;
    const TYPEATTR& type_;
};

HRESULT TypeLibrary::describe(size_t place, ITypeInfo** info)
{
    const bool exists = place < data.types.size();
    GiveOut(exists ? new TypeInfo(this, data.types[place]) : nullptr, info);
    return exists ? S_OK : TYPE_E_ELEMENTNOTFOUND;
}

std::optional<std::string> textOfLibrary(const char* file)
{
    const HMODULE library = LoadLibrary(file);
    if (!library)
        return {};
    const auto entry = reinterpret_cast<const char* (*)()>(GetProcAddress(library, "DllGetTypeLibText"));
    // The text is copied while the module is loaded, since the pointer may lead into its memory
    // and FreeLibrary can unmap it.
    const std::optional<std::string> text = entry ? std::optional<std::string>(entry()) : std::nullopt;
    FreeLibrary(library);
    return text;
}

std::optional<std::string> textOfFile(const char* file)
{
    const std::ifstream in(libraryFile(file));
    return in ? std::optional((std::ostringstream() << in.rdbuf()).str()) : std::nullopt;
}

}

HRESULT LoadTypeLibFromText(std::string_view text, ITypeLib** library)
{
    // When reading fails, the half-filled library goes away with this pointer and the caller gets
    // null.
    const ComPtr<TypeLibrary> made = new TypeLibrary;
    const bool isRead = readTypeText(text, made->data);
    GiveOut(isRead ? made.get() : nullptr, library);
    return isRead ? S_OK : TYPE_E_INVDATAREAD;
}

HRESULT LoadTypeLib(const char* file, ITypeLib** library)
{
    *library = nullptr;
    // There are three answers: true loads the module and asks it, false means there is no text to
    // get, and no answer has the file itself read as text.
    const std::optional<bool> exports = FileExportsFunction(file, "DllGetTypeLibText");
    const auto text = !exports ? textOfFile(file) : *exports ? textOfLibrary(file) : std::nullopt;
    return text ? LoadTypeLibFromText(*text, library) : TYPE_E_CANTLOADLIBRARY;
}

HRESULT LoadRegTypeLib(const GUID& id, uint16_t major, uint16_t minor, ITypeLib** library)
{
    *library = nullptr;
    // Only the exact version is looked up, with no search for a newer one: major 1 and minor 0 end
    // the key in 1.0\File.
    const std::string file =
        RegDefault(Format("HKEY_CLASSES_ROOT\\TypeLib\\%s\\%u.%u\\File", StringFromCLSID(id), major, minor).c_str());
    return file.empty() ? TYPE_E_LIBNOTREGISTERED : LoadTypeLib(file.c_str(), library);
}

HRESULT CreateDispTypeInfo(std::vector<FUNCDESC> functions, ITypeInfo** info)
{
    const ComPtr<TypeLibrary> library = new TypeLibrary;
    // Lands at place 0, as no text is read here and so no built-in types were put before it.
    library->data.types.push_back({.name = "", .functions = std::move(functions)});
    return library->describe(0, info);
}

}
