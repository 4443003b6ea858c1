// Objects of other programs that the user has chosen, as new objects of a book.
#pragma once

#include "base/model/attributes.h"
#include "common/result.h"

namespace base {

struct OLEUIINSERTOBJECT;

// Of the libraries, controls and servers that bring classes into one book.
constexpr size_t mostClassSources = 50;

#pragma GCC visibility push(default)

// As CdbNewObject, with this top left corner. The chosen class is linked to the book, and stays only if the object
// can be made. CreateObjectFailed: the class has no server; TooManyExtensions.
Result<uint32_t> insertOleObject(uint16_t handle, const OLEUIINSERTOBJECT* chosen, POINT corner,
                                 const OBJATTRS* attributes);

#pragma GCC visibility pop

}
