// The functions of the entry that take more than a line. Each answers the record's result.
#pragma once

#include "thunk/entry.h"
#include "util/resultblocks.h"

namespace thunk {

// Into the record (answers.cpp). They free the result.
int answerPath(F32Text& record, const std::string& path);
int answerText(F32Text& record, OSSTRING32 result);
int answerLines(F32Text& record, OSSTRING32 result);
int answerNumber(F32Number& record, int32_t numberOrCode);
int answerBuffer(F32Buffer& record, OSSTRING32 result);
int answerList(F32List& record, OSSTRING32 result);
int answerBlock(HGLOBAL& block, OSSTRING32 result);

// Files as the C library and DOS see them (dosfiles.cpp).
int makePath(F32PathParts& record);
int splitPath(F32PathParts& record);
int openFile(F32Open& record);
int fileStatus(F32Status& record);
int findFiles(F32Find& record);
// "" when it is found nowhere.
std::string searchFile(const std::string& folders, const std::string& name, bool systemOrder);

}
