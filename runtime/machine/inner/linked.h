// Functions of libraries that scripts have linked. libraries.cpp keeps them by their names,
// linkedcalls.cpp calls them.
#pragma once

#include "common/globalblock.h"
#include "platform/module.h"

#include <memory>
#include <string>

namespace runtime {

// Removes nothing from the stack.
struct LinkedCall {
    const uint32_t* stack = nullptr;  // native arguments, the first one lowest
    uint32_t argumentBytes = 0;       // answered: what they take
    uint32_t result = 0;
    double floating = 0;
};

// By the number in a function's stub. 0: there is none of that number.
int callLinkedFunction(uint32_t number, LinkedCall* call);
int IsLinkedStubPointer(Addr32 address);
// The stub of a function of this name; 0: there is none.
Addr32 FindLinkedFunction(const char* name);
// What a function of an extension library answered: an error number below 65536,
// or the address of a record with a text and an error, which is freed.
VALUE ExtResultRecordToVALUE(uint32_t result);

// Loaded while anybody holds it: the list of linked libraries, or a call that is under way.
struct LinkedLibrary {
    explicit LinkedLibrary(HMODULE loaded) : module(loaded) {}
    ~LinkedLibrary() { FreeLibrary(module); }
    LinkedLibrary(const LinkedLibrary&) = delete;
    LinkedLibrary& operator=(const LinkedLibrary&) = delete;

    const HMODULE module;
    std::string name;  // as the script gave it
    uint32_t links = 0;
};

// What a link statement has to say of a function.
struct LinkedEntry {
    void* address = nullptr;
    const char* signature = nullptr;  // as a library of the system tells it; null for others
    std::span<const std::byte> stub;
    size_t numberAt = 0;  // in the stub
};

// A function as scripts can call it. Its stub names it by a number that no other has had.
class LinkedFunction {
public:
    // Null: the stub is damaged, or memory is short.
    static std::shared_ptr<LinkedFunction> make(std::shared_ptr<LinkedLibrary> library, const LinkedEntry& entry);
    ~LinkedFunction();

    Addr32 stub() const { return AddrOf(stub_.bytes().data()); }
    bool holds(Addr32 address) const { return address - stub() < stub_.bytes().size(); }
    const LinkedLibrary* library() const { return library_.get(); }
    bool call(LinkedCall& call) const;

private:
    bool readSignature(const LinkedEntry& entry);

    std::shared_ptr<LinkedLibrary> library_;
    uint32_t number_ = 0;
    GlobalBlock stub_;
    void* address_ = nullptr;
    std::string declared_;  // letters of CallNative, and t for a text
    std::string actual_;
    uint32_t resultType_ = 0;
};

// When no library is left that could know them.
void forgetForeignPointers();

}
