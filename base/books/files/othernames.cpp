// The names that a book has for others, and for the files of its clips, when its own comes to lie in another folder: it
// finds those beside it and below from there, so that all can move together, and all others by their whole path.

#include "base/store/files.h"

#include "base/books/inner/saving.h"
#include "base/model/book.h"
#include "base/model/containers.h"
#include "base/model/graphic.h"
#include "base/model/storedclip.h"
#include "base/model/userproperties.h"
#include "base/model/viewer.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"

namespace base {
namespace {

// Rewrites the names by which a book refers to other books and to clip files, and can put the old
// ones back. Names walks through the book, its viewers, its layers and their objects, and passes
// each name it finds through a function given to it. nameBooksFrom supplies one that fits names to
// the new place and notes what it changed; takeBackNames walks again with the reverse. Clips are
// resources and take a path of their own, where the old clip itself is kept. Whoever wants the
// names back must keep the NamesBefore.
class Names {
public:
    Names(BookEntry& book, ChangeName change) : book_(book), change_(std::move(change)) {}

    // What can't be read stays as it is.
    void changeAll() const
    {
        changeIn(book_.record, bookOf(book_.record).userProperties);
        for (const IdEntry& entry : idTableEntries(ObjNearToOP(book_.viewers, windowSegmentOf(book_.viewers).idTable)))
            if (const auto viewer = storedNear<ViewerRecord>(book_.viewers, entry.object))
                changeInViewer(**viewer);
        for (const LayerList list : {LayerList::Pages, LayerList::Backgrounds})
            for (uint16_t position = 0; position < bookOf(book_.record).list(list).count; position++) {
                ListEntry entry;
                if (!BookListEntryAt(book_.record, list, &entry, position))
                    continue;
                // The lock lasts as long as this statement, which covers all work on the layer and
                // its objects.
                if (const auto layer = lockRecord(book_.file, entry.layer); layer && isLayer(layer->op()))
                    changeInLayer(layer->op());
            }
    }

private:
    void changeInLayer(OP layer) const
    {
        changeIn(layer, layerOf(layer).userProperties);
        for (const OP object : scriptedObjectsOf(layer))
            changeIn(object, scriptedOf(object).userProperties);
    }

    void changeInViewer(ViewerRecord& viewer) const
    {
        changeIn(&viewer, viewer.userProperties);
        // The default page is a text that may name a book as well as a page. withBookOfPage
        // changes the part for the book and leaves the rest.
        const auto stored = storedText(ObjNearToOP(&viewer, viewer.defaultPage));
        if (!stored)
            return;
        const std::string page(*stored),
            changed = withBookOfPage(page, [&](const std::string& name) { return of(name); });
        // An unchanged text isn't written, so the viewer isn't marked as touched for nothing.
        if (changed == page)
            return;
        // Setting the string answers where it now lies, which must be stored. If it fails, the old
        // place stays.
        viewer.defaultPage = ObjSetNearString(&viewer, viewer.defaultPage, changed.c_str()).valueOr(viewer.defaultPage);
        touchQuietly(&viewer);
    }

    void changeIn(OP owner, Stored<uint16_t>& list) const
    {
        editReferencesInUserProperties(owner, list,
                                       [&](StoredReference& reference) { reference.book = of(reference.book); });
    }

    // "" is the book itself, wherever it lies.
    std::string of(const std::string& name) const { return name.empty() ? "" : change_(name); }

    BookEntry& book_;
    const ChangeName change_;
};

// Answers those that have changed, as they were.
std::vector<StoredClip> nameClipFilesFrom(const BookEntry& book, const std::string& place)
{
    std::vector<RESREF> all;
    // The clips are only gathered here and changed afterwards, so that none is stored while the
    // enumeration runs. Answering 1 keeps it going.
    const ResMgrEnumCallback add = [](const RESREF* clip, void* list, VALUE) {
        static_cast<std::vector<RESREF>*>(list)->push_back(*clip);
        return 1;
    };
    (void)ask(ResMgrEnum, ResourceType::Clip, book.number, add, &all, 0);
    std::vector<StoredClip> before;
    for (const RESREF& each : all) {
        const auto clip = StoredClip::load(each);
        if (!clip || clip->stored.isFile == 0)
            continue;
        StoredClip changed = *clip;
        changed.nameFile(clipFileFrom(book, place, book, clip->source));
        // Only a clip that was really stored is noted, so taking back touches no others.
        if (changed.source != clip->source && changed.store() == Status::Ok)
            before.push_back(*clip);
    }
    return before;
}

}

// Names are left alone when the folder stays the same, upper and lower case being equal: from
// C:\Books\a to c:\books\b nothing changes, and the answer is empty.
NamesBefore nameBooksFrom(BookEntry& book, const std::string& place)
{
    NamesBefore before;
    // What one from afar names comes to lie beside the copy, if at all.
    if (book.isRemote || lstrcmpi(WithoutFileName(place), WithoutFileName(book.path)) == 0)
        return before;
    Names(book, [&](const std::string& name) {
        const std::string path = bookPathFrom(book, name);
        if (GetFileAttributes(path) == INVALID_FILE_ATTRIBUTES)
            return name;  // that may still come
        const std::string changed = bookNameAt(place, path);
        // The map leads from the new name to the old one, the way takeBackNames looks it up. Where
        // two spellings of one file get the same new name, the first is kept for both.
        if (changed != name)
            before.books.emplace(changed, name);
        return changed;
    }).changeAll();
    before.clips = nameClipFilesFrom(book, place);
    return before;
}

void takeBackNames(BookEntry& book, const NamesBefore& before)
{
    // Clips come before the early return, for they may have changed when no name of a book did.
    for (const StoredClip& clip : before.clips)
        (void)clip.store();
    if (before.books.empty())
        return;
    Names(book, [&](const std::string& name) {
        // A name that isn't in the map was not changed and stays.
        const auto known = before.books.find(name);
        return known == before.books.end() ? name : known->second;
    }).changeAll();
}

// The answer of nameBooksFrom is dropped, so these names are there to stay, unlike those changed
// for a copy that is taken back.
void CdbWillLieAt(STATUS* status, WhichBook which, const char* path)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(BookEntry* const book, enterBook(which));
        nameBooksFrom(*book, GetFullPathName(path));
        return {};
    });
}

}
