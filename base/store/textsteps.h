// Which steps of undo the text engine records, plays back and frees.
#pragma once

#include "base/model/undo.h"

namespace base {

constexpr bool isTextStep(UndoType type)
{
    return (type >= UndoType::FirstText && type <= UndoType::LastText) || type == UndoType::MakeHotword
        || type == UndoType::RemoveHotword || type == UndoType::InsertGraphic;
}

// A step of this thread changes the text that the field has in that layer. What others have recorded about the
// same text goes: it would bring back all of it as it was before.
void forgetTextStepsOfOthers(const THREADREC& thread, OP field, OP holder);

}
