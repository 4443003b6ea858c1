// What drawing a metafile and making an image of it share.
#pragma once

#include "base/model/picture.h"

namespace base {

// The metafile's units become the bounds, wherever the client has put the page and however large it shows it.
void mapToBounds(const PictureRecord& picture, HDC hdc);

// As large as the given pixels of the page, where the picture lies. 0: the metafile must be played.
HBITMAP imageOfMetafile(const PictureRecord& picture, HMETAFILE metafile, const RECT& pixels);

}
