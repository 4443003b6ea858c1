// New objects on the layer that a client shows, and who may edit a book. A record
// field is always made on the background. Handles are those of instances or threads.
#pragma once

#include "base/model/attributes.h"
#include "base/model/loaded.h"

namespace base {

enum FileStatusBits : uint16_t {
    FILE_LOCKED_TWICE = 8,  // besides the lowest three of ObjFileStateBits
    FILE_SAVE_ANSWER = 32,  // times the SaveAnswer, in three bits
};

constexpr SaveAnswer saveAnswerIn(uint16_t fileStatus) { return SaveAnswer(fileStatus / FILE_SAVE_ANSWER % 8); }

#pragma GCC visibility push(default)

// Whether a coordinate on the axis 'X' or 'Y' has five pixels of room on both sides within 16 bits.
int CdbCheckBoundDtl(int32_t value, int axis);

// Makes the object and selects it. Points are page units. The answer is its id, and 0 is one too.
// With `ask`, a control may refuse.
uint32_t CdbNewObject(STATUS* status, uint16_t handle, ObjectClass objectClass, uint16_t pointCount,
                      const POINT* points, const OBJATTRS* attributes, int ask);

// One client at a time edits a book.
void CdbEditBook(STATUS* status, uint16_t handle);
void CdbViewBook(STATUS* status, uint16_t handle);
uint16_t CdbFileStatus(STATUS* status, uint16_t handle);

// For test programs. With bit 1 of the state, books answer their media paths as they are stored.
void CdbSetInternalTestState(const int32_t* state);
uint32_t CdbInternalTestCommand(ARG, ARG, ARG);

#pragma GCC visibility pop

}
