// References in user properties: what is stored, and what scripts read in its place.

#include "base/model/storedreferences.h"

#include "base/model/loaded.h"
#include "base/store/files.h"
#include "base/store/inner/references.h"
#include "base/value/arraylayout.h"
#include "base/value/kinds.h"
#include "common/urls.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "util/names.h"

#include <charconv>
#include <cstring>

namespace base {

// Converts references to objects, pages and books between the text kept in a book's properties and
// the text scripts read. parse and textOf go from text to StoredReference and back, and forItems
// applies a change to one text or to each element of a list. loadReferences uses them to fill in
// paths as seen from bookOfStoredValues; while that pointer is null, values come back as stored.
// bookNameIn and bookPathFrom are the two directions for a book's name, and editReferences lets a
// caller change references inside stored bytes.
const BookEntry* bookOfStoredValues;

namespace {

constexpr std::string_view idWord = " id ", ofWord = " of ", besideHolder = ".\\";

// Takes "field id 12" apart into the word "field" and the number 12. The word may not be empty or
// hold a blank or quote, so the first blank must be the one that begins " id ".
std::optional<StoredReference::Part> parsePart(std::string_view text)
{
    const size_t id = text.find(idWord);
    StoredReference::Part part;
    if (id == text.npos || id == 0 || text.find_first_of(" \"") != id)
        return std::nullopt;
    part.word = text.substr(0, id);
    text.remove_prefix(id + idWord.size());
    // The number has to use up the text: "12x", no digits at all, or a value too large for the
    // field are refused.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), part.id);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(part) : std::nullopt;
}

// None: it is some other text. Blanks behind the last quote tell what is near.
std::optional<StoredReference> parse(std::string_view text)
{
    StoredReference found;
    const std::string start = wordOf(ReferenceWord::Book) + " \"";
    const size_t book = text.find(start), last = text.rfind('"');
    if (book != text.npos) {
        // Near is stored as the count of blanks behind the closing quote, so two blanks give the
        // value 2. When last is before path, the only quote found is the opening one.
        const size_t path = book + start.size(), blanks = text.size() - last - 1;
        if (last < path || blanks > size_t(StoredReference::Near::OtherLayer)
            || text.find_first_not_of(' ', last + 1) != text.npos)
            return std::nullopt;
        found.book = text.substr(path, last - path);
        found.near = StoredReference::Near(blanks);
        text = text.substr(0, book);
        if (text.empty())
            return found;
        if (!text.ends_with(ofWord))
            return std::nullopt;
        text.remove_suffix(ofWord.size());
    }
    if (const size_t of = text.find(ofWord); of != text.npos) {
        if (!(found.object = parsePart(text.substr(0, of))))
            return std::nullopt;
        text.remove_prefix(of + ofWord.size());
    }
    found.owner = parsePart(text);
    // Older books leave out the book of an object, but of nothing else.
    return found.owner && (book != text.npos || found.object) ? std::optional(found) : std::nullopt;
}

// The reverse of parse, with the blanks for Near. It always writes a book, so a text that came
// without one leaves with an empty name, which stands for the holder.
std::string textOf(const StoredReference& reference)
{
    const auto with = [](const std::optional<StoredReference::Part>& part) {
        return part ? part->text() + std::string(ofWord) : "";
    };
    return with(reference.object) + with(reference.owner) + wordOf(ReferenceWord::Book) + " \"" + reference.book + '"'
        + std::string(size_t(reference.near), ' ');
}

// Of a list, each element; a comma between quotes ends none.
std::string forItems(std::string_view text, bool isList, auto change)
{
    std::string changed;
    // Empty text still calls change once, and in a list "a," calls it for "a" and for the empty
    // rest, so no element gets lost.
    for (size_t start = 0;;) {
        size_t end = start;
        for (bool isQuoted = false; end < text.size() && (!isList || isQuoted || text[end] != ','); end++)
            isQuoted ^= text[end] == '"';
        changed += change(text.substr(start, end - start));
        if (end == text.size())
            return changed;
        changed += ',';
        start = end + 1;
    }
}

bool isReferenceKind(uint16_t kind) { return (kind >= KindBook && kind <= KindGraphic) || kind == KindResource; }

// Scripts know a book from a server by its copy, and compare its pages so. Other readers have none.
std::string bookPathForScripts(const BookEntry& holder, const std::string& name)
{
    const std::string path = bookPathFrom(holder, name), copy = copyOfUrl(path);
    return copy.empty() ? path : copy;
}

// As OBJECTname would name it.
std::string forScripts(std::string_view text, bool holderIsCurrent)
{
    auto reference = parse(text);
    if (!reference)
        return std::string(text);
    // Must be read before the next line fills in the path; after that, the holder's own references
    // look like those of any other book.
    const bool isOfHolder = reference->book.empty();
    reference->book = bookPathForScripts(*bookOfStoredValues, reference->book);
    const std::string whole = textOf(*reference);
    const bool isResource =
        reference->owner && SymLookupNumber(SYM_RESOURCES, reference->owner->word.c_str()) != SYM_MISSING;
    return isOfHolder && holderIsCurrent && (reference->object || isResource) ? whole.substr(0, whole.rfind(ofWord))
                                                                              : whole;
}

}

template<bool isList> VALUE loadReferences(ENVPACKET* packet, std::span<const std::byte> body)
{
    const VALUE stored = loadText(packet, body);
    const std::string text(isString(stored) ? textOf(packet, stored) : "");
    const auto has = [&](std::string_view part) { return text.find(part) != text.npos; };
    // A quick test before parsing: an empty book name, the mark of a path beside the holder, or a
    // URL. A value that is no string gives empty text here and is returned as it was loaded.
    if (!bookOfStoredValues || !(has("\"\"") || has(besideHolder) || has("://")))
        return stored;
    const bool holderIsCurrent = bookEntryOf(referenceIn(packet, packet->currentBook)) == bookOfStoredValues;
    const std::string named =
        forItems(text, isList, [&](std::string_view item) { return forScripts(item, holderIsCurrent); });
    VALUE made;
    return newString(packet, &made, named) ? made : noValue;
}
template VALUE loadReferences<false>(ENVPACKET*, std::span<const std::byte>);
template VALUE loadReferences<true>(ENVPACKET*, std::span<const std::byte>);

std::string bookNameIn(const BookEntry& holder, std::string path)
{
    return lstrcmpi(path, holder.path) == 0 ? "" : bookNameAt(holder.path, std::move(path));
}

std::string bookNameAt(const std::string& place, std::string path)
{
    // What was fetched from there goes with the reader.
    if (std::string url = urlOfBookCopy(path); !url.empty())
        return url;
    // With a holder in C:\Books\, C:\Books\Sub\B.tbk becomes C:\Books\.\Sub\B.tbk. That still
    // leads to the same file, and the mark tells bookPathFrom where the part begins that moves
    // with the holder.
    const std::string folder = WithoutFileName(place);
    if (!folder.empty() && lstrcmpi(path.substr(0, folder.size()), folder) == 0)
        path.insert(folder.size(), besideHolder);
    return path;
}

std::string bookPathFrom(const BookEntry& holder, std::string name)
{
    if (name.empty())
        return holder.path;
    // In C:\Books\.\Sub\B.tbk the mark is at 8, so below starts at 8 + 1 + 2 = 11 with Sub\B.tbk.
    // Names without a mark are used as they stand.
    const size_t mark = name.find("\\" + std::string(besideHolder));
    if (mark == name.npos)
        return name;
    const std::string below = name.substr(mark + 1 + besideHolder.size());
    if (!holder.address.empty())
        return urlBeside(withoutLogin(holder.address), below);
    // For a holder now in D:\New\, D:\New\Sub\B.tbk is tried first. If nothing is there, the
    // answer is the old place without its mark, C:\Books\Sub\B.tbk, which is not checked.
    const std::string moved = WithoutFileName(holder.path) + below;
    return GetFileAttributes(moved) == INVALID_FILE_ATTRIBUTES ? name.substr(0, mark + 1) + below : moved;
}

// Splits a page's text from its book, lets change replace the book's name, and joins the two
// again. Without a book, change gets an empty name and may supply one; an empty answer leaves the
// page bare. Without a page the result is empty.
std::string withBookOfPage(std::string_view text, const ChangeName& change)
{
    const std::string start = std::string(ofWord) + wordOf(ReferenceWord::Book) + " \"";
    const size_t of = text.ends_with('"') ? CharLower(text).rfind(CharLower(start)) : text.npos;
    const std::string_view page = text.substr(0, of);
    const std::string book =
        change(of == text.npos ? "" : std::string(text.substr(of + start.size(), text.size() - of - start.size() - 1)));
    return std::string(page) + (page.empty() || book.empty() ? "" : start + book + '"');
}

std::string pageNameIn(const BookEntry& holder, std::string_view text)
{
    return withBookOfPage(text, [&](const std::string& path) { return bookNameIn(holder, path); });
}

std::string pageTextFrom(const BookEntry& holder, std::string_view name, OwnBook own)
{
    return withBookOfPage(name, [&](const std::string& book) {
        if (own == OwnBook::Named)
            return bookPathFrom(holder, book);
        return book.empty() ? "" : bookPathForScripts(holder, book);
    });
}

StoredReference::Part StoredReference::partOf(ObjectClass objectClass, uint32_t id)
{
    return {symbolName(SYM_CLASSES, uint16_t(objectClass)), id};
}

// The bytes are a 16-bit kind, a 16-bit length, the text and a zero. Elements of an array are
// stored values themselves, so the function calls itself for them.
std::vector<std::byte> editReferences(std::span<const std::byte> stored, const EditReference& edit)
{
    std::vector<std::byte> copy(stored.begin(), stored.end());
    constexpr size_t head = 2 * sizeof(uint16_t);
    const uint16_t kind = stored.size() > head ? loadNumber<uint16_t>(stored.data()) : uint16_t{0};
    if (kind == KindArray) {
        const auto editElement = [&](std::span<const std::byte> element) { return editReferences(element, edit); };
        const std::vector<std::byte> body = editArrayElements(stored.subspan(sizeof kind), editElement);
        copy.resize(sizeof kind);
        copy.insert(copy.end(), body.begin(), body.end());
        return copy;
    }
    if (!isReferenceKind(kind) && kind != KindStack)
        return copy;
    const size_t length = std::min<size_t>(loadNumber<uint16_t>(&stored[2]), stored.size() - head);
    const std::string text =
        forItems({reinterpret_cast<const char*>(&stored[head]), length}, kind == KindStack, [&](std::string_view item) {
            auto reference = parse(item);
            if (!reference)
                return std::string(item);
            edit(*reference);
            return textOf(*reference);
        });
    // The length field has 16 bits. A text that outgrows 65535 can't be stored, so the value stays
    // wholly unedited.
    if (text.size() > UINT16_MAX)
        return copy;
    copy.resize(head + text.size() + 1);
    storeNumber<uint16_t>(&copy[2], uint16_t(text.size()));
    std::memcpy(&copy[head], text.c_str(), text.size() + 1);
    return copy;
}

}
