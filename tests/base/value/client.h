// A client of the value functions with a heap of its own, for tests.
#pragma once

#include "base/value/heap.h"
#include "base/value/value.h"

#include <doctest/doctest.h>

#include <string>

struct Client {
    Client()
    {
        packet.heap = heap;
        VALUEinit(&packet);
    }
    ~Client() { HeapDeregister(heap); }
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    VALUE string(std::string_view text)
    {
        VALUE value;
        CHECK(newString(&packet, &value, text));
        return value;
    }

    // The text form; "error 8144" when there is none.
    std::string text(VALUE value)
    {
        VALUE made;
        CDBresetPLErr(&packet);
        return VALUEtoSTRING(&packet, &made, value) ? std::string(textOf(&packet, made)) : error();
    }

    // The text as a value of that kind, as text again.
    std::string as(uint16_t kind, std::string_view from)
    {
        VALUE value;
        CDBresetPLErr(&packet);
        if (VALUEfromSTRING(&packet, kind, &value, string(from)))
            return text(value);
        CHECK(value == noValue);
        return error();
    }

    std::string error() { return "error " + std::to_string(packet.code); }

    VALUEHEAP* heap = HeapRegister(nullptr);
    ENVPACKET packet;
};
