// The names that a book has for others, and for the files of its clips, when its own comes to lie in another folder: it finds
// those beside it and below from there, so that all can move together, and all others by their whole path.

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

class Names {
public:
    Names(BookEntry& book, ChangeName change, ChangeName changeOfClip)
        : book_(book), change_(std::move(change)), changeOfClip_(std::move(changeOfClip))
    {
    }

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
                if (const auto layer = lockRecord(book_.file, entry.layer); layer && isLayer(layer->op()))
                    changeInLayer(layer->op());
            }
        changeInClips();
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
        const auto stored = storedText(ObjNearToOP(&viewer, viewer.defaultPage));
        if (!stored)
            return;
        const std::string page(*stored),
            changed = withBookOfPage(page, [&](const std::string& name) { return of(name); });
        if (changed == page)
            return;
        viewer.defaultPage = ObjSetNearString(&viewer, viewer.defaultPage, changed.c_str()).valueOr(viewer.defaultPage);
        touchQuietly(&viewer);
    }

    void changeInClips() const
    {
        std::vector<RESREF> clips;
        const ResMgrEnumCallback add = [](const RESREF* clip, void* all, VALUE) {
            static_cast<std::vector<RESREF>*>(all)->push_back(*clip);
            return 1;
        };
        (void)ask(ResMgrEnum, ResourceType::Clip, book_.number, add, &clips, 0);
        for (const RESREF& each : clips) {
            auto clip = StoredClip::load(each);
            if (!clip || clip->stored.isFile == 0)
                continue;
            const std::string changed = changeOfClip_(clip->source);
            if (changed == clip->source)
                continue;
            clip->nameFile(changed);
            (void)clip->store();
        }
    }

    void changeIn(OP owner, Stored<uint16_t>& list) const
    {
        editReferencesInUserProperties(owner, list,
                                       [&](StoredReference& reference) { reference.book = of(reference.book); });
    }

    // "" is the book itself, wherever it lies.
    std::string of(const std::string& name) const { return name.empty() ? "" : change_(name); }

    BookEntry& book_;
    const ChangeName change_, changeOfClip_;
};

bool isThere(const std::string& path) { return GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES; }

}

NamesBefore nameBooksFrom(BookEntry& book, const std::string& place)
{
    NamesBefore before;
    // What one from afar names comes to lie beside the copy, if at all.
    if (book.isRemote || lstrcmpi(WithoutFileName(place), WithoutFileName(book.path)) == 0)
        return before;
    const auto noted = [&](const std::string& name, const std::string& changed) {
        if (changed != name)
            before.emplace(changed, name);
        return changed;
    };
    const auto nameOfBook = [&](const std::string& name) {
        const std::string path = bookPathFrom(book, name);
        return isThere(path) ? noted(name, bookNameAt(place, path)) : name;  // that may still come
    };
    const auto nameOfClip = [&](const std::string& name) { return noted(name, clipFileFrom(book, place, book, name)); };
    Names(book, nameOfBook, nameOfClip).changeAll();
    return before;
}

void takeBackNames(BookEntry& book, const NamesBefore& before)
{
    if (before.empty())
        return;
    const auto asBefore = [&](const std::string& name) {
        const auto known = before.find(name);
        return known == before.end() ? name : known->second;
    };
    Names(book, asBefore, asBefore).changeAll();
}

void CdbWillLieAt(STATUS* status, WhichBook which, const char* path)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(BookEntry* const book, enterBook(which));
        nameBooksFrom(*book, GetFullPathName(path));
        return {};
    });
}

}
