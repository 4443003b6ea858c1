// The tables of letters. That of code page 1252 is written down, for books hold what was sorted with it. Those of other
// pages are made of it and of what Unicode knows: a character that 1252 has too keeps its place, a letter with an
// accent stands by its plain one, and other alphabets follow in their own order.

#include "platform/inner/letters.h"

#include "platform/codepage.h"
#include "platform/inner/wide.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <QLocale>
#include <QString>

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>

namespace platform {
namespace {

struct WesternCases : Letters {
    constexpr WesternCases()
    {
        for (int c = 0xC0; c <= 0xDE; c++)
            if (c != 0xD7)
                pair(c, c + 32);
        pair(0x8A, 0x9A);
        pair(0x8C, 0x9C);
        pair(0x8E, 0x9E);
        pair(0x9F, 0xFF);
    }
};
constexpr WesternCases westernCases;

struct Weights {
    std::array<Weight, 256> of{};
    uint8_t next = 1;

    constexpr void single(std::string_view characters)
    {
        for (const char c : characters)
            of[uint8_t(c)].letter = next++;
    }

    // A letter and its accented forms, in lower case.
    constexpr void letter(std::string_view forms)
    {
        for (size_t i = 0; i < forms.size(); i++) {
            const char capital = westernCases.upper[uint8_t(forms[i])];
            of[uint8_t(capital)] = {next, uint8_t(i), 1};
            of[uint8_t(forms[i])] = {next, uint8_t(i)};
        }
        next++;
    }

    constexpr void two(char small, char first, char second)
    {
        const char capital = westernCases.upper[uint8_t(small)];
        of[uint8_t(capital)] = {of[uint8_t(first)].letter, 20, 1, of[uint8_t(second)].letter};
        of[uint8_t(small)] = {of[uint8_t(first)].letter, 20, 0, of[uint8_t(second)].letter};
    }

    constexpr Weights()
    {
        for (int c = 1; c < 32; c++)
            of[c].letter = next++;
        single("\x7F\x81\x8D\x8F\x90\x9D");
        letter(" \xA0");
        single("!\"#$%&()*,./:;?@[\\]^_`{|}~");
        single("\xA1\xA6\xA8\xAF\xB4\xB8\xBF\x88\x98\x91\x92\x82\x93\x94\x84\x8B\x9B\x96\x97");
        single("\xA2\xA3\xA4\xA5\x80+<=>\xB1\xAB\xBB\xD7\xF7\xA7\xA9\xAC\xAE\xB0\xB5\xB6\xB7\x95\x85\x86\x87\x89\x99");
        single("\xBC\xBD\xBE");
        single("0");
        letter("1\xB9");
        letter("2\xB2");
        letter("3\xB3");
        single("456789");
        letter("a\xE1\xE0\xE2\xE5\xE4\xE3\xAA");
        letter("b");
        letter("c\xE7");
        letter("d\xF0");
        letter("e\xE9\xE8\xEA\xEB");
        letter("f\x83");
        letter("g");
        letter("h");
        letter("i\xED\xEC\xEE\xEF");
        for (const char* c = "jklm"; *c; c++)
            letter({c, 1});
        letter("n\xF1");
        letter("o\xF3\xF2\xF4\xF6\xF5\xF8\xBA");
        for (const char* c = "pqr"; *c; c++)
            letter({c, 1});
        letter("s\x9A");
        letter("t");
        letter("u\xFA\xF9\xFB\xFC");
        for (const char* c = "vwx"; *c; c++)
            letter({c, 1});
        letter("y\xFD\xFF");
        letter("z\x9E");
        two('\xE6', 'a', 'e');
        two('\x9C', 'o', 'e');
        two('\xDF', 's', 's');
        two('\xFE', 't', 'h');
    }
};
constexpr Weights westernWeights;
static_assert([] {
    for (int c = 1; c < 256; c++)
        if ((westernWeights.of[c].letter == 0) != (c == '-' || c == '\'' || c == 0xAD))
            return false;
    return true;
}());

PageLetters westernLetters()
{
    PageLetters page{.cases = westernCases,
                     .written = westernCases,
                     .compared = {.letter = westernCases.lower, .forms = {}},
                     .altKeys = westernCases.lower,
                     .weights = westernWeights.of,
                     .names = characterTable};
    page.compared.forms.fill(1);
    return page;
}

// Letters in the order of their alphabet where Unicode has another one.
constexpr std::u16string_view cyrillic = u"абвгґдђеєжзѕиіїйјклљмнњопрстћуфхцчџшщъыьэюя";

struct PageMaker {
    PageLetters page = westernLetters();
    std::array<char16_t, 256> wide{};  // 0: the first byte of two

    PageMaker()
    {
        for (int c = 128; c < 256; c++)
            if (!IsDBCSLeadByte(uint8_t(c)))
                wide[size_t(c)] = Wide(std::string(1, char(c)))[0];
        makeCases();
        makeCompared();
        makeAltKeys();
        makeNames();
        makeWeights();
    }

    // 256 and more: the page doesn't have it.
    int byteOf(char16_t character) const
    {
        return character < 128 ? character : int(std::find(wide.begin() + 128, wide.end(), character) - wide.begin());
    }

    // The i of Turkish has a dot in both cases, and another letter has none.
    bool hasTwoI() const { return byteOf(u'ı') < 256; }

    // 0: code page 1252 doesn't have it.
    static uint8_t westernOf(char16_t character)
    {
        char byte = 0;
        WideCharToMultiByte(1252, 0, &character, 1, &byte, 1);
        return byte == '?' ? 0 : uint8_t(byte);
    }

    void makeCases()
    {
        page.cases = {};
        for (int c = 128; c < 256; c++) {
            const QChar character(wide[size_t(c)]);
            if (character.isNull())
                continue;
            if (const int lower = byteOf(character.toLower().unicode()); lower < 256)
                page.cases.lower[size_t(c)] = char(lower);
            if (const int upper = byteOf(character.toUpper().unicode()); upper < 256)
                page.cases.upper[size_t(c)] = char(upper);
        }
        page.written = page.cases;
        if (hasTwoI()) {
            page.written.pair(byteOf(u'İ'), 'i');
            page.written.pair('I', byteOf(u'ı'));
        }
    }

    // By the capital: ς has that of σ, and ı that of i.
    char commonCase(size_t c) const
    {
        return page.cases.lower[uint8_t(page.cases.upper[uint8_t(page.written.lower[c])])];
    }

    void makeCompared()
    {
        for (size_t c = 0; c < 256; c++) {
            page.compared.letter[c] = commonCase(c);
            page.compared.forms[c] = 1;
            const QChar character(wide[c]);
            if (character.script() != QChar::Script_Greek || !character.isLetter())
                continue;
            page.compared.letter[c] = char(byteOf(plainLetter(wide[c])));
            const QString parts = QString(character).normalized(QString::NormalizationForm_D);
            const int accents = parts.contains(QChar(0x301)) | parts.contains(QChar(0x308)) << 1;
            page.compared.forms[c] = uint8_t(1 << accents);
            for (int more = 0; character.isUpper() && more < 4; more++)
                if ((accents & more) == accents)
                    page.compared.forms[c] |= uint8_t(1 << more);
        }
    }

    void makeAltKeys()
    {
        page.altKeys = page.compared.letter;
        if (hasTwoI())
            page.altKeys['I'] = page.altKeys[size_t(byteOf(u'ı'))] = char(byteOf(u'ı'));
    }

    void makeNames()
    {
        for (size_t c = 128; c < 256; c++) {
            const QChar character(wide[c]);
            const bool isInNames = character.isLetter() || character.isMark();
            // Scripts have "kır" and "kir".
            const char folded = uint8_t(commonCase(c)) < 128 ? page.written.lower[c] : commonCase(c);
            page.names[c] = {uint8_t(isInNames * CharacterInfo::Letter), uint8_t(folded)};
        }
    }

    void makeWeights()
    {
        // First where the plain letters stand that 1252 doesn't have.
        const auto orderOf = [](char16_t letter) {
            const size_t place = cyrillic.find(letter);
            return place == cyrillic.npos ? char16_t(letter) : char16_t(0x400 + place);
        };
        std::map<char16_t, uint16_t> places;
        for (const char16_t character : wide)
            if (QChar(character).isLetter() && plainLetter(character) >= 128)
                places[orderOf(plainLetter(character))] = 0;
        uint16_t next = westernWeights.next;
        for (auto& [letter, place] : places)
            place = next++;

        for (size_t c = 128; c < 256; c++) {
            const char16_t plain = plainLetter(wide[c]);
            const uint8_t small = page.names[c].folded;
            const bool isCapital = page.written.lower[c] != char(c);
            if (const uint8_t western = westernOf(wide[c]))
                page.weights[c] = westernWeights.of[western];
            else if (!QChar(wide[c]).isLetter())
                page.weights[c] = {next++};
            else
                page.weights[c] = {plain < 128 ? westernWeights.of[plain].letter : places[orderOf(plain)],
                                   // Behind the accents of 1252.
                                   uint8_t(small == byteOf(plain) ? 0 : small - 96), isCapital};
        }
    }
};

// Null: to be found.
std::atomic<const PageLetters*> lettersInUse;

const PageLetters& findPageLetters()
{
    static std::mutex lock;
    static std::map<uint32_t, std::unique_ptr<PageLetters>> pages;
    std::lock_guard hold(lock);
    const uint32_t number = GetACP();
    auto& page = pages[number];
    if (!page)
        page = std::make_unique<PageLetters>(number == 1252 ? westernLetters() : PageMaker().page);
    lettersInUse.store(page.get(), std::memory_order_release);
    return *page;
}

}

constexpr std::array<Weight, 128> makeAsciiWeights()
{
    std::array<Weight, 128> first;
    std::copy_n(westernWeights.of.begin(), first.size(), first.begin());
    return first;
}
constinit const std::array<Weight, 128> asciiWeights = makeAsciiWeights();

const PageLetters& pageLetters()
{
    const PageLetters* const known = lettersInUse.load(std::memory_order_acquire);
    return known ? *known : findPageLetters();
}

void forgetPageLetters() { lettersInUse = nullptr; }

char16_t plainLetter(char16_t character)
{
    const QChar letter = QChar(character).toLower();
    switch (letter.unicode()) {
    case u'ł':
        return u'l';
    case u'đ':
        return u'd';
    case u'ı':
        return u'i';
    case u'ς':
        return u'σ';
    case u'й':
    case u'ї':  // letters of their own
        return letter.unicode();
    }
    const QString parts = letter.decomposition();
    return parts.isEmpty() ? letter.unicode() : plainLetter(parts[0].unicode());
}

const CharacterInfo& CharacterBeyondAscii(uint8_t byte) { return pageLetters().names[byte]; }

bool HashTellsName(std::string_view name)
{
    if (GetACP() == 1252)
        return true;
    const bool isTurkish = OtherAltLetter('i');  // "İleri" is "ileri"
    return std::ranges::all_of(name, [&](char c) { return uint8_t(c) < 128 && !(isTurkish && AsciiLower(c) == 'i'); });
}

bool IsSecondByte(std::string_view text, size_t place)
{
    size_t at = 0;
    while (at < place)
        at += IsDBCSLeadByte(uint8_t(text[at])) ? 2 : 1;
    return at > place;
}

const ComparedLetters& LettersOfTexts() { return pageLetters().compared; }

bool IsSameText(std::string_view a, std::string_view b)
{
    const ComparedLetters& letters = LettersOfTexts();
    bool isSame = a.size() == b.size();
    for (size_t i = 0; isSame && i < a.size(); i++)
        isSame = a[i] == b[i] || (letters.isSame(a[i], b[i]) && !IsSecondByte(a, i));
    return isSame;
}

static void changeAsWritten(std::span<char> text, const std::array<char, 256> Letters::*letters,
                            QString (QLocale::*changeWords)(const QString&) const)
{
    constexpr uint32_t greekPage = 1253;
    // A letter by itself may begin a sentence, where its accent stays.
    const bool hasRulesForWords = GetACP() == greekPage && text.size() > 1;
    const std::u16string before = hasRulesForWords ? Wide({text.data(), text.size()}) : u"";
    const std::array<char, 256>& changed = pageLetters().written.*letters;
    for (size_t i = 0; i < text.size(); i++) {
        if (IsDBCSLeadByte(uint8_t(text[i])))
            i++;
        else
            text[i] = changed[uint8_t(text[i])];
    }
    if (before.empty())
        return;
    const QString words = (QLocale(QLocale::Greek).*changeWords)(QString::fromStdU16String(before));
    const std::string inWords = Bytes(words.toStdU16String());
    for (size_t i = 0; i < text.size() && inWords.size() == text.size(); i++)
        if (inWords[i] != '?')
            text[i] = inWords[i];
}

void WriteInCapitals(std::span<char> text) { changeAsWritten(text, &Letters::upper, &QLocale::toUpper); }

void WriteInSmallLetters(std::span<char> text) { changeAsWritten(text, &Letters::lower, &QLocale::toLower); }

char AltLetter(char letter) { return pageLetters().altKeys[uint8_t(letter)]; }

char OtherAltLetter(char letter)
{
    const PageLetters& page = pageLetters();
    const char own = AltLetter(letter), common = page.compared.letter[uint8_t(own)];
    const char other = own == common ? AltLetter(page.cases.upper[uint8_t(common)]) : common;
    return other == own ? '\0' : other;
}

}
