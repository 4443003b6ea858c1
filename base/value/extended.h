// Values that are objects of C++ code, such as automation objects. The heap
// keeps their number and ends them when the value is freed, swept or left
// behind by its frame.
#pragma once

#include "base/value/value.h"

#include <memory>

namespace base {

#pragma GCC visibility push(default)

class ExtendedObject {
public:
    virtual ~ExtendedObject();

    virtual int toString(ENVPACKET* packet, VALUE* out, VALUE value);
    virtual int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value);
    virtual uint32_t streamSize(ENVPACKET* packet, VALUE value);  // 0: can't be stored
    virtual int store(ENVPACKET* packet, VALUE value, std::span<std::byte> stream);
    virtual int validate(ENVPACKET* packet, VALUE value);
    virtual const void* data(VALUEHEAP* heap, VALUE value);
    virtual int convert(ENVPACKET* packet, uint16_t type, ExtendedObject* object, VALUE* out, VALUE value);
    virtual int convertToC(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value);
    virtual uint16_t subType();
    // Properties by name; 0 when it has no such one.
    virtual int getProperty(ENVPACKET*, const char* /*name*/, VALUE* /*out*/) { return 0; }
    virtual int setProperty(ENVPACKET*, const char* /*name*/, VALUE) { return 0; }

    VALUEHEAP* heap = nullptr;
};

// Gives the object a value in that frame; noValue: no memory, and it is gone.
VALUE ValExtObjAlloc(std::unique_ptr<ExtendedObject> object, VALUEHEAP* heap, uint16_t frame);
// The object of a value of kind 34; null when the value is not alive.
ExtendedObject* extendedObject(const VALUEHEAP* heap, VALUE value);

#pragma GCC visibility pop

}
