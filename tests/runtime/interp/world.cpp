/*
 * Answers the runtime's store calls from a map in memory, so that tests decide which objects,
 * scripts and texts exist. The constructor sets a file-wide pointer through which the Cdb
 * functions find the objects, and gives the heap the functions that count references. Calls that
 * get, set or send pass through ask, which checks the reference before their own action runs. A
 * search for a handler goes from an object up its parents, then through the packet's list, and
 * leaves the names it asked in searched.
 */
#include "world.h"

#include "base/value/chunks.h"
#include "common/characters.h"
#include "runtime/interp/needs.h"
#include "util/names.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <memory>
#include <utility>

namespace {

World* world = nullptr;

constexpr STATUS noSuchObject = 66, notSupported = 127;

// The class is in bits 16 to 25: 0x6C050003 gives 5, and the kind in the bits above is masked
// away.
uint16_t classOf(VALUE reference) { return uint16_t(reference.word >> 16 & 0x3FF); }

// Who answers, from an object upward.
const Addr32* findHandler(VALUE object, MSGPACKET& packet)
{
    // Each parent must be in the store as well, since operator[] ends the test for an unknown one.
    for (; object != noValue; object = (*world)[object].parent) {
        World::Object& asked = (*world)[object];
        world->searched.push_back(asked.name);
        const auto handler = asked.handlers.find({packet.name, packet.category});
        if (handler != asked.handlers.end()) {
            packet.handlerOwner = object;
            return &handler->second;
        }
        if (packet.mode != SearchUpward)
            break;
    }
    return nullptr;
}

// Objects of the page and its background with handlers that run before or after.
NotificationRecord* findListeners(const MSGPACKET& packet)
{
    // Those that run before go in first, so firstAfter is the index where the others begin: one
    // before and two after give 1. The page counts too, as its parent is the background. The
    // caller gets ownership of the record, or null without listeners.
    auto record = std::make_unique<NotificationRecord>();
    record->message = packet.name;
    for (const uint16_t category : {MessageNotifyBefore, MessageNotifyAfter}) {
        for (const auto& [reference, object] : world->objects)
            if ((object.parent == World::page || object.parent == World::background)
                && object.handlers.contains({packet.name, category}))
                record->listeners.push_back({reference & 0xFFFF, classOf({reference}), classOf(object.parent)});
        if (category == MessageNotifyBefore)
            record->firstAfter = record->listeners.size();
    }
    return record->listeners.empty() ? nullptr : record.release();
}

// What a field does with its text.
struct FieldText {
    std::string& text;

    std::string_view part(uint32_t range) const
    {
        const std::string_view all = text;
        // A range has its start in the low 16 bits and its length in the high ones: 0x00030002 is
        // 3 characters from offset 2. Here a start beyond the end gives empty text, whereas
        // replace throws for it.
        return all.substr(std::min<size_t>(range & 0xFFFF, all.size()), range >> 16);
    }
    void replace(uint32_t range, std::string_view by) { text.replace(range & 0xFFFF, range >> 16, by); }
    uint16_t count(uint16_t type, uint32_t range) const
    {
        CHUNKLAST last;
        CdbCHUNKlast(type, part(range).data(), uint16_t(part(range).size()), &last);
        return last.count;
    }
    int locate(uint32_t wanted, CHUNKRECORD* chunk) const
    {
        // A start of 0xFFFF asks for the whole text, up to 65535 characters. Otherwise the search
        // sees just the part, so start is added to what it finds: 4 in a part from 10 becomes 14.
        const bool whole = chunk->start == 0xFFFF;
        const uint16_t start = whole ? 0 : chunk->start;
        const std::string_view in = part(whole ? 0xFFFF0000 : uint32_t{chunk->length} << 16 | start);
        CHUNKFOUND found;
        CdbCHUNKfind(chunk->type, uint16_t(wanted), uint16_t(wanted >> 16), in.data(), uint16_t(in.size()), &found);
        *chunk = {chunk->type, found.found,  uint16_t(start + found.start), found.length, found.missing,
                  0,           chunk->source};
        return 1;
    }
};

template<class Action> ARG ask(STATUS* status, VALUE reference, Action action)
{
    *status = 0;
    // Without a world there is no map to compare the iterator with, so !world has to be tested
    // first below.
    const auto object = world ? world->objects.find(reference.word) : std::map<uint32_t, World::Object>::iterator();
    if (!world || object == world->objects.end()) {
        *status = noSuchObject;
        return 0;
    }
    return action(object->second);
}

}

bool World::ByMessage::operator()(const Key& a, const Key& b) const
{
    const auto fold = [](char c) { return characterTable[uint8_t(c)].folded; };
    const auto isBefore = [&](const Key& x, const Key& y) {
        return std::ranges::lexicographical_compare(x.first, y.first, {}, fold, fold);
    };
    // Names of which neither is before the other are equal, and then the category decides.
    // "ButtonClick" and "buttonClick" of one category are thus one key.
    return isBefore(a, b) || (!isBefore(b, a) && a.second < b.second);
}

World::World()
{
    REQUIRE(world == nullptr);
    world = this;
    objects[book.word].name = "book";
    objects[background.word] = {.name = "background", .parent = book};
    objects[page.word] = {.name = "page", .parent = background};
    HeapCountReferences(CdbRefVALUE, CdbDerefVALUE);
}

World::~World()
{
    // From here on the heap gets references back unchanged and counts nothing, so values that
    // outlive the world don't reach its objects.
    HeapCountReferences([](VALUE reference) { return reference; }, [](VALUE) {});
    world = nullptr;
}

VALUE World::add(std::string name, VALUE parent, uint16_t objectClass)
{
    // Three objects exist from the start, so the first one added gets number 4, with class 9 above
    // it: 0x00090004 below the kind. Numbers stay unique as long as nothing is erased from
    // objects.
    const VALUE made = makeValue(KindCdbGraphic, uint32_t{objectClass} << 16 | uint32_t(objects.size() + 1));
    objects[made.word] = {.name = std::move(name), .parent = parent};
    return made;
}

VALUE World::addBook(std::string name)
{
    const VALUE made = makeValue(KindCdbBook, uint32_t{1} << 16 | uint32_t(objects.size() + 1));
    objects[made.word].name = std::move(name);
    return made;
}

World::Object& World::operator[](VALUE reference)
{
    const auto object = objects.find(reference.word);
    REQUIRE(object != objects.end());
    return object->second;
}

void World::handle(VALUE object, const std::string& message, Addr32 code, uint16_t category)
{
    (*this)[object].handlers[{message, category}] = code;
}

// A count below zero is listed too, so one release too many shows as well.
std::vector<std::string> World::held() const
{
    std::vector<std::string> names;
    for (const auto& [reference, object] : objects)
        if (object.references)
            names.push_back(object.name);
    return names;
}

VALUE CdbRefVALUE(VALUE reference)
{
    const auto object = world ? world->objects.find(reference.word) : std::map<uint32_t, World::Object>::iterator();
    if (!world || object == world->objects.end())
        return noValue;
    object->second.references++;
    return reference;
}

void CdbDerefVALUE(VALUE reference)
{
    if (world && world->objects.contains(reference.word))
        (*world)[reference].references--;
}

// The parent comes back with one more reference counted. Above a book it is noValue with status 0.
VALUE CdbParentVALUE(STATUS* status, VALUE reference)
{
    const ARG parent = ask(status, reference, [](World::Object& object) { return ARG(object.parent.word); });
    return *status ? noValue : CdbRefVALUE({uint32_t(parent)});
}

ARG CdbGetVALUEex(STATUS* status, uint16_t, VALUE reference, uint16_t property, ARG first, ARG second)
{
    return ask(status, reference, [&](World::Object& object) -> ARG {
        // The property decides what first and second are: type and range for 16444, the wanted
        // places and a CHUNKRECORD to fill for 16448, the environment and a range for 16467.
        // Objects without text look these numbers up in properties.
        if (object.text && (property == 16444 || property == 16448 || property == 16467)) {
            const FieldText field{*object.text};
            if (property == 16444)
                return field.count(uint16_t(first), uint32_t(second));
            if (property == 16448)
                return field.locate(uint32_t(first), reinterpret_cast<CHUNKRECORD*>(second));
            VALUE text;
            newString(reinterpret_cast<ENVPACKET*>(first), &text, field.part(uint32_t(second)));
            return ARG(text.word);
        }
        const auto value = object.properties.find(property);
        *status = value == object.properties.end() ? notSupported : STATUS(0);
        return *status ? 0 : value->second;
    });
}

ARG CdbSetVALUEex(STATUS* status, uint16_t, VALUE reference, uint16_t property, ARG first, ARG second)
{
    // For 16467 the range is in first here, not in second as when reading.
    return ask(status, reference, [&](World::Object& object) -> ARG {
        if (object.text && property == 16430)
            *object.text = reinterpret_cast<const char*>(first);
        else if (object.text && property == 16467)
            FieldText{*object.text}.replace(uint32_t(first), reinterpret_cast<const char*>(second));
        else
            object.properties[property] = first;
        return 1;
    });
}

ARG CdbSendVALUEex(STATUS* status, uint16_t, VALUE reference, uint16_t message, ARG first, ARG second)
{
    return ask(status, reference, [&](World::Object& object) -> ARG {
        if (message == 12637)
            return object.methods.contains(reinterpret_cast<const char*>(first));
        if (message == 12659)
            return object.indexed.contains(reinterpret_cast<const char*>(first));
        if (message == 12398 && object.text) {
            std::string& text = *object.text;
            FieldText{text}.replace(CdbCHUNKremove(uint16_t(second), text.data(), uint16_t(text.size()),
                                                   uint16_t(first), uint16_t(first >> 16)),
                                    "");
            return 1;
        }
        *status = notSupported;
        return 0;
    });
}

int CdbScriptSearch(STATUS* status, uint16_t, MSGPACKET* packet)
{
    // searched tells of the latest search only, and a failure set by the test is used up by one
    // search.
    world->searched.clear();
    *status = std::exchange(world->failure, STATUS(0));
    if (packet->searchFrom != emptyValue && !world->objects.contains(packet->searchFrom.word))
        *status = noSuchObject;
    if (*status)
        return 0;
    // Scripts are searched by hash.
    if (packet->nameHash != uint16_t(CompilerHashName(packet->name, packet->category)))
        return 0;
    const Addr32* code = packet->searchFrom == emptyValue ? nullptr : findHandler(packet->searchFrom, *packet);
    packet->handlerKind = HandlerInHierarchy;
    // The list is tried only when searching upward, and only until a handler is found. Each entry
    // is followed up its parents too.
    for (uint16_t i = 0; !code && packet->mode == SearchUpward && i < packet->searchCount; i++) {
        code = findHandler(packet->searchList[i], *packet);
        packet->handlerKind = HandlerInSystemBook;
    }
    // Listeners are looked up even when no handler was found, so a result of 0 can come with an
    // event.
    if (packet->category == MessageHandle && packet->mode != SearchReported && packet->searchFrom != emptyValue
        && packet->searchFrom != World::book)
        packet->event = findListeners(*packet);
    if (!code)
        return 0;
    packet->code = *code;
    packet->codeValid = true;
    return 1;
}

int OBJECTname(ENVPACKET* packet, VALUE* out, VALUE object, uint16_t)
{
    return world && world->objects.contains(object.word) && newString(packet, out, (*world)[object].name);
}
