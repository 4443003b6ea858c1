// Code pages: bytes to UTF-16 and back. And the errors of the kernel as numbers
// of the layer.

#include "platform/inner/wide.h"

#include "platform/codepage.h"
#include "platform/inner/letters.h"
#include "platform/text.h"

#include <QString>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <iconv.h>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace platform {
namespace {

// Converts text between the bytes of a code page, UTF-16 and UTF-8, and turns errno values into
// error numbers of the layer. The tables of a page are filled from iconv at its first use, kept by
// loadPage, and then just read by widen and narrow. systemPage chooses between the page set with
// UseCodePage and the one of the settings, so the same bytes can read differently once UseCodePage
// has run. Where a page lacks a character, InCodePage tries near letters and spellings before
// narrow falls back to a question mark.
constexpr uint32_t westernPage = 1252;
constexpr uint32_t knownPages[] = {874,         932,  936,  949,  950,  1250, 1251,
                                   westernPage, 1253, 1254, 1255, 1256, 1257, 1258};

// Filled by makePage and afterwards shared as const, so that threads can read it without a lock. A
// character of two bytes has the code first << 8 | second, which is also its index in pairs. The
// table bytes has an entry for every char16_t, hence no lookup needs a check of its range.
struct CodePage {
    uint32_t number = westernPage;
    std::array<char16_t, 256> wide{};                            // of single bytes
    std::array<bool, 256> lead{};                                // begins a character of two bytes
    std::vector<char16_t> pairs;                                 // of those, by both bytes; empty without lead bytes
    std::vector<uint16_t> bytes = std::vector<uint16_t>(65536);  // and back; 0: none

    // The first code for a character wins. If several codes stand for the same one, the order of
    // the calls in makePage decides which is written back.
    void add(uint32_t code, char16_t character)
    {
        if (bytes[character] == 0)
            bytes[character] = uint16_t(code);
    }
};

// Indexed by byte - 128. Entries such as 0x81 repeat the byte itself, so that it survives the way
// to UTF-16 and back.
constexpr char16_t from128To159[] = {
    0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x8D,   0x017D, 0x8F,   0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178,
};

void makeWestern(CodePage& page)
{
    for (uint32_t c = 0; c < 256; c++)
        page.wide[c] = c >= 128 && c < 160 ? from128To159[c - 128] : char16_t(c);
}

// The character that some bytes stand for; -1: they are the beginning of one,
// -2: none.
int convert(iconv_t converter, const char* bytes, size_t length)
{
    // Filled by iconv as raw UTF-16LE, which matches char16_t in memory on a little-endian
    // machine.
    char16_t result[4] = {};
    char* from = const_cast<char*>(bytes);
    char* to = reinterpret_cast<char*>(result);
    size_t room = sizeof result;
    // Back to the initial state: a letter held back or a failure from the previous call must not
    // reach this result.
    iconv(converter, nullptr, nullptr, nullptr, nullptr);
    // EINVAL means that the input ended within a character, which is how makeOther recognises lead
    // bytes. Other failures mean that the bytes stand for nothing.
    if (iconv(converter, &from, &length, &to, &room) == size_t(-1))
        return errno == EINVAL ? -1 : -2;
    iconv(converter, nullptr, nullptr, &to, &room);  // a letter that could still get an accent has been kept back
    // Exactly one unit must have been written, leaving 6 of the 8 bytes. A result of two units has
    // no place in the tables and counts as none.
    return room == sizeof result - 2 ? result[0] : -2;
}

bool makeOther(CodePage& page, uint32_t number)
{
    // The byte order is named because plain "UTF-16" would put a byte order mark before the
    // result.
    const iconv_t converter = iconv_open("UTF-16LE", ("CP" + std::to_string(number)).c_str());
    if (converter == iconv_t(-1))
        return false;
    for (uint32_t c = 0; c < 256; c++) {
        const char first = char(c);
        const int character = convert(converter, &first, 1);
        // A lead byte gets an entry in wide as well, which widen uses when no second byte follows.
        // An unassigned byte from 160 on goes to the private use area: 0xA0 becomes 0xF7A0.
        page.lead[c] = character == -1;
        // A byte that stands for nothing keeps a character of its own, so that it comes back.
        page.wide[c] = char16_t(character >= 0 ? character : c < 160 ? c : 0xF700 + c);
        // The loop does nothing for other bytes, so pairs stays empty in a page without lead
        // bytes. Both failures of convert become 0, the mark for no character.
        for (uint32_t second = 1; page.lead[c] && second < 256; second++) {
            const char both[] = {first, char(second)};
            page.pairs.resize(65536);
            page.pairs[c << 8 | second] = char16_t(std::max(0, convert(converter, both, 2)));
        }
    }
    iconv_close(converter);
    return true;
}

// If iconv doesn't know the page, it becomes the western one and number stays 1252; GetACP then
// reports what is really in use.
std::unique_ptr<CodePage> makePage(uint32_t number)
{
    auto page = std::make_unique<CodePage>();
    if (number != westernPage && makeOther(*page, number))
        page->number = number;
    else
        makeWestern(*page);
    // Byte 0 is left out, since code 0 means none; narrow handles the zero character itself.
    // Single bytes go first and so win over pairs for the same character.
    for (uint32_t c = 1; c < 256; c++)
        page->add(c, page->wide[c]);
    for (uint32_t pair = 0; pair < page->pairs.size(); pair++)
        if (page->pairs[pair])
            page->add(pair, page->pairs[pair]);
    return page;
}

bool isKnown(uint32_t number) { return std::ranges::find(knownPages, number) != std::end(knownPages); }

// The lock covers the building too, so that two threads don't fill the same page. Pages are never
// removed and each lies behind its own pointer, so the reference stays valid after the lock is
// released.
const CodePage& loadPage(uint32_t number)
{
    static std::mutex lock;
    static std::map<uint32_t, std::unique_ptr<CodePage>> pages;
    std::lock_guard hold(lock);
    auto& page = pages[number];
    if (!page)
        page = makePage(number);
    return *page;
}

// Read once, so a later change of the setting has no effect and the message appears at most once.
// 0 means that no usable page is given.
uint32_t pageInSettings()
{
    static const uint32_t number = [] {
        const std::string text = LayerSetting("Text", "CodePage", "");
        const auto given = uint32_t(IntegerOfText(text));
        if (isKnown(given))
            return given;
        if (!text.empty())
            std::fprintf(stderr, "platform.ini: CodePage=%s is none that texts can have.\n", text.c_str());
        return 0u;
    }();
    return number;
}

// Null: that of the settings.
std::atomic<const CodePage*> pageOfBook;

// The acquiring load pairs with the store in UseCodePage: whoever sees the pointer also sees the
// filled tables. The usual page is settled at the first call that finds no page of a book.
const CodePage& systemPage()
{
    if (const CodePage* const page = pageOfBook.load(std::memory_order_acquire))
        return *page;
    static const CodePage& usual = loadPage(CodePageOfOlderBooks());
    return usual;
}

// The conversion functions below deal with CP_UTF8 before they come here. Other numbers aren't
// compared with knownPages; one that iconv can't open gives the western tables.
const CodePage& pageOf(uint32_t number)
{
    return number < 4 ? systemPage() : loadPage(number);  // the system's, under its four names
}

std::u16string widen(const CodePage& page, std::string_view bytes)
{
    std::u16string text;
    text.reserve(bytes.size());
    for (size_t i = 0; i < bytes.size(); i++) {
        const uint8_t c = uint8_t(bytes[i]);
        // A pair without a character uses up both bytes and gives one question mark. A lead byte
        // at the very end is read as a single byte.
        if (page.lead[c] && i + 1 < bytes.size()) {
            const char16_t character = page.pairs[c << 8 | uint8_t(bytes[++i])];
            text += character ? character : u'?';
        } else {
            text += page.wide[c];
        }
    }
    return text;
}

bool isHigh(char16_t c) { return (c & 0xFC00) == 0xD800; }
bool isLow(char16_t c) { return (c & 0xFC00) == 0xDC00; }

std::string narrow(const CodePage& page, std::u16string_view text)
{
    std::string bytes;
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); i++) {
        const uint16_t code = page.bytes[text[i]];
        // The zero character has code 0 as well but is valid, and passes as a zero byte. A
        // surrogate pair is one character and gives one question mark, not two.
        if (code == 0 && text[i] != 0) {
            bytes += '?';
            if (isHigh(text[i]) && i + 1 < text.size() && isLow(text[i + 1]))
                i++;
            continue;
        }
        // The lead byte comes first: in page 932, U+3042 has the code 0x82A0 and is written as 82
        // A0.
        if (code > 255)
            bytes += char(code >> 8);
        bytes += char(code);
    }
    return bytes;
}

// "≤" as "<=", "ﬁ" as "fi". What has no other form stays.
std::u16string spelledOut(char16_t character)
{
    const QChar sign(character);
    // Letters, marks and surrogates skip the transliteration and just get the compatibility form
    // below, which is how "ﬁ" becomes "fi".
    if (!sign.isLetter() && !sign.isMark() && !sign.isSurrogate()) {
        char spelled[16] = {};
        char* from = reinterpret_cast<char*>(&character);
        char* to = spelled;
        // One byte less than the buffer, so that the text ends in a zero for fromLatin1.
        size_t length = sizeof character, room = sizeof spelled - 1;
        // Each language has spellings of its own.
        static const locale_t noLanguage = newlocale(LC_ALL_MASK, "C", nullptr);
        // Changes the locale of this thread alone, and has to be put back before returning. The
        // converter is opened under it too, and is kept per thread because a converter has state.
        const locale_t before = uselocale(noLanguage);
        static thread_local const iconv_t speller = iconv_open("ASCII//TRANSLIT", "UTF-16LE");
        const bool isDone = iconv(speller, &from, &length, &to, &room) != size_t(-1);
        uselocale(before);
        const QString form = QString::fromLatin1(spelled);
        // A lone question mark is the sign that no spelling was found. A form of one character
        // isn't trimmed, or a special space spelled as a plain blank would vanish.
        if (isDone && form != "?")
            return (form.size() > 1 ? form.trimmed() : form).toStdU16String();  // " 2/3 "
    }
    // Measures are written with either.
    constexpr char16_t mu = 0x03BC, micro = 0x00B5, minutes = 0x2032;
    // The compatibility form turns even the micro sign U+00B5 into the Greek mu, so the
    // replacement has to come after it.
    return QString(sign)
        .normalized(QString::NormalizationForm_KC)
        .replace(mu, micro)
        .replace(minutes, '\'')
        .toStdU16String();
}

std::string toUtf8(std::u16string_view text)
{
    std::string bytes;
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); i++) {
        uint32_t c = text[i];
        // Joins a surrogate pair: D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. A surrogate
        // without its partner becomes U+FFFD.
        if (isHigh(text[i]) && i + 1 < text.size() && isLow(text[i + 1]))
            c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
        else if (isHigh(text[i]) || isLow(text[i]))
            c = 0xFFFD;
        if (c < 0x80) {
            bytes += char(c);
            continue;
        }
        const int more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
        // The shift leaves C0, E0 or F0 in the low byte for 1, 2 or 3 further bytes. U+20AC has
        // two and becomes E2 82 AC.
        bytes += char((0xF00 >> (more + 1)) | c >> 6 * more);
        for (int k = more - 1; k >= 0; k--)
            bytes += char(0x80 | (c >> 6 * k & 0x3F));
    }
    return bytes;
}

std::u16string fromUtf8(std::string_view bytes)
{
    std::u16string text;
    text.reserve(bytes.size());
    for (size_t i = 0; i < bytes.size();) {
        const uint8_t first = uint8_t(bytes[i++]);
        if (first < 0x80) {
            text += char16_t(first);
            continue;
        }
        const int more = first >= 0xF0 && first < 0xF5 ? 3 : first >= 0xE0 ? 2 : 1;
        uint32_t c = first & (0x3F >> more);
        int read = 0;
        // A byte that can't begin a sequence reads nothing further and so fails the check below. A
        // sequence cut short ends before the byte that doesn't belong to it, which is then read
        // afresh.
        while (first >= 0xC2 && first < 0xF5 && read < more && i < bytes.size() && (bytes[i] & 0xC0) == 0x80) {
            c = c << 6 | (bytes[i++] & 0x3F);
            read++;
        }
        // Smallest value for each number of further bytes. It rejects forms longer than needed,
        // such as E0 80 80, whose value 0 lies below 0x800.
        constexpr uint32_t least[] = {0, 0x80, 0x800, 0x10000};
        if (read != more || c < least[more] || c > 0x10FFFF || (c >= 0xD800 && c < 0xE000))
            c = 0xFFFD;
        if (c >= 0x10000) {
            // 0xD7C0 is 0xD800 - 0x40, which takes off the 0x10000 in the same step: 0x1F600 >> 10
            // is 0x7D and gives D83D.
            text += char16_t(0xD7C0 + (c >> 10));
            text += char16_t(0xDC00 | (c & 0x3FF));
        } else {
            text += char16_t(c);
        }
    }
    return text;
}

// Letters that only a newer table of characters tells apart from those of the code pages.
constexpr std::pair<char16_t, char16_t> nearLetters[] = {
    {u'Ș', u'Ş'},           {u'ș', u'ş'}, {u'Ț', u'Ţ'}, {u'ț', u'ţ'},  // Romanian, with a comma or a cedilla
    {u'Ѐ', u'Е'},           {u'ѐ', u'е'}, {u'Ѝ', u'И'}, {u'ѝ', u'и'},  // Bulgarian and Macedonian
    {u'\u02BC', u'\''},                                                // Ukrainian
    {u'\u0387', u'\u00B7'},                                            // Greek
};

bool isAccentApart(char16_t c) { return c >= 0x0300 && c < 0x0370; }

// Some systems write an accent apart from its letter. Hardly any page has a byte for it.
bool hasForeignAccent(const CodePage& page, std::u16string_view text)
{
    // An accent that the page has a byte for, as 1258 does for some, doesn't count; such text is
    // left as it is.
    return std::ranges::any_of(text, [&](char16_t c) { return isAccentApart(c) && page.bytes[c] == 0; });
}

std::u16string withAccentsInLetters(std::u16string_view text)
{
    return QString::fromUtf16(text.data(), qsizetype(text.size()))
        .normalized(QString::NormalizationForm_C)
        .toStdU16String();
}

// With the letters that the page has in place of those that it nearly has.
std::u16string inNearLetters(const CodePage& page, std::u16string_view text)
{
    std::u16string result;
    // Joining comes first, so that "e" with U+0301 becomes "é"; what still stands apart after that
    // is dropped below.
    for (char16_t c : hasForeignAccent(page, text) ? withAccentsInLetters(text) : std::u16string(text)) {
        if (page.bytes[c] == 0) {
            if (isAccentApart(c))
                continue;  // dictionaries mark the stress of any letter
            const auto near = std::ranges::find(nearLetters, c, &std::pair<char16_t, char16_t>::first);
            // Replaced only if the page has the substitute: Ș becomes Ş in page 1250. Otherwise
            // the character stays, for the caller to deal with.
            if (near != std::end(nearLetters) && page.bytes[near->second])
                c = near->second;
        }
        result += c;
    }
    return result;
}

// Copies a converted text as the two functions below answer it.
template<class Text, class Unit> int handOver(const Text& text, Unit* to, int size)
{
    // Size 0 asks for the length needed, and to may then be null. Sizes count units of the result,
    // not bytes; a text that doesn't fit is not copied in part.
    if (size == 0)
        return int(text.size());
    if (!to || size < 0 || text.size() > size_t(size)) {
        SetLastError(to ? ERROR_INSUFFICIENT_BUFFER : ERROR_INVALID_PARAMETER);
        return 0;
    }
    std::memcpy(to, text.data(), text.size() * sizeof(Unit));
    return int(text.size());
}

}

std::u16string Wide(std::string_view bytes) { return widen(systemPage(), bytes); }

std::string Bytes(std::u16string_view text)
{
    const CodePage& page = systemPage();
    return hasForeignAccent(page, text) ? narrow(page, withAccentsInLetters(text)) : narrow(page, text);
}

std::string Utf8(std::string_view bytes) { return toUtf8(Wide(bytes)); }

std::string FromUtf8(std::string_view text) { return Bytes(fromUtf8(text)); }

static constexpr std::string_view utf8Mark = "\xEF\xBB\xBF";
static constexpr char16_t unreadable = 0xFFFD;

std::string InCodePage(std::u16string_view given)
{
    // Both lists must keep the same order, as the place in the first picks the character from the
    // second.
    constexpr std::u16string_view raised = u"⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻ⁿ", plain = u"0123456789+-n";
    const CodePage& page = systemPage();
    const auto isHeld = [&](char16_t c) { return page.bytes[c] || c == 0; };
    const auto isDigit = [](char16_t c) { return c >= '0' && c <= '9'; };
    const std::u16string near = inNearLetters(page, given);
    const std::u16string_view text = near;
    std::unordered_map<char16_t, std::u16string> spellings;
    std::u16string spelled;
    spelled.reserve(text.size());
    for (size_t i = 0; i < text.size(); i++) {
        // The end of a run of raised characters. For another character the run is empty and the
        // next test passes over it; for a run up to the end of the text, substr cuts the excess
        // length.
        const size_t end = text[i] < 0x80 ? i : text.find_first_not_of(raised, i);
        const std::u16string_view power = text.substr(i, end - i);
        // One missing character changes the whole run: with page 1252, "10²" stays, but "10²⁶"
        // becomes "10^26" because ⁶ has no byte.
        if (!std::ranges::all_of(power, isHeld)) {
            spelled += u'^';  // 10⁶ isn't 106
            for (const char16_t c : power)
                spelled += plain[raised.find(c)];
            i += power.size() - 1;
        } else if (isHeld(text[i])) {
            spelled += text[i];
        } else {
            // Each foreign character is spelled once per call and then looked up, as spelling goes
            // through iconv or normalization.
            const auto [known, isNew] = spellings.try_emplace(text[i]);
            if (isNew)
                known->second = spelledOut(text[i]);
            const std::u16string& form = known->second;
            if (form.size() > 1 && isDigit(form[0]) && !spelled.empty() && isDigit(spelled.back()))
                spelled += u' ';  // 1⅔ isn't 12/3
            // A spelling that the page can't hold in full is dropped for the character itself,
            // which becomes a question mark in Bytes.
            spelled += std::ranges::all_of(form, isHeld) ? form : std::u16string(1, text[i]);
        }
    }
    return Bytes(spelled);
}

// What a spreadsheet calls Unicode text; empty: something else.
static std::u16string textOfUtf16(std::string_view bytes)
{
    const bool isLittle = bytes.starts_with("\xFF\xFE");
    std::u16string text;
    // Starts behind the mark; without one the loop doesn't run. An odd byte at the end is ignored.
    for (size_t i = 2; (isLittle || bytes.starts_with("\xFE\xFF")) && i + 1 < bytes.size(); i += 2)
        text += char16_t(uint8_t(bytes[i + isLittle]) << 8 | uint8_t(bytes[i + !isLittle]));
    return text;
}

// The order matters: nearly any bytes can be read in a code page, while text of a code page beyond
// ASCII is seldom valid UTF-8. One U+FFFD is enough to read the whole file in the system page
// instead.
std::u16string TextOfFile(std::string_view bytes)
{
    if (std::u16string text = textOfUtf16(bytes); !text.empty())
        return text;
    const std::u16string text = fromUtf8(bytes.substr(bytes.starts_with(utf8Mark) ? utf8Mark.size() : 0));
    return text.find(unreadable) == text.npos ? text : Wide(bytes);
}

std::string InCodePage(std::string_view textOfFile) { return InCodePage(TextOfFile(textOfFile)); }

std::string InCodePage(uint32_t itsPage, std::string_view text)
{
    // Text of an unknown page, or of the one in use, comes back byte for byte, without near
    // letters or spellings.
    return itsPage == GetACP() || !isKnown(itsPage) ? std::string(text) : InCodePage(widen(loadPage(itsPage), text));
}

std::string WithNearLetters(std::string_view utf8)
{
    const std::u16string text = fromUtf8(utf8);
    // Text that isn't valid UTF-8 is returned untouched, since converting it would replace its
    // broken bytes.
    return text.find(unreadable) == text.npos ? toUtf8(inNearLetters(systemPage(), text)) : std::string(utf8);
}

// ASCII reads the same either way and gets no mark. With the mark, TextOfFile tries UTF-8 and
// strips it again.
std::string ForTextFile(std::string_view text)
{
    const bool isAscii = std::ranges::none_of(text, [](char c) { return c & 0x80; });
    return isAscii ? std::string(text) : std::string(utf8Mark) + Utf8(text);
}

uint32_t GetACP() { return systemPage().number; }

// 0 also once UseCodePage has set a page, since the settings then no longer decide.
uint32_t CodePageOfSettings() { return pageOfBook ? 0 : pageInSettings(); }

uint32_t CodePageOfOlderBooks() { return pageInSettings() ? pageInSettings() : westernPage; }

uint32_t CodePageForNewBooks() { return pageInSettings() ? pageInSettings() : pageOfLanguage(); }

bool UseCodePage(uint32_t number)
{
    if (!isKnown(number))
        return false;
    // The tables are complete before the pointer is stored. References to the former page stay
    // valid, as loadPage keeps it.
    pageOfBook = &loadPage(number);
    forgetPageLetters();
    return true;
}

bool IsDBCSLeadByte(uint8_t byte) { return byte >= 0x80 && systemPage().lead[byte]; }

int MultiByteToWideChar(uint32_t codePage, uint32_t, const char* bytes, int length, char16_t* wide, int size)
{
    if (!bytes || length == 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    // A negative length means a text up to its zero, which is converted and counted too: "ab"
    // gives 3.
    const std::string_view text(bytes, length < 0 ? std::strlen(bytes) + 1 : size_t(length));
    return handOver(codePage == CP_UTF8 ? fromUtf8(text) : widen(pageOf(codePage), text), wide, size);
}

int WideCharToMultiByte(uint32_t codePage, uint32_t, const char16_t* wide, int length, char* bytes, int size)
{
    if (!wide || length == 0) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const std::u16string_view text(wide, length < 0 ? std::char_traits<char16_t>::length(wide) + 1 : size_t(length));
    return handOver(codePage == CP_UTF8 ? toUtf8(text) : narrow(pageOf(codePage), text), bytes, size);
}

bool OemToChar(const char* from, char* to)
{
    if (!from || !to)
        return false;
    // The bytes stay the same, as pageOf also treats both pages as one. The two places may overlap
    // or be equal.
    std::memmove(to, from, std::strlen(from) + 1);
    return true;
}

uint32_t ErrorOf(int errnoValue)
{
    switch (errnoValue) {
    case ENOENT:
        return ERROR_FILE_NOT_FOUND;
    case ENOTDIR:
        return ERROR_PATH_NOT_FOUND;
    case EMFILE:
    case ENFILE:
        return ERROR_TOO_MANY_OPEN_FILES;
    case ENOMEM:
        return ERROR_NOT_ENOUGH_MEMORY;
    case EXDEV:
        return ERROR_NOT_SAME_DEVICE;
    case EROFS:
        return ERROR_WRITE_PROTECT;
    case EEXIST:
        return ERROR_ALREADY_EXISTS;
    case EINVAL:
        return ERROR_INVALID_PARAMETER;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
        return ERROR_DISK_FULL;
    case ENOTEMPTY:
        return ERROR_DIR_NOT_EMPTY;
    case ENAMETOOLONG:
        return ERROR_FILENAME_EXCED_RANGE;
    case ENOTSUP:
        return ERROR_NOT_SUPPORTED;
    }
    // Covers EACCES and EPERM, and whatever has no number of its own above.
    return ERROR_ACCESS_DENIED;
}

}
