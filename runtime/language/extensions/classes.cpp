// Routines that tell which extensions a book has, and translate between the names and identifiers of their classes.

#include "base/store/sources.h"
#include "base/store/trust.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/file.h"
#include "runtime/language/subject.h"
#include "runtime/machine/extensions.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/classregistry.h"
#include "util/systemfolders.h"

namespace runtime {
namespace {

// Null for a kind without a name.
const char* ExtKindName(SourceKind kind)
{
    constexpr const char* names[] = {"Vellumia",  nullptr,     "VLX",         "VBX",
                                     "ActiveX16", "ActiveX32", "OleServer16", "OleServer32"};
    return size_t(kind) < std::size(names) ? names[size_t(kind)] : nullptr;
}

std::optional<CLSID> clsidOfText(std::string_view text)
{
    GUID id;
    return SUCCEEDED(CLSIDFromString(text, &id)) ? std::optional(std::bit_cast<CLSID>(id)) : std::nullopt;
}

std::string textOfClsid(const CLSID& clsid) { return StringFromCLSID(std::bit_cast<GUID>(clsid)); }

// "" when the book has no such class.
std::string classNameOf(VALUE book, const CLSID& clsid)
{
    const auto name = ask(CdbSendVALUE, storeReference(book), StoreMessage::ClassNameOfClsid, toArg(&clsid), 0);
    return name && *name ? pointerIn<const char>(*name) : "";
}

// A question about an object, to its book.
std::optional<ARG> askBookAbout(VALUE object, StoreMessage question)
{
    if (ObjectArgResolve(object, &object, false) == ResolvedObject::Failed || !Subject(object).isInStore())
        return {};
    const auto book = askReference(CdbBookOfVALUE, storeReference(object));
    return succeeded(book.status()) ? storeSend(**book, question, 0, storeReference(object)) : std::nullopt;
}

bool isExtensionAdded(VALUE book, std::string_view name)
{
    if (name.empty())
        return raiseError(SeverityText, ScriptError::ExtensionFileNameMissing, ""), false;
    if (const auto clsid = clsidOfText(name))
        return !classNameOf(book, *clsid).empty();
    return storeSend(book, StoreMessage::IsClassSourceLinked, CharUpper(name).c_str()).value_or(0);
}

VALUE extensionObjectNames(VALUE book, std::string_view name)
{
    const std::string file(name);
    char found[MAX_PATH + 1];
    if (!FileInWinPath(file.c_str(), nullptr, found) || !bookTrust.mayBeRead(found))
        return raiseError(SeverityText, ScriptError::FileNotFound, file.c_str()), emptyValue;
    const std::string path = found;
    const auto kind = SourceKind(BRIS_DetermineExtensionType(currentViewer().hwndClient, path.c_str()));
    const SourceRecord source = {kind == SourceKind::Any ? SourceKind::Library : kind, SourceNameOfPath(path.c_str()),
                                 path};
    SourceUse use;
    if (!storeSend(book, StoreMessage::GetClassSourceUse, &source, &use) || use.classes.empty())
        return emptyValue;
    std::vector<VALUE> names;
    for (const SourceUse::Class& each : use.classes)
        names.insert(names.begin(), textValue(each.name));
    return listValue(names);
}

VALUE ExtensionListGet(VALUE book) { return valueOr(storeGet(book, Property::ClassSourceFiles, &environment)); }

// How many objects the class has.
uint32_t ExtensionQueryValue(VALUE book, std::string_view nameOrClsid)
{
    const auto clsid = clsidOfText(nameOrClsid);
    const std::string name = clsid ? classNameOf(book, *clsid) : std::string(nameOrClsid);
    // Deleted objects that wait to be brought back would still count.
    storeSend(mainViewer().bookRef, StoreMessage::DiscardUndoLogs);
    const auto count = ask(CdbGetVALUE, storeReference(book), Property::ClassObjectCount, toArg(name.c_str()), 0);
    if (!count)
        raiseError(SeverityNumber, count.status(), name.c_str());
    return count ? uint32_t(*count) : 0;
}

VALUE ExtensionClsidList(VALUE book)
{
    SourceList sources;
    storeSend(book, StoreMessage::ListClassSources, &sources, mainViewer().instance);
    std::string all;
    for (const SourceRecord& source : sources)
        if (!source.clsid.isNull())
            all += (all.empty() ? "" : ",") + textOfClsid(source.clsid);
    return textValue(all);
}

// The question gets the number of the class, and answers "" when it has nothing to say.
VALUE askAboutClass(VALUE book, std::string_view className, auto question)
{
    const std::string name(className);
    const ARG number = name.empty() ? 0 : storeSend(book, StoreMessage::ClassOfName, name.c_str()).value_or(0);
    const std::string answer = number ? question(number) : "";
    if (answer.empty())
        raiseError(SeverityText, ScriptError::NotAnExtensionObject, name.c_str());
    return textValue(answer);
}

VALUE typeFromExtObjectName(VALUE book, std::string_view className)
{
    return askAboutClass(book, className, [&](ARG number) -> std::string {
        const char* const name =
            ExtKindName(SourceKind(storeSend(book, StoreMessage::SourceKindOfClass, number).value_or(-1)));
        return name ? name : "";
    });
}

VALUE clsidFromExtObjectName(VALUE book, std::string_view className)
{
    return askAboutClass(book, className, [&](ARG number) -> std::string {
        char text[MAX_PATH + 1] = "";
        return storeSend(book, StoreMessage::ClsidTextOfClass, number, text).value_or(0) ? text : "";
    });
}

VALUE objectType(VALUE object)
{
    const char* const name = ExtKindName(ExtObjectKind(object));
    return textValue(name ? name : "");
}

VALUE objectClsid(VALUE object)
{
    const auto* const clsid = pointerIn<const CLSID>(askBookAbout(object, StoreMessage::ClsidOfObject).value_or(0));
    if (!clsid)
        return raiseError(SeverityValue, ScriptError::NoClsid, object), emptyValue;
    return textValue(textOfClsid(*clsid));
}

VALUE objectNameFromClsid(std::string_view text, VALUE book)
{
    const auto clsid = clsidOfText(text);
    return textValue(clsid && Subject(book).isBook() ? classNameOf(book, *clsid) : "");
}

}

SourceKind ExtObjectKind(VALUE object)
{
    const auto kind = int32_t(askBookAbout(object, StoreMessage::SourceKindOfObject).value_or(-1));
    return kind > kindWithoutServer ? SourceKind::Any : SourceKind(kind);
}

BUILTIN(IsExtensionAdded, isExtensionAdded)
BUILTIN(ExtensionObjectNames, extensionObjectNames)
BUILTIN(ExtensionListGet, ExtensionListGet)
BUILTIN(ExtensionQueryValue, ExtensionQueryValue)
BUILTIN(ExtensionClsidList, ExtensionClsidList)
BUILTIN(TypeFromExtObjectName, typeFromExtObjectName)
BUILTIN(ClsidFromExtObjectName, clsidFromExtObjectName)
BUILTIN(ObjectType, objectType)
BUILTIN(ObjectClsid, objectClsid)
BUILTIN(ObjectNameFromClsid, objectNameFromClsid)

}
