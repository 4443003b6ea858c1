// "sort". The compiled statement begins a sort, gives it the keys of each page, has it ordered and applied, and ends
// it.

#include "base/model/pagerequests.h"
#include "base/model/requests.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/dates.h"
#include "base/value/textcompare.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/subject.h"
#include "runtime/language/values.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <numeric>

namespace runtime {
namespace {

enum class KeyKind : uint16_t { Text = 0, Number = 2, Name = 4, Date = 6 };
constexpr uint16_t descendingBit = 1, kindBits = 0xE;
constexpr size_t longestKey = 4055, mostKeyBytes = size_t{256} << 20;

struct Key {
    KeyKind kind;
    bool isDescending;
    bool isValid = false;
    std::string text{};
    double number = 0;  // of a date too
};

struct Sort {
    uint16_t level;                     // of the handler that runs it
    size_t keyBytes;                    // with those of the sorts that wait for it
    std::vector<uint16_t> positions{};  // of the pages, from 0
    std::vector<std::vector<Key>> keys{};
    std::vector<uint16_t> order{};
};

// A key may call a handler that sorts. Scripts know a sort by its place here, from 1.
std::vector<Sort> sorts;

Sort* sortOf(uint32_t number) { return number >= 1 && number <= sorts.size() ? &sorts[number - 1] : nullptr; }

uint32_t create(uint16_t, uint16_t, uint16_t)
{
    if (!currentViewer().onPage)
        return raiseError(SeverityNumber, ScriptError::SortInBackground), 0;
    // Those whose script has ended in an error.
    while (!sorts.empty() && sorts.back().level >= environment.frame)
        sorts.pop_back();
    sorts.push_back({uint16_t(environment.frame), sorts.empty() ? 0 : sorts.back().keyBytes});
    return uint32_t(sorts.size());
}

void release(uint32_t number)
{
    if (sortOf(number))
        sorts.resize(number - 1);
}

// The text of the first record field on the page's background.
const char* defaultKey(VALUE value, uint32_t)
{
    const Subject page(value);
    const Result<Reference> background = askReference(CdbParentVALUE, page.reference);
    ListedObject first;
    if (!background || !storeSend(**background, StoreMessage::LayerListClass, 1, &first).value_or(0))
        return nullptr;
    VALUE field;
    if (!VALUEnewGRAPHIC(&environment, &field, page.reference, ObjectClass::RecordField, ObjectBy::Id, first.id))
        return nullptr;
    return textOf(&environment, getByText(textValue("text"), field)).data();
}

Key keyOf(uint16_t flags, std::string_view given)
{
    Key key{KeyKind(flags & kindBits), (flags & descendingBit) != 0};
    std::string text(given.substr(0, longestKey));
    if (text.empty())
        return key;
    const ErrorsOff quietly;
    if (key.kind == KeyKind::Number) {
        key.isValid = NumberFromText(&key.number, text.c_str(), nullptr);
    } else if (key.kind == KeyKind::Date) {
        if (environment.dateFormat == noValue)
            VALUELoadIntlPkt(&environment);
        const std::string picture(textOf(&environment, environment.dateFormat));
        DateRecord date;
        key.isValid = PSTRtoDATEwithFmt(&environment, &date, text.c_str(), picture.c_str());
        key.number = date.year << 16 | date.month << 8 | date.day;
    } else {
        key.isValid = true;
        key.text = std::move(text);
    }
    return key;
}

void addKey(uint16_t flags, std::string_view text, uint32_t number, uint16_t, uint16_t pageNumber)
{
    Sort* sort = sortOf(number);
    if (!sort)
        return;
    if (const auto position = uint16_t(pageNumber - 1); sort->positions.empty() || sort->positions.back() != position) {
        sort->positions.push_back(position);
        sort->keys.emplace_back();
    }
    const Key& key = sort->keys.back().emplace_back(keyOf(flags, text));
    sort->keyBytes += sizeof key + key.text.size();
    if (sort->keyBytes > mostKeyBytes) {
        release(number);  // its script may go on, and with it the loop that brings the keys
        raiseError(SeverityNumber, ScriptError::NoMemory);
    }
}

// A key that is empty or can't be read comes last in both directions.
int compare(const Key& a, const Key& b)
{
    if (!a.isValid || !b.isValid)
        return b.isValid - a.isValid;
    const int order = a.kind == KeyKind::Text ? lstrcmpi(a.text, b.text)
        : a.kind == KeyKind::Name             ? CompareAsNAME(a.text.c_str(), b.text.c_str())
                                              : (a.number > b.number) - (a.number < b.number);
    return a.isDescending ? -order : order;
}

// Books may count on the order that equal pages get from just this Shell sort.
uint32_t order(uint32_t number)
{
    Sort* sort = sortOf(number);
    if (!sort)
        return number;
    const auto isBefore = [&](uint16_t a, uint16_t b) {
        endIfUserWants();
        return std::ranges::lexicographical_compare(sort->keys[a], sort->keys[b],
                                                    [](const Key& x, const Key& y) { return compare(x, y) < 0; });
    };
    std::vector<uint16_t>& pages = sort->order;
    pages.resize(sort->keys.size());
    std::iota(pages.begin(), pages.end(), 0);
    if (std::ranges::is_sorted(pages, isBefore))
        return number;
    size_t gap = 1;
    while (3 * gap + 1 <= pages.size())
        gap = 3 * gap + 1;
    for (; gap > 0; gap /= 3)
        for (size_t next = gap; next < pages.size(); next++)
            for (size_t at = next; at >= gap && isBefore(pages[at], pages[at - gap]); at -= gap)
                std::swap(pages[at], pages[at - gap]);
    return number;
}

uint32_t apply(uint32_t number)
{
    if (const Sort* sort = sortOf(number); sort && !sort->order.empty()) {
        // The viewers hear of it, and may run scripts.
        const std::vector<uint16_t> positions = sort->positions, newOrder = sort->order;
        const PageOrder request{positions, newOrder};
        storeSend(environment.currentBook, StoreMessage::ReorderPages, 0, &request);
    }
    return number;
}

}

BUILTIN(SortCreate, create)
BUILTIN(SortDefaultKey, defaultKey)
BUILTIN(SortAddKey, addKey)
BUILTIN(SortPages, order)
BUILTIN(SortApply, apply)
BUILTIN(SortFree, release)

}
