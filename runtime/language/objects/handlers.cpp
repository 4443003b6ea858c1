// Single handlers of an object's own script or of a shared script: listing them, reading one, replacing one.
//
// A script is changed only as a whole, so one that would not compile afterwards stays as it was.

#include "base/model/scripthandlers.h"

#include "base/display/resourcerequests.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/wordlist.h"
#include "runtime/language/subject.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/objects.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"
#include "util/names.h"

namespace runtime {
namespace {

using After = WordList::After;

// One kind of handler as scripts write it. readKind matches the word, readKindMask gathers the
// bits, and ListHandlersByCategory pairs category and prefix for the listing.
struct HandlerKindRow {
    const char* word;
    MessageCategory category;
    bool mayFollowTo;
    RuntimeText prefix;  // of its names in a list

    // Handle has a separate bit for the mask; the other categories serve as their own bits.
    uint16_t bit() const { return category == MessageHandle ? HandlerSelection::handleBit : uint16_t{category}; }
};
constexpr HandlerKindRow kinds[] = {
    {"handle", MessageHandle, true, RuntimeText::ToHandle},
    {"get", MessageGet, true, RuntimeText::ToGet},
    {"set", MessageSet, true, RuntimeText::ToSet},
    {"notifybefore", MessageNotifyBefore, false, RuntimeText::NotifyBefore},
    {"notifyafter", MessageNotifyAfter, false, RuntimeText::NotifyAfter},
};

struct HandlerName {
    MessageCategory category;
    std::string name;
};

// Each of these three answers nothing with a script error.

std::optional<HandlerKindRow> readKind(WordList& words)
{
    // The "to" is optional and is skipped when another word follows it directly. So "to get" and
    // "get" are the same, while "to notifybefore" matches no row and is refused.
    std::string word = words.next();
    const bool followsTo = lstrcmpi(word, "to") == 0 && words.after() == After::Word;
    if (followsTo)
        word = words.next();
    for (const HandlerKindRow& kind : kinds)
        if (lstrcmpi(word, kind.word) == 0 && (kind.mayFollowTo || !followsTo))
            return kind;
    return words.refuse();
}

// Takes the reader by value, so the caller's position stays put. "get, set" gives the bits of
// both; "get set" is refused for lack of a comma.
std::optional<uint16_t> readKindMask(WordList words)
{
    // Used when no kind is named. A new row in kinds needs its bit here too, or an empty list of
    // kinds would miss it.
    constexpr uint16_t everyKind = 0x800F;
    uint16_t mask = 0;
    for (bool more = !words.atEnd(); more; more = words.after() == After::Comma) {
        const auto kind = readKind(words);
        if (!kind || words.after() == After::Word)
            return words.refuse();
        mask |= kind->bit();
    }
    return mask ? mask : everyKind;
}

std::optional<HandlerName> readHandlerName(WordList& words)
{
    const auto kind = readKind(words);
    // "handle buttonClick;x" gives buttonClick. With neither mark found both searches answer npos,
    // and substr keeps the whole word.
    const std::string word = kind && words.after() == After::Word ? words.next() : "";
    // The next statement or a comment may follow without a blank.
    const std::string name = word.substr(0, std::min(word.find(';'), word.find("--")));
    if (name.empty())
        return words.refuse();
    return HandlerName{kind->category, name};
}

std::optional<ARG> askSharedScript(const Subject& script, ScriptQuestion question, Argument first, Argument second = {})
{
    RESMSG request = requestAbout(resourceOfValue(&environment, script.given), ResourceRequest::AskScript,
                                  toArg(question), first.word, second.word);
    request.id++;  // this request takes the stored id
    const Result<ARG> answer = sendRequest(request);
    // NoHandler is tested apart from failure: a request that nobody took counts as no answer,
    // whatever value came with it.
    return answer.status() == Status::NoHandler || !succeeded(answer.status()) ? std::nullopt : std::optional(*answer);
}

VALUE ListHandlersByCategory(const Subject& owner, uint16_t mask)
{
    // The prefixes point into these strings, so texts must outlive the call that uses the
    // selection.
    std::array<std::string, std::size(kinds)> texts;
    std::array<HandlerSelection::Prefix, std::size(kinds)> prefixes;
    for (size_t n = 0; n < std::size(kinds); n++) {
        texts[n] = runtimeText(kinds[n].prefix);
        prefixes[n] = {kinds[n].category, texts[n].c_str()};
    }
    const HandlerSelection selection{mask, prefixes};
    return valueOr(owner.isResource() ? askSharedScript(owner, ScriptQuestion::HandlerNames, &selection,
                                                        static_cast<ENVPACKET*>(&environment))
                                      : owner.get(Property::HandlerNames, &environment, &selection));
}

// The packet tells where its text lies. The handlers of an object's shared script are not its own.
std::optional<MSGPACKET> findHandler(const Subject& owner, const HandlerName& handler)
{
    // The packet keeps a pointer to the handler's name, so it must not outlive the HandlerName it
    // was made from.
    MSGPACKET packet;
    packet.name = handler.name.c_str();
    packet.category = handler.category;
    packet.nameHash = uint16_t(CompilerHashName(packet.name, packet.category));
    packet.searchFrom = packet.target = owner.reference;
    const bool found = owner.isResource() ? askSharedScript(owner, ScriptQuestion::Handler, &packet).value_or(0) != 0
                                          : MsgLookupHandler(packet) && packet.handlerKind != HandlerInSharedScript;
    return found ? std::optional(packet) : std::nullopt;
}

// "" with a script error when it has been removed, or a password guards it.
std::string scriptTextOf(const Subject& owner)
{
    VALUE text = emptyValue;
    if (owner.isResource())
        text = resourceScriptText(owner.given);
    else
        GetObjectScriptText(&text, owner.reference);
    return environment.severity ? "" : std::string(textOf(&environment, text));
}

VALUE textOfHandler(std::string_view script, const MSGPACKET& found)
{
    // substr throws when it starts beyond the end, hence the limit; a length beyond the end is
    // merely cut. With the "" of a failed read, any offset gives an empty text.
    return textValue(script.substr(std::min<size_t>(found.sourceOffset, script.size()), found.sourceLength));
}

VALUE GetHandlerTextByName(const Subject& owner, const HandlerName& handler)
{
    const auto found = findHandler(owner, handler);
    return found ? textOfHandler(scriptTextOf(owner), *found) : emptyValue;
}

// Checks the new handler by itself before the script is touched, compiling in the owner's book, or
// in the current one when that isn't found. The result isn't kept; a mistake becomes the script
// error.
bool compilesAlone(const Subject& owner, const char* text)
{
    const VALUE inBook =
        owner.isResource() ? bookOfResource(resourceOfValue(&environment, owner.given)) : owner.reference;
    const Result<Reference> book = askReference(CdbBookOfVALUE, inBook);
    const CompiledText compiled(book && *book ? **book : environment.currentBook, text, compiler::COMPILE_BLOCK);
    if (!compiled.succeeded)
        compiled.raiseMistake();
    return compiled.succeeded;
}

// Answers the text that the handler had before.
VALUE SetHandlerTextByName(const Subject& owner, const HandlerName& handler, const std::string& text)
{
    // The order matters: a text that doesn't compile must end the work before the old script is
    // looked at, and reading that script can fail too. One test of severity below covers all three
    // steps.
    const auto found = compilesAlone(owner, text.c_str()) ? findHandler(owner, handler) : std::nullopt;
    const std::string script = environment.severity ? "" : scriptTextOf(owner);
    if (environment.severity)
        return emptyValue;
    // Null stands for a handler that wasn't found in the script.
    const VALUE replaced = ReplaceHandlerInText(text, script, found ? &*found : nullptr);
    if (replaced == noValue)
        return emptyValue;
    const std::string whole(textOf(&environment, replaced));
    if (owner.isResource())
        setResourceScript(owner.given, whole.c_str());
    else
        CompileAndSetScript(owner.reference, whole.c_str());
    // The offset and length found belong to the old script, so the old handler is cut from that
    // and not from whole. A new handler has no former text and gives emptyValue.
    return found && !environment.severity ? textOfHandler(script, *found) : emptyValue;
}

std::optional<Subject> ownerOf(VALUE value)
{
    return ObjectArgResolve(value, &value, true) == ResolvedObject::Failed ? std::nullopt
                                                                           : std::optional(Subject(value));
}

VALUE getHandlerList(std::string_view kindList, VALUE object)
{
    const auto owner = ownerOf(object);
    const auto mask = owner ? readKindMask(WordList(kindList)) : std::nullopt;
    return mask ? ListHandlersByCategory(*owner, *mask) : emptyValue;
}

VALUE getHandlerScript(std::string_view description, VALUE object)
{
    WordList words(description);
    const auto owner = ownerOf(object);
    const auto handler = owner ? readHandlerName(words) : std::nullopt;
    // Anything after the name is refused here, unlike in setHandlerScript, where the handler's
    // body follows.
    if (!handler || words.after() != After::End)
        return words.refuse(), emptyValue;
    return GetHandlerTextByName(*owner, *handler);
}

VALUE setHandlerScript(std::string_view text, VALUE object)
{
    // The name to replace is read from the text itself, past leading comments. Just the reader
    // moves on: the text handed over is whole, with those comments.
    WordList words(text);
    words.skipComments();
    const auto owner = ownerOf(object);
    const auto handler = owner ? readHandlerName(words) : std::nullopt;
    return handler ? SetHandlerTextByName(*owner, *handler, std::string(text)) : emptyValue;
}

}

BUILTIN(GetHandlerList, getHandlerList)
BUILTIN(GetHandlerScript, getHandlerScript)
BUILTIN(SetHandlerScript, setHandlerScript)

}
