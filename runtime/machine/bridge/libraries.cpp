// The libraries that scripts have linked, and their functions by the names that scripts gave them.
// Both count their links: what was linked twice stays until it has been unlinked twice.
//
// Nothing that came over the network is loaded.

#include "runtime/machine/bridge.h"

#include "base/model/handlercache.h"
#include "base/value/stack.h"
#include "common/records.h"
#include "pcode/routinecalls.h"
#include "platform/file.h"
#include "platform/letters.h"
#include "runtime/machine/extensions.h"
#include "runtime/machine/inner/linked.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/viewer.h"
#include "util/names.h"
#include "util/plugin.h"
#include "util/systemfolders.h"

#include <algorithm>
#include <unordered_map>

namespace runtime {
namespace {

// A row of the table that the compiler makes of a link statement. Places are counted from the table's start,
// where the number of its rows stands.
struct LinkRow {
    // The top bit of nameAt is this flag and the other 15 are the place: 0x8012 means that the
    // function is found by the name at table + 0x12.
    static constexpr uint16_t byName = 0x8000;

    uint16_t nameAt = 0;  // with byName, else the ordinal counts
    uint16_t scriptNameAt = 0, ordinal = 0, stubAt = 0;
    // Unlike the other places, numberAt counts from the start of the stub. LinkedFunction::make
    // writes the function's number there.
    uint8_t stubLength = 0, numberAt = 0;

    // The order is that of the stored bytes: four numbers of two bytes and two of one make the 10
    // that the assertion below holds fast.
    static constexpr void layout(auto& bytes, auto& r)
    {
        bytes.fields(r.nameAt, r.scriptNameAt, r.ordinal, r.stubAt, r.stubLength, r.numberAt);
    }
};
static_assert(storedSize<LinkRow>() == 10);

// The name stays as the script wrote it, for DLLfunctions to show; the key in the map is its
// folded form.
struct Named {
    std::string name;
    std::shared_ptr<LinkedFunction> function;
    uint32_t links = 0;
};

// The one that was linked last stands first.
std::vector<std::shared_ptr<LinkedLibrary>> libraries;
// By their folded names.
std::unordered_map<std::string, Named> functions;

std::string folded(std::string name)
{
    for (char& c : name)
        c = char(CharacterOf(c).folded);
    return name;
}

// Beside the main viewer's book, or else wherever the system looks.
std::string placeOf(const char* name)
{
    // A module that is loaded already is taken by its name, without a search for files.
    if (GetModuleHandle(name))
        return name;
    const std::string book = bookPathOf(mainViewer().bookRef);
    for (const std::string& file : {std::string(name), ChangeFileExtension(name, ".DLL")})
        if (const std::string path = findLibraryFile(file, book); !path.empty())
            return path;
    return name;
}

std::shared_ptr<LinkedLibrary> findLinked(HMODULE module)
{
    const auto found = std::ranges::find_if(libraries, [&](const auto& library) { return library->module == module; });
    return found == libraries.end() ? nullptr : *found;
}

// Loads nothing to find out.
std::shared_ptr<LinkedLibrary> findLinked(const char* name)
{
    if (!name)
        return nullptr;
    const auto found =
        std::ranges::find_if(libraries, [&](const auto& each) { return lstrcmpi(each->name, name) == 0; });
    // One library may be asked for by another name than it was linked with, so the module decides
    // in the end. If none is loaded the handle is 0, which matches no entry, as load makes none
    // without a module.
    return found != libraries.end() ? *found : findLinked(GetModuleHandle(placeOf(name).c_str()));
}

std::shared_ptr<LinkedLibrary> load(const char* name)
{
    if (!name || std::strstr(name, "://"))
        return nullptr;
    // No file beside a book takes the place of one of the system's libraries.
    const bool mayBeOurs = AsciiLower(name).starts_with("vl") && SplitPath(name).folder.empty();
    // A bare name that begins with "vl", in capitals or not, goes straight to the system's own
    // search. Only if that finds nothing does placeOf look beside the book, as it does at once for
    // all other names.
    HMODULE module = mayBeOurs ? LoadLibrary(name) : 0;
    if (!module)
        module = LoadLibrary(placeOf(name).c_str());
    if (!module)
        return nullptr;
    const auto loaded = std::make_shared<LinkedLibrary>(module);
    // The system gives the same handle for a module that is loaded already. So a library linked
    // again, even by another name, keeps its one entry, its first name and its count.
    if (const auto linked = findLinked(module))
        return linked;
    loaded->name = name;
    libraries.insert(libraries.begin(), loaded);
    return loaded;
}

// The answer is false in each case, so that a caller can raise the error and give up in one
// statement.
bool refuseFunction(ScriptError error, ErrorArgument function, const LinkedLibrary& library)
{
    const VALUE text = CDBformatPLErr(&environment, error, {function, GetModuleFileName(library.module).c_str()});
    raiseError(SeverityValue, ScriptError::AnyText, text);
    return false;
}

// A range that doesn't lie in the address region gives an empty span, not a shortened one.
std::span<const std::byte> bytesAt(Addr32 address, size_t count)
{
    return {static_cast<const std::byte*>(PtrOf(address)), InRegion(address, count) ? count : 0};
}

bool linkFunction(const std::shared_ptr<LinkedLibrary>& library, Addr32 table, const LinkRow& row)
{
    const auto textAt = [&](uint16_t place) { return TextAt(table + place, slotBytes).value_or("").data(); };
    const char* const name = textAt(row.nameAt & uint16_t(~LinkRow::byName));
    const char* const scriptName = textAt(row.scriptNameAt);
    LinkedEntry entry{.stub = bytesAt(table + row.stubAt, row.stubLength), .numberAt = row.numberAt};
    if (row.nameAt & LinkRow::byName) {
        if (!(entry.address = GetProcAddress(library->module, name)))
            return refuseFunction(ScriptError::NoFunctionNamed, name, *library);
    } else if (!(entry.address = GetProcAddress(library->module, row.ordinal))) {
        return refuseFunction(ScriptError::NoFunctionAtOrdinal, row.ordinal, *library);
    }
    // If the module tells no signature, readSignature uses the letters that it has read from the
    // stub.
    entry.signature = GetProcSignature(library->module, entry.address);

    std::shared_ptr<LinkedFunction> function = LinkedFunction::make(library, entry);
    if (!function) {
        raiseError(SeverityText, ScriptError::CannotLinkFunction, scriptName);
        return false;
    }
    Named& named = functions[folded(scriptName)];
    // A new name starts from 0 links and gets 1. A known one gets the new function, even from
    // another library, and keeps its count: after two links, one unlinking leaves it callable. As
    // make has succeeded by now, a failed link leaves the older function in place.
    named = {scriptName, std::move(function), named.links + 1};
    handlerGeneration++;
    return true;
}

void linkLibrary(uint32_t table, const char* name)
{
    const std::shared_ptr<LinkedLibrary> library = load(name);
    if (!library) {
        raiseError(SeverityText, ScriptError::CannotLoadLibrary, name ? name : "");
        return;
    }
    // Counted before the rows are read: if one of them fails, the library stays linked, with the
    // functions of the rows before it.
    library->links++;
    uint16_t count = 0;
    RecordReader{bytesAt(table, sizeof count)}.fields(count);
    // The rows follow the two bytes of their number: 3 rows are 30 bytes from table + 2.
    RecordReader rows{bytesAt(table + sizeof count, count * storedSize<LinkRow>())};
    for (LinkRow row; !rows.in.empty();)
        if (rows.fields(row); !linkFunction(library, table, row))
            return;
}

// Takes the library's functions with it, whatever their own counts. A function that is just being
// called lives on until it returns, for callLinkedFunction holds it, and it holds its library.
void forget(const std::shared_ptr<LinkedLibrary>& library)
{
    std::erase_if(functions, [&](const auto& named) { return named.second.function->library() == library.get(); });
    std::erase(libraries, library);
    // The small numbers that scripts hold for foreign pointers are shared by all libraries, so
    // they can be given out anew only when none is left.
    if (libraries.empty())
        forgetForeignPointers();
    handlerGeneration++;
}

void unlinkLibrary(const char* name)
{
    const std::shared_ptr<LinkedLibrary> library = findLinked(name);
    if (!library)
        setSystemError(CDBformatPLErr(&environment, ScriptError::LibraryNotLoaded, {name ? name : ""}),
                       uint16_t(ScriptError::LibraryNotLoaded));
    else if (--library->links == 0)
        forget(library);
}

// Lowers only the counts of the functions. The library stays linked even without any, until
// unlinkLibrary has brought its own count to 0.
void unlinkFunctions(const char* name, VALUE scriptNames)
{
    const std::shared_ptr<LinkedLibrary> library = findLinked(name);
    if (!library) {
        raiseError(SeverityNumber, ScriptError::LibraryNotLoaded, name ? name : "");
        return;
    }
    ForEachListItem(scriptNames, [&](VALUE item) {
        const std::string scriptName = textOfValue(item);
        const auto named = functions.find(folded(scriptName));
        if (named == functions.end())
            return refuseFunction(ScriptError::NoFunctionNamed, scriptName.c_str(), *library);
        if (--named->second.links == 0)
            functions.erase(named);
        handlerGeneration++;
        return true;
    });
}

// The first text is the first item.
VALUE listOf(const std::vector<std::string>& texts)
{
    const HeapSection section(environment.heap);
    VALUE list;
    if (!VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // What is pushed last becomes the first item, so a, b, c are pushed as c, b, a.
    for (auto each = texts.rbegin(); each != texts.rend(); ++each)
        if (VALUE text; !newString(&environment, &text, *each) || !STACKpushOne(&environment, list, text))
            return emptyValue;
    return list;
}

VALUE linkedFunctions(const char* name)
{
    const std::shared_ptr<LinkedLibrary> library = findLinked(name);
    if (!library)
        return emptyValue;
    std::vector<std::string> names;
    for (const auto& [key, named] : functions)
        if (named.function->library() == library.get())
            names.push_back(named.name);
    // As they come off a table of symbols.
    std::ranges::sort(names, std::greater(),
                      [](const std::string& each) { return std::pair(uint16_t(nameHash(each)), each); });
    return listOf(names);
}

}

BUILTIN(LinkLibrary, linkLibrary)
BUILTIN(LinkLibraryOld, linkLibrary)
BUILTIN(UnlinkLibrary, unlinkLibrary)
BUILTIN(UnlinkFunctions, unlinkFunctions)
BUILTIN(DLLfunctions, linkedFunctions)

Addr32 FindLinkedFunction(const char* name)
{
    // Without linked functions the name needn't even be folded. 0 tells the caller that no
    // function has it.
    const auto named = functions.empty() ? functions.end() : functions.find(folded(name));
    return named == functions.end() ? 0 : named->second.function->stub();
}

VALUE LinkedLibraryNames()
{
    std::vector<std::string> paths;
    for (const auto& library : libraries)
        paths.push_back(GetModuleFileName(library->module));
    // The newest library comes first, as in the vector. With none linked the answer is the empty
    // value, not a list without items.
    return paths.empty() ? emptyValue : listOf(paths);
}

void UnloadScriptDlls()
{
    // Counts don't matter here. The pointer is copied because forget takes a reference and erases
    // that very element from the vector while it still needs it.
    while (!libraries.empty())
        forget(std::shared_ptr(libraries.front()));
}

}
