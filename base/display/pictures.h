// Drawing paint objects and pictures, for their class's answer to StoreMessage::Draw.
#pragma once

#include "common/types.h"
#include "platform/image.h"

namespace base {

struct DRAWPASS;

// The parameter of DrawPictureCallback points to this.
struct MetafilePlayback {
    bool transparent = false;
    int savedStates = 0;
};

#pragma GCC visibility push(default)

// Both frame the picture in its pen.
void DrawPictureObject(OP picture, DRAWPASS* pass);
void DrawMetafileObject(OP picture, DRAWPASS* pass);

// For EnumMetaFile: plays a record so that it can't harm what is drawn afterwards.
int DrawPictureCallback(HDC hdc, HANDLETABLE* objects, METARECORD* record, int objectCount, LPARAM playback);

// Images that are kept of metafiles: of one that is about to be deleted, and of all when there is no room.
void forgetMetafileImage(HMETAFILE metafile);
void forgetMetafileImages();

#pragma GCC visibility pop

}
