// Copies of segments that are changed on their way into another file.

#include "base/books/inner/copies.h"

#include "base/books/packing.h"
#include "base/objfile/banks.h"

namespace base {

// Brings segments one at a time through a temporary file: take copies one there and compacts it,
// the caller may change it, and addTo gives it its new number and appends it to the new book. The
// lock goes before the file that it lies in.
Workbench::~Workbench()
{
    lock_ = {};
    if (file_)
        (void)ask(ObjFileClose, file_, 1);
}

Result<ObjSegment*> Workbench::take(uint16_t number)
{
    if (!file_) {
        // Made at the first take and used again by the later ones.
        TRY_SET(file_, ObjFileNewTemp(source_.type));
        TRY(ObjSetClassTable(file_, source_.classTable));
    }
    // Frees the copy before, so a segment from an earlier take is gone now.
    clear();
    TRY_SET(copy_, ObjCopySeg(source_.number, principalOfSegment(number), file_));
    TRY_SET(lock_, lockRecord(file_, copy_));
    ObjSegment* const segment = segmentOf(lock_.op());
    compactSegment(segment, SavedTo::OtherFile);
    return segment;
}

Result<SegmentEntry> Workbench::addTo(NewBook& book, uint16_t number)
{
    const ObjSegment& segment = *segmentOf(lock_.op());
    storeNumber<uint16_t>(segment.memory + imageStart, number);
    // Each bank in memory carries the segment's number in its own image too.
    if (segment.tables)
        for (const Bank& bank : segment.tables->banks)
            if (bank.memory)
                storeNumber<uint16_t>(bank.memory + imageStart, number);
    return book.addSegment(segment);
}

void Workbench::clear()
{
    if (copy_)
        (void)ask(ObjFreeSeg, file_, std::exchange(copy_, 0));
    lock_ = {};
}

}
