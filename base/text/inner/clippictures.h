// What a text puts onto the clipboard, and the pictures that it takes from there.
#pragma once

#include "base/model/resources.h"
#include "common/result.h"
#include "platform/clipboard.h"

#include <vector>

namespace base {

// Data for the clipboard in the order of preference, freed unless it takes them.
class ClipFormats {
public:
    ClipFormats() = default;
    ClipFormats(const ClipFormats&) = delete;
    ~ClipFormats() { truncate(0); }

    // False for data that couldn't be made.
    bool add(uint32_t format, HANDLE data);
    bool addBytes(uint32_t format, std::string_view bytes);
    size_t size() const { return formats_.size(); }
    void truncate(size_t count);
    // In place of what the clipboard holds.
    Status handOver(HWND window);

private:
    std::vector<std::pair<uint32_t, HANDLE>> formats_;
};

// Page units and hundredths of a millimetre to the inch.
constexpr int64_t twipsPerInch = 1440, metricPerInch = 2540;
constexpr LONG inHundredthsOfMillimetre(int64_t twips) { return LONG(twips * metricPerInch / twipsPerInch); }

// Its metafile is the caller's, and 0 after a failure.
METAFILEPICT recordMetafile(const RESREF& resource, const RESSLOT& graphic);
// Played onto white, in the size that it asks for and moved up and left by the crop: a new bitmap resource of the
// current book.
Result<RESREF> wwImportMetafile(const METAFILEPICT& picture, POINT cropTwips);
// The same of the bytes of a picture file, without what is cropped at each edge. A size of 0 is its own.
Result<RESREF> importPictureFile(std::string_view bytes, SIZE sizeTwips, const RECT& cropTwips);

// All that a bitmap has, or none.
void wwSelectionPictures(ClipFormats& formats, const RESSLOT& graphic);
// Of the open clipboard: a new bitmap resource of the current book.
Result<RESREF> importTextPicture(uint32_t format, HANDLE data);

}
