// Text files into the record fields of pages, a record to a page, and those into text files.
//
// An import that fails leaves the pages and fields that it has made; one that the user stops takes its pages back. An
// export that fails leaves the old file.

#include "runtime/exchange/exchange.h"

#include "base/authoring/objectcopies.h"
#include "base/display/fontcache.h"
#include "base/model/undo.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/codepage.h"
#include "platform/endrequest.h"
#include "platform/file.h"
#include "runtime/books/navigation.h"
#include "runtime/exchange/inner/textrecords.h"
#include "runtime/exchange/textfiles.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/selection.h"
#include "util/units.h"

namespace runtime {
namespace {

using FieldIds = std::vector<uint32_t>;

// Moves texts between files and record fields, pairing a record's texts by position with the field
// ids of the background. ImportTextFile parses the layout and calls transferRecords, which resets
// the shared fileResult, runs TextFileImport or TextFileExport and reports a file failure if no
// script error is set. Importing reads the file whole, makes missing fields from the first record,
// then inserts and fills pages. Exporting gathers the records as one text before it replaces the
// file.
constexpr char16_t endOfText = 26;  // Ctrl-Z

// The ids come in the store's order, which becomes the order of the fields in a record. One failed
// call drops the whole list, for a gap would shift the later fields.
std::optional<FieldIds> recordFieldsOf(VALUE background)
{
    const std::optional<ARG> count = storeSend(background, StoreMessage::CountRecordFields);
    if (!count)
        return std::nullopt;
    FieldIds ids;
    while (ARG(ids.size()) < *count) {
        const std::optional<ARG> id = storeSend(background, StoreMessage::GetRecordFieldId, ids.size());
        if (!id)
            return std::nullopt;
        ids.push_back(uint32_t(*id));
    }
    return ids;
}

Reference findField(VALUE page, uint32_t id) { return findGraphic(page, ObjectClass::RecordField, ObjectBy::Id, id); }

// Where new record fields go: one below the other, and at the bottom of the page once more from the top.
class FieldPlaces {
public:
    FieldPlaces(SIZE page, CDBID instance, const FDESC& font) : page_(page)
    {
        if (const Result<uint16_t> index = ask(CdbLockFont, instance, &font)) {
            letter_ = {FontCharWidth(*index, 'W'), FontAscent(*index) + FontDescent(*index)};
            UnlockFont(*index);
        }
    }

    std::array<POINT, 2> next(int characters)
    {
        // Only the first overflow starts a new column, since wrapped_ stays set. at_.x goes from
        // one margin to three, and at_.y is set to three margins likewise; later fields just run
        // on downwards.
        if (at_.y + letter_.cy > page_.cy && !std::exchange(wrapped_, true)) {
            at_.x += 2 * margin_.x;
            at_.y = at_.x / margin_.x * margin_.y;
        }
        const POINT corner = at_;
        // With a letter 100 wide and 30 characters this is corner.x + 50 + 6200; the result is cut
        // at the page's width.
        const int right = corner.x + letter_.cx / 2 + 2 * letter_.cx * (characters + 1);
        at_.y += letter_.cy + FmCYTtoPYT(gapPixels);
        return {corner, {std::min<int>(right, page_.cx), corner.y + letter_.cy}};
    }

private:
    static constexpr int marginPixels = 12, gapPixels = 10;

    const SIZE page_;
    SIZE letter_;
    const POINT margin_{CXTtoPXT(marginPixels), CYTtoPYT(marginPixels)};
    POINT at_ = margin_;
    bool wrapped_ = false;
};

bool makeFields(VIEWER& viewer, const RecordLayout& layout, size_t wanted, FieldIds& ids)
{
    constexpr int delimitedCharacters = 30;
    const std::optional<ARG> size = storeGet(viewer.bookRef, Property::Size);
    if (!size)
        return false;
    const OBJATTRS attributes = newObjectAttributes();
    FieldPlaces places({LOWORD(*size), HIWORD(*size)}, viewer.instance, attributes.font);
    // Repaints also when a later field fails, since those made before it stay.
    const AtExit show([&] { InvalidateRect(viewer.hwndClient, nullptr, false); });
    while (ids.size() < wanted) {
        // ids.size() is the index of the field about to be made; emplace_back raises it, so the
        // place has to be worked out first.
        const auto corners = places.next(layout.isFixed() ? layout.widths[ids.size()] : delimitedCharacters);
        if (!ZaCdbNewObject(&ids.emplace_back(), ObjectClass::RecordField, corners, attributes, 0))
            return false;
    }
    return UnselectAll(viewer);
}

// None with a script error.
Reference insertPage(VALUE book, ARG background, int position)
{
    return storeSend(book, StoreMessage::NewPage, background, position) ? findPage(book, PageBy::Index, position)
                                                                        : Reference();
}

// A call that fails gives no value, which equals neither 1 nor 0, so the book then counts as not
// empty.
bool isEmptyBook(const VIEWER& viewer)
{
    return viewer.onPage && storeGet(viewer.bookRef, Property::PageCount) == 1
        && storeSend(viewer.bkgndRef, StoreMessage::CountMembers) == 0
        && storeSend(viewer.pageRef, StoreMessage::CountMembers) == 0;
}

bool fillPage(VALUE page, const FieldIds& ids, const TextRecord& record)
{
    // Fields and texts pair up by position, and a surplus on either side is ignored. An empty text
    // leaves its field untouched: of a, nothing and c, only the first and third are set.
    for (size_t i = 0; i < std::min(ids.size(), record.size()); i++) {
        if (record[i].empty())
            continue;
        const Reference field = findField(page, ids[i]);
        if (!field || !storeSet(*field, Property::Text, record[i].c_str()))
            return false;
    }
    return true;
}

// From the last to the first: deleting one moves those behind it.
void deletePages(const VIEWER& viewer, int first, int end)
{
    // end is one past the last page: 3 and 6 delete 5, 4 and 3.
    while (end-- > first)
        if (const Reference page = findPage(viewer.bookRef, PageBy::Index, end))
            CdbDeleteObjectVALUE(&environment, viewer.instance, *page);
}

// The first record goes to the only page of an empty book, else each to a page of its own behind the one on show.
// That one stays on show until all are in, for scripts that hear of a new page may go elsewhere.
bool importRecords(VIEWER& viewer, const RecordLayout& layout, RecordReader& reader)
{
    const std::optional<ARG> background = storeGet(viewer.pageRef, Property::BackgroundHandle);
    std::optional<FieldIds> ids = background ? recordFieldsOf(viewer.bkgndRef) : std::nullopt;
    if (!ids)
        return false;
    std::optional<TextRecord> record = reader.next();
    if (!record)
        return true;
    const int start = viewer.pageIndex + 1;
    // The index for the next new page. With page 4 on show, the first record goes to 5 and the
    // loop starts at 6; in an empty book the first record takes page 0 and the loop starts at 1.
    int position = start;
    const bool usesPage = isEmptyBook(viewer);
    const Reference first = usesPage ? findPage(viewer.bookRef, PageBy::Index, viewer.pageIndex)
                                     : insertPage(viewer.bookRef, *background, position++);
    // Only the first record makes fields.
    if (!first
        || (record->size() > ids->size()
            && !makeFields(viewer, layout, std::max(record->size(), layout.widths.size()), *ids))
        || !fillPage(*first, *ids, *record))
        return false;
    for (; (record = reader.next()); position++) {
        if (IsBreakAsked()) {
            // Nobody would find out which records are missing.
            deletePages(viewer, start, position);
            return succeeded(Status::Cancelled);
        }
        const Reference page = insertPage(viewer.bookRef, *background, position);
        if (!page || !fillPage(*page, *ids, *record))
            return false;
    }
    // Only a first page that was inserted has to be gone to.
    return usesPage || ViewerGoToObject(*first, viewer);
}

std::optional<TextRecord> recordOf(VALUE page, const FieldIds& ids)
{
    TextRecord record;
    for (const uint32_t id : ids) {
        const Reference field = findField(page, id);
        const std::optional<ARG> text = field ? storeGet(*field, Property::Text, &environment) : std::nullopt;
        if (!text)
            return std::nullopt;
        // A value that is no string becomes an empty field, so that the later ones keep their
        // places.
        record.emplace_back(isString(valueIn(*text)) ? textOf(&environment, valueIn(*text)) : "");
        // The value from storeGet is freed here, once its text is in the record.
        VALUEfree(&environment, valueIn(*text));
    }
    return record;
}

std::optional<std::string> recordsAsText(const VIEWER& viewer, const RecordLayout& layout, const FieldIds& ids)
{
    const std::optional<ARG> count = storeGet(viewer.bkgndRef, Property::PageCount);
    std::optional<ARG> position;
    std::string text;
    // A number is never less than an empty optional, so a failed count skips the loop and the
    // function returns nothing.
    for (ARG done = 0; done < count; done++) {
        // The first page is found by its background, each later one by the number of the page
        // before it.
        const Reference page = position ? findPage(viewer.bookRef, PageBy::NextOfBackground, *position)
                                        : findPage(viewer.bookRef, PageBy::BackgroundId, viewer.bkgndQuery);
        position = page ? storeSend(*page, StoreMessage::PageNumber) : std::nullopt;
        const std::optional<TextRecord> record = position ? recordOf(*page, ids) : std::nullopt;
        if (!record)
            return std::nullopt;
        text += formatRecord(layout, *record);
    }
    return count ? std::optional(std::move(text)) : std::nullopt;
}

FileResult replaceText(const std::string& file, std::string_view text)
{
    constexpr std::pair<uint32_t, FileResult> reasons[] = {
        // clang-format off
        {ERROR_PATH_NOT_FOUND, FileResult::NoSuchFile}, {ERROR_ACCESS_DENIED, FileResult::ReadOnly},
        {ERROR_WRITE_PROTECT, FileResult::ReadOnly},    {ERROR_SHARING_VIOLATION, FileResult::InUse},
        {ERROR_DISK_FULL, FileResult::DiskFull},        {ERROR_INVALID_NAME, FileResult::BadName},
        // clang-format on
    };
    // A file that still has an open record is not replaced.
    if (findFileRecord(file))
        return FileResult::InUse;
    uint32_t done = 0;
    if (ReplaceFile(file, [&](HANDLE to) { return WriteFile(to, text.data(), uint32_t(text.size()), &done); }))
        return FileResult::Done;
    // Reads the error before another call can change it; codes outside the table become Failed.
    const auto reason = std::ranges::find(reasons, GetLastError(), &std::pair<uint32_t, FileResult>::first);
    return reason != std::end(reasons) ? reason->second : FileResult::Failed;
}

}

bool TextFileImport(const std::string& file, const RecordLayout& layout)
{
    FileRecord opened = 0;
    if (!OpenFileRecord(&opened, file, false))
        return false;
    const AtExit close([&] {
        CloseFileRecord(opened);
        RequestMouseSync();
    });
    std::string text;
    char bytes[4096];
    for (size_t count; (count = readFileBytes(opened, bytes, sizeof bytes)) > 0;)
        text.append(bytes, count);
    // readFileBytes gives 0 at the end and on failure alike, so fileResult tells them apart. It is
    // noted now, before the import makes its many calls; what was read is still imported, and the
    // error is raised after that.
    const bool readFailed = fileResult != FileResult::Done;
    std::u16string wide = TextOfFile(text);
    // Without a Ctrl-Z find gives npos, and min turns that into the full length.
    wide.resize(std::min(wide.find(endOfText), wide.size()));
    RecordReader reader(layout, wide);
    if (!importRecords(currentViewer(), layout, reader))
        return false;
    if (readFailed)
        return raiseError(SeverityNumber, ScriptError::FileFailed), false;
    // A letter that the code page lacks comes out as a question mark, so more of them than before
    // means loss: one lost letter beside one real question mark gives 2 against 1.
    if (std::ranges::count(InCodePage(wide), '?') > std::ranges::count(wide, u'?'))
        raiseError(SeverityNumber, ErrorCode{uint16_t(RuntimeText::LettersMissing)});
    return true;
}

bool TextFileExport(const std::string& file, const RecordLayout& layout)
{
    const VIEWER& viewer = currentViewer();
    const std::optional<FieldIds> ids = recordFieldsOf(viewer.bkgndRef);
    if (!ids)
        return false;
    if (ids->empty())
        return succeeded(Status::NoRecordFields);
    (void)ask(CdbSendUndo, viewer.instance, UndoCommand::Discard);
    // The pages are read before the file is touched, so a failing field leaves the old file alone.
    const std::optional<std::string> text = recordsAsText(viewer, layout, *ids);
    return text && (fileResult = replaceText(file, ForTextFile(*text))) == FileResult::Done;
}

bool transferRecords(const std::string& file, const RecordLayout& layout, TextTransfer direction)
{
    if (file.empty())
        return raiseError(SeverityNumber, ScriptError::NoSuchFile), false;
    const WaitCursor wait;
    // The import and the report below read this shared result, so one left by an earlier call
    // mustn't remain.
    fileResult = FileResult::Done;
    if (direction == TextTransfer::Import ? TextFileImport(file, layout) : TextFileExport(file, layout))
        return true;
    // A script error already tells the reason; only a failure without one is the file's.
    if (!environment.severity)
        ReportFileResult(FileAction::Other, file.c_str());
    return false;
}

bool ImportTextFile(std::string_view file, uint16_t recordType, std::string_view format, TextTransfer direction)
{
    reportOutcome(Outcome::Done);
    const auto layout = parseLayout(RecordForm(recordType), format, direction);
    if (layout && transferRecords(std::string(file), *layout, direction))
        return recordError(), true;  // lost letters stop no script
    // A file in use is told in sysError instead of as a script error, which is therefore reset
    // first.
    if (environment.severity && environment.code == ScriptError::FileInUse) {
        CDBresetPLErr(&environment);
        reportOutcome(Outcome::FileAlreadyOpen);
    }
    return false;
}

}
