// Scripts in real books, and a heap for the values that name their objects.
#pragma once

#include "base/model/scripthandlers.h"
#include "base/model/scripts.h"
#include "base/store/objectvalues.h"
#include "base/value/heap.h"
#include "book.h"
#include "common/globalblock.h"
#include "compiler/compiler.h"
#include "pcode/property.h"
#include "util/names.h"

// A client of the value functions that works on what the book shows. It goes before the book.
struct BookClient : ENVPACKET {
    explicit BookClient(const TestBook& book) : shown{book.book(), book.background(), book.shownPage()}
    {
        heap = HeapRegister(nullptr);
        REQUIRE(VALUEinit(this));
        instance = book.instance;
        currentBook = *shown[0];
        currentBackground = *shown[1];
        currentPage = *shown[2];
    }
    ~BookClient() { HeapDeregister(heap); }

    std::string textOf(VALUE value)
    {
        VALUE made;
        return VALUEtoSTRING(this, &made, value) ? std::string(::textOf(this, made)) : "?";
    }

    const Reference shown[3];
};

struct Script : SCRIPTDATA {
    Script(VALUE object, const std::string& text)
    {
        ENVPACKET packet;
        COMPILECTX context{.packet = &packet};
        REQUIRE(CompilerCompileText(&context, object, text.c_str(), compiler::COMPILE_BLOCK));
        static_cast<SCRIPTDATA&>(*this) = {{}, context.block, context.blockSize, context.source, context.sourceSize};
    }
    ~Script() { freeScriptData(this); }
};

inline void setScript(const TestBook& book, VALUE object, const std::string& text)
{
    const Script script(object, text);
    const SCRIPTDATA none;
    book.set(object, Property::Script, text.empty() ? &none : &script);
}

struct Search : MSGPACKET {
    Search(VALUE object, const char* message, MessageSearch how = SearchUpward, std::span<const VALUE> systemBooks = {})
    {
        mode = how;
        name = message;
        nameHash = uint16_t(CompilerHashName(message, MessageHandle));
        hashBefore = uint16_t(CompilerHashName(message, MessageNotifyBefore));
        hashAfter = uint16_t(CompilerHashName(message, MessageNotifyAfter));
        if (const uint32_t number = SymLookupNumber(SYM_MESSAGES, message); number != SYM_MISSING)
            symbol = ScriptMessage(LOWORD(number));
        searchFrom = target = object;
        searchList = systemBooks.data();
        searchCount = uint16_t(systemBooks.size());
        found = CdbScriptSearch(&status, 0, this);
    }
    ~Search() { delete event; }

    // The ids of those that want to hear of it, with a bar between "before" and "after".
    std::string listeners() const
    {
        std::string ids;
        for (size_t n = 0; event && n < event->listeners.size(); n++)
            ids += (n == event->firstAfter ? "|" : "") + std::to_string(event->listeners[n].id);
        return ids;
    }

    STATUS status = 0;
    bool found = false;
};
