// Which steps of undo the text engine records, plays back and frees.
#pragma once

#include "base/model/undo.h"

namespace base {

constexpr bool isTextStep(UndoType type)
{
    return (type >= UndoType::FirstText && type <= UndoType::LastText) || type == UndoType::MakeHotword
        || type == UndoType::RemoveHotword || type == UndoType::InsertGraphic;
}

}
