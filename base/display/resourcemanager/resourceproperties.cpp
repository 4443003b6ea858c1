// What scripts read and set of a resource beside its data: name, bits of change, chroma key.

#include "base/display/resourceproperties.h"

#include "base/display/inner/resources.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "base/value/errors.h"
#include "base/value/simple.h"
#include "base/value/typecodes.h"
#include "pcode/property.h"

namespace base {
namespace {

// Gets and sets what belongs to a resource apart from its content. The exported functions wrap
// their work in a lambda whose Result goes through answer, together with the caller's status. Use
// counts and properties are asked of the locked record, a name is set through the table of its
// type, and the chroma key is read out of the bitmap's data. A new key means new data: they are
// built while the old ones are held and put in place after that.
Result<RecordLock> lockOf(const RESREF& resource)
{
    TRY_SET(const Place place, placeOf(resource));
    return lockResource(place);
}

// The type is checked before the place is looked up, so the chroma key functions fail with
// WrongResourceType for an icon or a cursor.
Result<HeldData> holdBitmap(const RESREF& bitmap)
{
    if (bitmap.type != ResourceType::Bitmap)
        return Status::WrongResourceType;
    TRY_SET(const Place place, placeOf(bitmap));
    return holdData(place);
}

Result<CHROMAKEYINFO> chromaKeyOf(const RESREF& resource)
{
    TRY_SET(const HeldData data, holdBitmap(resource));
    TRY_SET(const BitmapData bitmap, readBitmapData(data.bytes));
    return bitmap.key.value_or(CHROMAKEYINFO());
}

// A bitmap without a key is one whose key is black and not in use.
Result<void> changeChromaKey(const RESREF& resource, auto change)
{
    // Declared outside the inner block because it must outlive the hold on the old data, which
    // ends before replaceData is called.
    GlobalBlock changed;
    {
        TRY_SET(const HeldData data, holdBitmap(resource));
        TRY_SET(const BitmapData bitmap, readBitmapData(data.bytes));
        const CHROMAKEYINFO before = bitmap.key.value_or(CHROMAKEYINFO());
        CHROMAKEYINFO key = before;
        change(key);
        // A key that stays the same leaves the data alone, so the resource doesn't count as
        // changed. Setting black on a bitmap without a key ends here too.
        if (key.isUsed == before.isUsed && key.color == before.color)
            return {};
        TRY_SET(changed,
                makeResourceData(resource.type, {bitmap.file, bytesOfRecord(key)}, RESDATAHEADER::extendedVersion));
    }
    return replaceData(resource, changed.handle());
}

}

uint32_t ResMgrGetRefCnt(STATUS* status, ResourceType type, uint16_t id, uint16_t book)
{
    return uint32_t(answer(status, [&]() -> Result<ARG> {
        TRY_SET(const RecordLock lock, lockOf({type, id, book}));
        return sendMessage(lock.op(), StoreMessage::GetResourceUses);
    }));
}

void ResMgrSetName(STATUS* status, const char* name, ResourceType type, uint16_t id, uint16_t book)
{
    answer(status, [&]() -> Result<ARG> {
        TRY_SET(const Place place, placeOf({type, id, book}));
        return sendToTable(place.file, type, StoreMessage::SetResourceName, id, name);
    });
}

VALUE ResMgrGetProperty(STATUS* status, ENVPACKET* packet, const RESREF* resource, Property property)
{
    return answer(status, [&]() -> Result<VALUE> {
        TRY_SET(const RecordLock lock, lockOf(*resource));
        TRY_SET(const ARG bits, getProperty(lock.op(), property));
        VALUE value;
        // The bits go out as a signed LONG, so a set top bit makes the number negative.
        if (!VALUEnewLONG(packet, &value, int32_t(bits)))
            return Status::NoMemory;
        return value;
    });
}

void ResMgrSetProperty(STATUS* status, ENVPACKET* packet, const RESREF* resource, Property property, VALUE value)
{
    answer(status, [&]() -> Result<ARG> {
        if (property != Property::ChangedBits)
            return Status::NotSupported;
        CDatum bits;
        // Converted before the record is locked, so a bad value fails without touching the
        // resource.
        if (!VALUEconvertToC(packet, uint16_t(TypeCode::Long), &bits, value))
            return Status::BadValue;
        TRY_SET(const RecordLock lock, lockOf(*resource));
        return setProperty(lock.op(), property, bits.number);
    });
}

int ResMgrGetUseChromaKey(STATUS* status, const RESREF* bitmap)
{
    return answer(status, [&] { return chromaKeyOf(*bitmap); }).isUsed;
}

void ResMgrSetUseChromaKey(STATUS* status, int on, const RESREF* bitmap)
{
    // Only the switch changes: the colour is kept, so a key that is turned off and on again has
    // its old colour.
    answer(status, [&] { return changeChromaKey(*bitmap, [&](CHROMAKEYINFO& key) { key.isUsed = on != 0; }); });
}

COLORREF ResMgrGetChromaColor(STATUS* status, const RESREF* bitmap)
{
    return answer(status, [&] { return chromaKeyOf(*bitmap); }).color;
}

void ResMgrSetChromaColor(STATUS* status, COLORREF color, const RESREF* bitmap)
{
    // Choosing a colour doesn't turn the key on. A bitmap without a key gets one that holds the
    // colour but is not in use.
    answer(status, [&] { return changeChromaKey(*bitmap, [&](CHROMAKEYINFO& key) { key.color = color; }); });
}

}
