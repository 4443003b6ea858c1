// Texts that name a book, a layer, an object or a resource:
//
//     Book "C:\a.vlk"             Page 3, Page "front" of Book "...", this background
//     Button id 3 of Page id 2    Viewer "note" of Book "..."       Bitmap "logo" of Book "..."

#include "base/store/inner/references.h"

#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "base/value/heap.h"
#include "base/value/simple.h"
#include "generated/scripterror.h"
#include "platform/text.h"
#include "util/messages.h"
#include "util/names.h"

#include <charconv>
#include <map>
#include <optional>

namespace base {
namespace {

// Reads a text word by word and makes a counted reference, or a resource, from it. Each step takes
// the words it knows from a shared Words and answers with an empty result when they don't fit,
// which stops the later steps; the public calls then set an error and return 0. What follows the
// word for "of" is read as the container, and without it the current book or page serves. The
// limits fit the longest forms: Book "x" has 2 words, Page id 2 of Book "x" has 6, and Button id 3
// of Page id 2 of Book "x" has 10.
constexpr size_t bookWords = 2, layerWords = 6, objectWords = 10;

// A text word by word. What stands in quotes is one, with its quotes.
class Words {
public:
    // One with more than so many has none.
    Words(std::string_view text, size_t most) : text_(text)
    {
        constexpr std::string_view blanks = " \t\r\n";
        for (size_t at = text.find_first_not_of(blanks); at != text.npos; at = text.find_first_not_of(blanks, at)) {
            const bool quoted = text[at] == '"';
            const size_t last = quoted ? text.find('"', at + 1) : text.find_first_of(blanks, at);
            // The closing quote belongs to the word, so Page "a b" gives two words, the second
            // with both quotes. A quote that is not closed runs to the end of the text.
            const size_t end = last == text.npos ? text.size() : last + quoted;
            words_.push_back(text.substr(at, end - at));
            at = end;
        }
        if (words_.size() > most)
            words_.clear();
    }

    bool atEnd() const { return next_ == words_.size(); }
    // Empty at the end.
    std::string_view take() { return atEnd() ? std::string_view() : words_[next_++]; }
    // Moves on only if the next word matches, without regard to case, so a caller can try one word
    // after another.
    bool take(ReferenceWord word)
    {
        const bool isNext = !atEnd() && lstrcmpi(words_[next_], wordOf(word)) == 0;
        next_ += isNext;
        return isNext;
    }
    // The words are views into the text, so the distance between the pointers is the position of
    // the next word. The text must outlive this object.
    std::string_view rest() const { return atEnd() ? "" : text_.substr(size_t(words_[next_].data() - text_.data())); }

private:
    std::string_view text_;
    std::vector<std::string_view> words_;
    size_t next_ = 0;
};

// Which one of its kind.
struct Identity {
    // With an id the name stays empty; without one the name counts, even if it is empty.
    std::optional<uint32_t> id;
    std::string name = {};

    // For a name this points into the string held here, so the key is good only while this
    // Identity lives unchanged.
    ARG key() const { return id ? toArg(*id) : toArg(name.c_str()); }
};

std::optional<uint32_t> idOf(ENVPACKET* packet, std::string_view word)
{
    uint32_t id = 0;
    // Plain digits that fit are done here. The rest goes through the number conversion and is
    // rounded: 2.6 gives 3, while 5000000000 and -3 both give UINT32_MAX.
    const auto [end, problem] = std::from_chars(word.begin(), word.end(), id);
    if (problem == std::errc() && end == word.end())
        return id;
    double number = 0;
    if (word.empty() || !LPSTRtoDOUBLE(packet, &number, std::string(word).c_str(), 0))
        return std::nullopt;
    // What 32 bits don't hold is the id of nothing.
    return number > -1.5 && number + 0.5 < UINT32_MAX ? uint32_t(number + 0.5) : UINT32_MAX;
}

std::optional<Identity> takeIdentity(ENVPACKET* packet, Words& words)
{
    if (words.take(ReferenceWord::Id)) {
        const std::optional<uint32_t> id = idOf(packet, words.take());
        return id ? std::optional(Identity{id}) : std::nullopt;
    }
    std::string_view name = words.take();
    if (name.empty())
        return std::nullopt;
    // A lone opening quote is dropped too: "ab" and "ab without its end both give ab, and a single
    // quote gives an empty name.
    if (name.starts_with('"'))
        name = name.substr(1, name.size() - (name.size() > 1 && name.ends_with('"') ? 2 : 1));
    return Identity{std::nullopt, std::string(name)};
}

// The book without a name, when the client shows one.
Reference untitledBook(CDBID handle)
{
    // The book is preset to noValue, and is used only when the client answered and did not report
    // a failure.
    CurrentBook current{.book = noValue};
    CDBINSTANCE* const instance = findInstance(handle);
    const bool isKnown = instance && InstNotifyClient(instance, Notice::GetCurrentBook, &current) && !current.failed;
    return Reference(isKnown ? CdbRefVALUE(current.book) : noValue);
}

Reference takeBook(ENVPACKET* packet, Words& words, CDBID instance)
{
    const std::string_view quoted = words.take(ReferenceWord::Book) ? words.take() : "";
    // The path must stand in quotes, and the size test keeps a single quote from counting as both.
    if (quoted.size() < 2 || !quoted.starts_with('"') || !quoted.ends_with('"'))
        return {};
    const std::string path(quoted.substr(1, quoted.size() - 2));
    return path.empty() ? untitledBook(instance) : openBook(packet, instance, path.c_str());
}

Reference takeOwningBook(ENVPACKET* packet, Words& words, VALUE defaultBook, CDBID instance)
{
    // The default book gets a count of its own, as the result is released like an opened one.
    if (words.atEnd())
        return Reference(CdbRefVALUE(defaultBook));
    return words.take(ReferenceWord::Of) ? takeBook(packet, words, instance) : Reference();
}

// Counted from 1.
std::optional<int32_t> pageNumberIn(ENVPACKET* packet, const std::string& name)
{
    // The quotes are gone by now, so Page "3" is tried as a number just like Page 3.
    if (name.empty() || !(characterTable[uint8_t(name[0])].flags & CharacterInfo::Decimal))
        return std::nullopt;
    // A name such as 3rd may fail to convert; that is no error here, as the text is then tried as
    // a name.
    const ErrorsOff off;
    const HeapSection section(packet->heap);
    VALUE text;
    CDatum number;
    if (!newString(packet, &text, name) || !VALUEasC(packet, TypeCode::Long, &number, text))
        return std::nullopt;
    return int32_t(number.number);
}

Reference parseLayer(ENVPACKET* packet, std::string_view text, VALUE defaultBook, CDBID instance)
{
    Words words(text, layerWords);
    const bool isCurrent = words.take(ReferenceWord::This);
    const bool isPage = words.take(ReferenceWord::Page);
    if (!isPage && !words.take(ReferenceWord::Background))
        return {};
    // A current layer needs neither a name nor a book.
    if (isCurrent)
        return Reference(CdbRefVALUE(isPage ? packet->currentPage : packet->currentBackground));

    const std::optional<Identity> which = takeIdentity(packet, words);
    const Reference book = which ? takeOwningBook(packet, words, defaultBook, instance) : Reference();
    if (!book)
        return {};
    const ObjectClass layerClass = isPage ? ObjectClass::Page : ObjectClass::Background;
    VALUE layer;
    // Page 3 asks for index 2 first. If there is no such page, the errors stay off and 3 is looked
    // up as a name below. With an id the name is empty, which skips this step.
    if (const std::optional<int32_t> number = isPage ? pageNumberIn(packet, which->name) : std::nullopt) {
        const ErrorsOff namesMayBeNumbers;
        if (CDBValueNewLayerRef(packet, &layer, *book, layerClass, PageBy::Index, ARG{*number} - 1))
            return Reference(layer);
    }
    const PageBy by = isPage ? which->id ? PageBy::Id : PageBy::Name
        : which->id          ? PageBy::BackgroundId
                             : PageBy::BackgroundName;
    // The result is not tested, so the call has to fill in the layer when it fails as well: the
    // callers compare it with noValue.
    CDBValueNewLayerRef(packet, &layer, *book, layerClass, by, which->key());
    return Reference(layer);
}

Reference parseBook(ENVPACKET* packet, std::string_view text)
{
    Words words(text, bookWords);
    return takeBook(packet, words, packet->instance);
}

Reference takeContainer(ENVPACKET* packet, Words& words, bool ofViewer)
{
    // A viewer is looked for in the current book, other objects on the current page.
    if (words.atEnd())
        return Reference(CdbRefVALUE(ofViewer ? packet->currentBook : packet->currentPage));
    if (!words.take(ReferenceWord::Of))
        return {};
    // The rest is split anew, with the word limit of its own form.
    return ofViewer ? parseBook(packet, words.rest())
                    : parseLayer(packet, words.rest(), packet->currentBook, packet->instance);
}

// The reason that a step has given stays.
int refuse(ENVPACKET* packet, ScriptError error, std::string_view text)
{
    if (!packet->severity)
        CDBsetPLErr(packet, SeverityText, error, std::string(text).c_str());
    return 0;
}

}

// Each word is loaded at its first use and kept. The map leaves its strings in place as it grows,
// so a reference handed out earlier stays good.
const std::string& wordOf(ReferenceWord word)
{
    static std::map<ReferenceWord, std::string> loaded;
    std::string& text = loaded[word];
    if (text.empty())
        text = messageText(int(word));
    return text;
}

int CDBValueBookFromString(ENVPACKET* packet, VALUE* out, const char* text)
{
    *out = parseBook(packet, text ? text : "").release();
    return *out != noValue || refuse(packet, ScriptError::NotABook, text ? text : "");
}

int CDBValueLayerFromString(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length)
{
    return CDBValueLayerFromStrBook(packet, out, text, length, packet->currentBook, packet->instance);
}

// The text is taken by its length and needs no terminator.
int CDBValueLayerFromStrBook(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length, VALUE defaultBook,
                             uint16_t instance)
{
    *out = parseLayer(packet, {text, length}, referenceIn(packet, defaultBook), instance).release();
    return *out != noValue || refuse(packet, ScriptError::NotALayer, {text, length});
}

int CDBValueGraphicFromString(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length)
{
    *out = noValue;
    Words words({text, length}, objectWords);
    const std::string className(words.take());
    // Must be known before the container is read: a viewer stands in a book, other objects in a
    // layer.
    const bool isViewer =
        SymLookupNumber(SYM_CLASSES, className.c_str()) == (SYM_FOUND | uint16_t(ObjectClass::Viewer));
    const std::optional<Identity> which = takeIdentity(packet, words);
    const Reference container = which ? takeContainer(packet, words, isViewer) : Reference();
    // The class word is looked up through the container, so this has to wait until the container
    // is known.
    const Result<uint16_t> objectClass =
        container ? ask(CdbLookupClassOfVALUE, *container, className.c_str()) : Status::NotFound;
    if (!objectClass) {
        CDBsetPLErr(packet, SeverityText, ScriptError::NotAGraphic, std::string(text, length).c_str());
        return 0;
    }
    // The key may point into the name held by this identity, which lasts until the call has
    // returned.
    return CDBValueNewGraphicRef(packet, out, *container, ObjectClass(*objectClass),
                                 which->id ? ObjectBy::Id : ObjectBy::Name, which->key());
}

int CDBValueResourceFromString(ENVPACKET* packet, RESREF* out, const char* text, uint16_t length)
{
    Words words({text, length}, layerWords);
    // The answer holds the type in its low word beside the mark for found, so LOWORD takes it out
    // below.
    const uint32_t type = SymLookupNumber(SYM_RESOURCES, std::string(words.take()).c_str());
    const std::optional<Identity> which = type == SYM_MISSING ? std::nullopt : takeIdentity(packet, words);
    const Reference book = which ? takeOwningBook(packet, words, packet->currentBook, packet->instance) : Reference();
    // An unknown type or a missing name also ends here, since without them no book is read.
    if (!book)
        return refuse(packet, ScriptError::NotAResource, {text, length});
    const Result<void> found = ResMgrLookup(bookEntryOf(*book)->number, out, ResourceType(LOWORD(type)),
                                            which->id ? ResourceBy::Id : ResourceBy::Name, which->key());
    if (!found)
        CDBsetPLErr(packet, SeverityNumber, found.status());
    return bool(found);
}

}
