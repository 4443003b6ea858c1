// A store in memory: objects that belong to each other, with scripts, properties
// and texts. It is what the runtime finds in place of the real one, for as long
// as it lives.
//
//     World world;
//     const VALUE button = world.add("button", world.page);
//     world.handle(button, "buttonClick", code);
#pragma once

#include "base/store/store.h"
#include "platform/memory.h"

#include <functional>
#include <map>
#include <optional>
#include <set>

struct World {
    // The case of letters doesn't matter in names of messages.
    struct ByMessage {
        using Key = std::pair<std::string, uint16_t>;
        bool operator()(const Key& a, const Key& b) const;
    };
    struct Object {
        std::string name;
        VALUE parent = noValue;
        std::map<ByMessage::Key, Addr32, ByMessage> handlers{};  // by message and category
        std::map<uint16_t, ARG> properties{};
        std::set<std::string> methods{};    // names that it runs itself
        std::set<std::string> indexed{};    // ... properties that take arguments
        std::optional<std::string> text{};  // of a field
        int references = 0;
    };

    World();
    ~World();

    VALUE add(std::string name, VALUE parent, uint16_t objectClass = 9);
    VALUE addBook(std::string name);
    Object& operator[](VALUE reference);
    void handle(VALUE object, const std::string& message, Addr32 code, uint16_t category = MessageHandle);
    // Names of the objects of which references are still held.
    std::vector<std::string> held() const;

    // The book with one background and one page.
    static constexpr VALUE book{0x68010001}, background{0x6C040002}, page{0x6C050003};

    std::map<uint32_t, Object> objects;
    STATUS failure = 0;                 // of the next search for a handler
    std::vector<std::string> searched;  // objects whose scripts were asked, in their order
};
