// Inline graphics in rich text. Best is the resource that a picture names, in this book or in another; else what it
// brings along becomes a bitmap.

#include "base/text/inner/richtext.h"

#include "base/display/resourcerequests.h"
#include "base/display/resourcetransfer.h"
#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/store/files.h"
#include "base/store/screen.h"
#include "base/store/trust.h"
#include "base/text/inner/clippictures.h"
#include "common/guards.h"
#include "platform/image.h"

namespace base {
namespace {

// In one direction, describePicture turns a stored graphic into a reference to its resource and,
// on request, a metafile; in the other, fetchPicture finds or makes a resource for a picture that
// was read. It first lets resolve follow the reference, to this book directly or to another one by
// way of copyFromBook, and falls back on importData if that fails for whatever reason. The books
// opened on the way are remembered in a map of the caller's, which pictures fetched with the same
// map share.
constexpr uint32_t completeReference = RtfResource::Type | RtfResource::Id | RtfResource::BookId | RtfResource::Magic;

// From the year down to the hundredths of a second. It tells this run of the program from others.
std::array<int32_t, 7> startTime()
{
    const StartStamp& stamp = storeStartStamp;
    // The year is put together from two bytes, the low one first: 232 and 7 give 232 + 7 * 256 =
    // 2024.
    return {stamp[0] | stamp[1] << 8, stamp[4], stamp[5], stamp[7], stamp[8], stamp[9], stamp[10]};
}

RtfResource referenceTo(const RESREF& resource, const BookEntry& book)
{
    // A book without a path gets no BookName, so it can be recognized only by its serial number
    // and the start time, within the same run of the program.
    return {.given = completeReference | (book.path.empty() ? 0u : RtfResource::BookName),
            .type = int(resource.type),
            .id = resource.id,
            .bookName = book.path,
            .bookId = int32_t(book.serial),
            .magic = startTime()};
}

// Without a recorded metafile the picture keeps just its reference.
void addMetafile(RtfPicture& picture, const RESREF& resource, const RESSLOT& graphic)
{
    const METAFILEPICT recorded = recordMetafile(resource, graphic);
    if (!recorded.hMF)
        return;
    // The first call has no buffer and returns the size needed, the second copies the bits. After
    // that the metafile itself can go.
    picture.data.resize(GetMetaFileBitsEx(recorded.hMF, 0, nullptr));
    GetMetaFileBitsEx(recorded.hMF, uint32_t(picture.data.size()), picture.data.data());
    DeleteMetaFile(recorded.hMF);
    picture.given =
        RtfPicture::Metafile | RtfPicture::Width | RtfPicture::Height | RtfPicture::GoalWidth | RtfPicture::GoalHeight;
    picture.mapMode = recorded.mm;
    picture.width = recorded.xExt;
    picture.height = recorded.yExt;
    picture.goalWidth = graphic.width;
    picture.goalHeight = graphic.height;
}

// If a name is given it alone decides, without regard to case. Otherwise the serial number must
// match along with the start time, because another run may have given the same number to a
// different book.
bool namesBook(const RtfResource& reference, const BookEntry& book)
{
    if (reference.given & RtfResource::BookName)
        return !book.path.empty() && lstrcmpi(reference.bookName, book.path) == 0;
    return uint32_t(reference.bookId) == book.serial && reference.magic == startTime();
}

Result<RESREF> lookUp(const RtfResource& reference, uint16_t book)
{
    RESREF resource;
    // The cast to 16 bits loses nothing, as resolve has already limited the id to 1 up to 65535.
    TRY(ResMgrLookup(book, &resource, ResourceType(reference.type), ResourceBy::Id, uint16_t(reference.id)));
    return resource;
}

// None of its scripts runs, nor any library that it lists.
Result<FetchedPicture> copyFromBook(const RtfResource& reference, const BookEntry& ownBook, CDBID view,
                                    OtherBooks& others)
{
    // An entry is made before the book is opened and stays null if that fails. Further pictures
    // from the same book then give up at once instead of asking again.
    const auto [opened, isFirst] = others.try_emplace(reference.bookName);
    if (!isFirst && !opened->second)
        return Status::NotFound;
    const SavedContext saved;
    // Any program can put a text on the clipboard that names a book: its libraries aren't loaded for a picture.
    const Replaced noLibraries(
        bookTrust.allowsLibraries, +[] { return false; });
    TRY_SET(const Reference other, askReference(CdbCreateBookRef, view, reference.bookName.c_str()));
    BookEntry* const book = bookEntryOf(*other);
    if (isFirst) {
        // Scripts that come later need its libraries.
        book->closesAfterCall |= book->locks == 0;
        // The lock lives in the caller's map, so the book stays open for the next pictures, too.
        opened->second = std::make_unique<const BookLock>(book);
    }
    if (!bookTrust.mayScriptAsk(*other))
        return Status::NotFound;
    TRY_SET(const RESREF original, lookUp(reference, book->number));
    // A copy made earlier is used again, so that the same picture doesn't pile up in the book. The
    // stored id is one above the id of the resource: 5 stands for 4, and 0 is left to mean none.
    if (const Result<uint16_t> storedId = ResMgrFindCopy(ownBook.number, &original))
        return FetchedPicture{{original.type, uint16_t(*storedId - 1), ownBook.number}};
    // The second member tells that the resource was newly made for this picture, as in
    // fetchPicture; one that was found is returned without it.
    FetchedPicture copy{{}, true};
    TRY(ask(ResMgrImport, &copy.resource, ownBook.number, original.type, nullptr, ResourceSource::OtherBook,
            toArg(&original)));
    return copy;
}

Result<FetchedPicture> resolve(const RtfResource& reference, CDBID view, OtherBooks& others)
{
    BookEntry* const book = BookFindByNumber(storeContext.file);
    // All four parts of a reference are required. The cast to unsigned lets one comparison refuse
    // negative types as well as those beyond Icon.
    if ((reference.given & completeReference) != completeReference || reference.id <= 0 || reference.id > UINT16_MAX
        || unsigned(reference.type) > unsigned(ResourceType::Icon) || !book)
        return Status::NotFound;
    // A resource of the book itself is used as it stands, with no copy and no other book opened.
    if (namesBook(reference, *book)) {
        TRY_SET(const RESREF own, lookUp(reference, book->number));
        return FetchedPicture{own};
    }
    if (reference.bookName.empty() || !view)
        return Status::NotFound;
    const BookLock staysOpen(book);
    return copyFromBook(reference, *book, view, others);
}

Result<RESREF> importData(const RtfPicture& picture)
{
    // The scale is a percentage and applies to the crop as well as to the size: 1440 twips at 50
    // percent become 720.
    const auto wide = [&](int length) { return MulDiv(length, picture.scaleX, 100); };
    const auto high = [&](int length) { return MulDiv(length, picture.scaleY, 100); };
    const RECT cropTwips{wide(picture.cropLeft), high(picture.cropTop), wide(picture.cropRight),
                         high(picture.cropBottom)};
    const SIZE goalTwips{wide(picture.goalWidth), high(picture.goalHeight)};
    if (picture.isFile)
        return importPictureFile(picture.data, goalTwips, cropTwips);

    const HMETAFILE metafile = picture.given & RtfPicture::Metafile && !picture.data.empty()
        ? SetMetaFileBitsEx(uint32_t(picture.data.size()), picture.data.data())
        : 0;
    // Whatever is neither a picture file nor a metafile with data ends here.
    if (!metafile)
        return Status::PictureNotStored;
    // The metafile is released on every way out from here on, after the import has used it.
    const AtExit free([&] { DeleteMetaFile(metafile); });
    METAFILEPICT played{picture.mapMode, wide(picture.width), high(picture.height), metafile};
    // Some programs tell a size in pixels there, and the true one only as the goal.
    if (goalTwips.cx > 0 && goalTwips.cy > 0) {
        // The goal is in twips, 1440 to the inch, and an inch has 2540 hundredths of a millimetre:
        // a goal of 1440 gives an extent of 2540.
        played.xExt = inHundredthsOfMillimetre(goalTwips.cx);
        played.yExt = inHundredthsOfMillimetre(goalTwips.cy);
    }
    return wwImportMetafile(played, {cropTwips.left, cropTwips.top});
}

}

std::optional<RtfPicture> describePicture(const RESSLOT& graphic, PictureData data)
{
    RESREF resource;
    const ObjFile file = fileOfRecord(&graphic);
    // A graphic without a stored resource can't be named, so it has no description at all.
    if (!graphic.storedId || !ResMgrMakeRef(file, graphic.type, graphic.storedId, &resource))
        return std::nullopt;
    RtfPicture picture;
    if (const BookEntry* const book = BookFindByNumber(file))
        picture.resource = referenceTo(resource, *book);
    if (data == PictureData::Included)
        addMetafile(picture, resource, graphic);
    return picture;
}

Result<FetchedPicture> fetchPicture(const RtfPicture& picture, CDBID view, OtherBooks& others)
{
    // An error from resolve is dropped on purpose here: a reference that leads nowhere still
    // leaves the data that came with the picture.
    if (const Result<FetchedPicture> named = resolve(picture.resource, view, others))
        return named;
    TRY_SET(const RESREF made, importData(picture));
    return FetchedPicture{made, true};
}

}
