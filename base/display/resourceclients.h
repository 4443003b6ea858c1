// The resource manager for programs that have no instance of their own, like the editors of
// resources. They find these functions by name. Errors are answered as FilterError.
#pragma once

#include "base/display/resourcerequests.h"
#include "base/store/files.h"

namespace base {

struct ResourceClient;

// clang-format off
// What stands in RESMSG::request for ResMgrSendMsg.
enum class ClientRequest : uint16_t {
    Add = 1,        // block, name or null -> new id << 16 | status
    Extract = 2,    // -> block
    Replace = 3,    // ResourceDataSource*
    Enumerate = 4,  // ResMgrEnumCallback, its argument
    Render = 5,     // HDC, RECT*
    GetName = 6,    // buffer of clientNameSize
    SetName = 7,    // name
};
// clang-format on
constexpr uint32_t clientNameSize = 33;

#pragma GCC visibility push(default)

FilterError ResMgrConnect(ResourceClient** client);
FilterError ResMgrDisconnect(ResourceClient* client);
// Without a path: the book of the client's instance.
FilterError ResMgrOpenBook(ResourceClient* client, const char* path, uint16_t* book);
FilterError ResMgrCloseBook(uint16_t book, SaveBookCallback askToSave);
ARG ResMgrSendMsg(RESMSG* request);

FilterError ResMgrStatusCode(STATUS status);

#pragma GCC visibility pop

}
