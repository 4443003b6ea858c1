// The texts that name books, layers, objects and resources. What has been deleted still has
// one, by its ids: error messages quote it.

#include "base/store/inner/references.h"

#include "base/model/loaded.h"
#include "base/model/storedreferences.h"
#include "base/store/classfacts.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "generated/scripterror.h"
#include "pcode/property.h"
#include "platform/text.h"
#include "util/names.h"

namespace base {
namespace {

// Builds texts such as Button id 3 of Page id 2 from references and resources. OBJECTname and
// LAYERnameID both end in describe, which picks a builder by the kind of the value, adds the book
// where it is needed and makes a string value of the result. The builders put a class word first,
// then the quoted name or else the id, and pass the same form flags on to the layer or book they
// add. While bookOfStoredValues is set, book paths go through bookNameIn, and layers, objects and
// resources name their book whatever the form says.
constexpr size_t longestName = 260;

std::string quoted(std::string_view text) { return Format(" \"%s\"", text); }

// The status can be ignored: CdbQueryVALUE writes the ids before the steps that can fail, so a
// deleted object still gets its id here.
ObjectFacts factsOf(VALUE reference)
{
    STATUS ignored;
    ObjectFacts facts;
    CdbQueryVALUE(&ignored, reference, &facts);
    return facts;
}

// An empty answer stands for names not asked for, a failed read and an object without a name
// alike; the callers then write the id.
std::string nameOf(VALUE reference, uint16_t form)
{
    char name[longestName + 1] = "";
    return form & NameWithNames && getProperty(0, reference, Property::Name, name, sizeof name) ? name : "";
}

// "" for the one that the text is stored in.
std::string bookText(VALUE anyOfBook, uint16_t form)
{
    // Starts at 0 because the query below may be skipped; a query that fails turns the text into
    // Book "".
    STATUS status = 0;
    char path[bookPathSize] = "";
    const bool isHolder = bookOfStoredValues && bookEntryOf(anyOfBook) == bookOfStoredValues;
    if (!isHolder && !(form & nameWithoutPath))
        CdbQueryFilePath(&status, anyOfBook, path);
    const std::string name = bookOfStoredValues ? bookNameIn(*bookOfStoredValues, path) : path;
    return wordOf(ReferenceWord::Book) + quoted(status ? "" : name);
}

std::string layerText(VALUE layer, uint16_t form)
{
    const ObjectClass layerClass = classOfReference(layer);
    const std::string word = symbolName(SYM_CLASSES, uint16_t(layerClass));
    if (const std::string name = nameOf(layer, form); !name.empty())
        return word + quoted(name);
    // The index counts from 0 and the text from 1, so index 2 gives Page 3. Without a known index
    // the id is written.
    if (layerClass == ObjectClass::Page && form & NameWithNames && form & NameWithPageNumber)
        if (const Result<ARG> index = sendMessage(0, layer, StoreMessage::PageNumber); index && *index != unknownIndex)
            return word + Format(" %u", uint32_t(*index + 1));
    return word + Format(" id %u", factsOf(layer).layerId);
}

std::string classWordOf(VALUE object)
{
    if (const Result<const char*> name = ask(CdbGetClassNameVALUE, object); name && *name)
        return *name;
    // Record hotwords go by the word for plain hotwords.
    const ObjectClass objectClass = classOfReference(object);
    return symbolName(SYM_CLASSES,
                      uint16_t(objectClass == ObjectClass::RecordHotword ? ObjectClass::Hotword : objectClass));
}

std::string objectText(VALUE object, uint16_t form)
{
    const std::string name = nameOf(object, form);
    std::string text = classWordOf(object) + (name.empty() ? Format(" id %u", factsOf(object).objectId) : quoted(name));
    // A viewer belongs to a book and has no layer to add.
    if (form & NameWithLayer && classOfReference(object) != ObjectClass::Viewer)
        if (const Result<Reference> layer = askReference(CdbLayerOfVALUE, object); layer && *layer)
            text += " of " + layerText(**layer, form);
    return text;
}

std::string resourceText(const RESREF& resource, uint16_t form)
{
    char name[longestName + 1] = "";
    const bool hasName = form & NameWithNames
        && ask(ResMgrGetName, name, uint32_t{sizeof name}, resource.type, resource.id, resource.book) && *name;
    return symbolName(SYM_RESOURCES, uint16_t(resource.type))
        + (hasName ? quoted(name) : Format(" id %u", resource.id));
}

// The book is left out when it is the reader's.
int describe(ENVPACKET* packet, VALUE* out, VALUE value, uint16_t form, VALUE readersBook)
{
    *out = noValue;
    VALUE inBook = referenceIn(packet, value);
    bool namesBook = form & NameWithBook || bookOfStoredValues;
    std::string text;
    switch (kindOf(inBook)) {
    case KindCdbBook:
        return newString(packet, out, bookText(inBook, form));
    case KindCdbLayer:
        text = layerText(inBook, form);
        // A layer given by id alone names its book even when that is the reader's.
        namesBook = namesBook || !(form & NameWithNames);
        break;
    case KindCdbGraphic:
        text = objectText(inBook, form);
        namesBook = namesBook || classOfReference(inBook) == ObjectClass::Viewer;
        break;
    case KindResource: {
        const RESREF resource = resourceIn(packet, value);
        text = resourceText(resource, form);
        // From here on the book of the resource is compared and named, not the value itself.
        inBook = bookOfResource(resource);
        break;
    }
    default:
        CDBsetPLErr(packet, SeverityNumber, ScriptError::BadObjectReference);
        return 0;
    }
    if (namesBook || !CdbSameVALUEP(inBook, referenceIn(packet, readersBook), Same::Book))
        text += " of " + bookText(inBook, form);
    return newString(packet, out, text);
}

}

std::string symbolName(int table, uint16_t number)
{
    char name[longestName + 1];
    return CdbLookupName(table, number, name, sizeof name) ? name : "";
}

int CDBValueBookToString(ENVPACKET* packet, VALUE* out, VALUE book) { return OBJECTname(packet, out, book, NameByIds); }

int CDBValueLayerToString(ENVPACKET* packet, VALUE* out, VALUE layer)
{
    return OBJECTname(packet, out, layer, NameWithBook);
}

int CDBValueGraphicToString(ENVPACKET* packet, VALUE* out, VALUE object)
{
    return OBJECTname(packet, out, object, NameWithLayer);
}

int OBJECTname(ENVPACKET* packet, VALUE* out, VALUE object, uint16_t form)
{
    return describe(packet, out, object, form, packet->currentBook);
}

// A layer without a name is written by its id, and the book is added when the layer lies outside
// the one passed in.
int LAYERnameID(ENVPACKET* packet, VALUE* out, VALUE layer, VALUE book)
{
    return describe(packet, out, layer, NameWithNames, book);
}

}
