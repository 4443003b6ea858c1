// A text as rich text, for the property richText and the clipboard. A hotword travels as text that is
// underlined twice, followed by hidden text with its properties; a picture names the resource that it shows.
#pragma once

#include "base/model/loaded.h"
#include "base/model/resources.h"
#include "base/model/store.h"
#include "base/text/inner/ranges.h"
#include "base/text/rtf.h"

#include <map>
#include <memory>
#include <string>

namespace base {

enum class PictureData : bool { LeftOut, Included };

// Empty for a field without text. Values of user properties are made in the packet's heap.
Result<std::string> fieldToRtf(const StoredText& text, ENVPACKET* packet, TextRange range, PictureData data);
// For programs that know no rich text. Without hotwords and pictures.
std::string fieldToHtml(const StoredText& text, TextRange range);
// The whole text, for scripts. TextTooLong when it is more than a value holds.
Result<VALUE> getRichText(const StoredText& text, ENVPACKET* packet);
// In place of the range, all or nothing; answers the number of bytes that the text has got. The lines are stale
// afterwards.
Result<int> rtfToField(StoredText& text, TextRange range, std::string_view richText);

int pointsOf(const FDESC& font);
// What rich text has for that line spacing of the text, in twips.
int lineSpacingOf(const StoredText& text, int spacing);

// The pictures

// Nothing for a graphic that names no resource.
std::optional<RtfPicture> describePicture(const RESSLOT& graphic, PictureData data);
struct FetchedPicture {
    RESREF resource;  // of the current book
    bool isNew = false;
};
// Those that the pictures of a text name, opened once for all of them. Null: it can't be had.
using OtherBooks = std::map<std::string, std::unique_ptr<const BookLock>>;
// Another book is opened through the instance that shows the field; 0: none does.
Result<FetchedPicture> fetchPicture(const RtfPicture& picture, CDBID view, OtherBooks& others);

}
