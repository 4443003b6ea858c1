// Names of files that a drive path can't hold.
//
// "książka.vlk" has letters that code page 1252 lacks. There it reads "ksiazka~k3j2h1g0.vlk": the nearest that can be
// shown, and a mark that is made of the whole name. The mark is the same in every code page, so one program can hand
// such a name to another that has a book in other letters. "Who?.vlk" gets one too, for it would be a pattern.

#include "platform/inner/filenames.h"

#include "platform/codepage.h"
#include "platform/file.h"
#include "platform/inner/letters.h"
#include "platform/inner/wide.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <QString>

#include <algorithm>
#include <mutex>
#include <unordered_map>

namespace platform {
namespace {

constexpr size_t markLength = 8;
constexpr std::string_view markDigits = "0123456789abcdefghijklmnopqrstuv";

bool isAscii(std::string_view text)
{
    return std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < 128; });
}

// Accents and their letters are one character in most names, and two in those from some systems.
QString composed(const QString& name) { return name.normalized(QString::NormalizationForm_C); }
QString composed(std::string_view name) { return composed(QString::fromUtf8(name.data(), qsizetype(name.size()))); }

// What stands for the character in a name; nothing when there is none. A second byte may be a separator.
std::string bytesOf(char16_t character)
{
    std::string bytes = Bytes({&character, 1});
    return bytes.size() == 1 && !isInNames(bytes[0]) ? "" : bytes;
}

// The Latin letter that comes nearest; nothing when none does.
std::string latinOf(QChar character)
{
    constexpr std::u16string_view others = u"абвгґдеєжзиіїйклмнопрстуфхцчшщыэюя"
                                           u"αβγδεζηθικλμνξοπρστυφχψω";
    constexpr std::string_view latin = "abvggdeejziiijklmnoprstufhccssyeua"
                                       "avgdezitiklmnxoprstyfhpo";
    static_assert(others.size() == latin.size());
    const char16_t plain = plainLetter(character.unicode());
    const size_t place = others.find(plain);
    if (place == others.npos && (plain >= 128 || !isInNames(char(plain))))
        return {};
    const char letter = place == others.npos ? char(plain) : latin[place];
    return {character.isUpper() ? CharUpper(letter) : letter};
}

std::string markOf(std::string_view nativeName)
{
    uint64_t hash = 14695981039346656037u;
    for (const char c : nativeName)
        hash = (hash ^ uint8_t(c)) * 1099511628211u;
    std::string mark;
    for (size_t i = 0; i < markLength; i++, hash >>= 5)
        mark += markDigits[hash & 31];
    return mark;
}

// What each mark stands for that has been made here.
struct {
    std::mutex lock;
    std::unordered_map<std::string, std::string> names;
} known;

// "": unknown.
std::string nameOfMark(const std::string& mark)
{
    const std::lock_guard hold(known.lock);
    const auto found = known.names.find(mark);
    return found == known.names.end() ? "" : found->second;
}

std::string shownPart(std::string_view name)
{
    if (isAscii(name) && std::ranges::all_of(name, isInNames))
        return std::string(name);
    std::string shown;
    bool isWhole = true;
    for (const QChar character : composed(name)) {
        const std::string bytes = bytesOf(character.unicode());
        isWhole = isWhole && !bytes.empty();
        shown += bytes.empty() ? latinOf(character) : bytes;
    }
    if (isWhole)
        return shown;
    // What dialogs and scripts are given loses the blanks in front.
    shown.erase(0, shown.find_first_not_of(' '));
    const size_t dot = shown.rfind('.');
    const bool hasExtension = dot != shown.npos && shown.size() - dot <= 5 && name.ends_with(shown.substr(dot));
    const std::string mark = markOf(name);
    {
        const std::lock_guard hold(known.lock);
        known.names.try_emplace(mark, name);
    }
    return shown.insert(hasExtension ? dot : shown.size(), '~' + mark);
}

}

std::string nameShownAs(std::string_view shownName)
{
    const std::string lower = AsciiLower(shownName);
    for (size_t at = lower.find('~'); at != lower.npos; at = lower.find('~', at + 1))
        if (const std::string name = nameOfMark(lower.substr(at + 1, markLength)); isShownAs(name, shownName))
            return name;
    return "";
}

QString WithTrueNames(std::string_view text)
{
    const std::string lower = CharLower(text);
    QString shown;
    size_t done = 0;
    for (size_t at = lower.find('~'); at != lower.npos; at = lower.find('~', at + 1)) {
        const std::string mark = lower.substr(at, 1 + markLength), name = nameOfMark(mark.substr(1));
        const std::string marked = name.empty() ? "" : CharLower(std::string_view(shownPart(name)));
        const size_t inName = marked.find(mark);
        const size_t toMark = inName + mark.size();
        if (inName == marked.npos || at < done + inName || lower.compare(at - inName, toMark, marked, 0, toMark) != 0)
            continue;
        // What is printed has the name of its book without the ending.
        const size_t missing = lower.compare(at - inName, marked.size(), marked) == 0 ? 0 : marked.size() - toMark;
        shown += QString::fromStdU16String(Wide(text.substr(done, at - inName - done)))
            + QString::fromStdString(name.substr(0, name.size() - missing));
        done = at - inName + marked.size() - missing;
    }
    return shown + QString::fromStdU16String(Wide(text.substr(done)));
}

bool isInNames(char character) { return uint8_t(character) >= 32 && notInNames.find(character) == notInNames.npos; }

std::string FileNameFromUtf8(std::string_view nativePath)
{
    std::string shown;
    for (;;) {
        const size_t end = std::min(nativePath.find('/'), nativePath.size());
        shown += shownPart(nativePath.substr(0, end));
        if (end == nativePath.size())
            return shown;
        shown += '/';
        nativePath.remove_prefix(end + 1);
    }
}

bool sameName(std::string_view one, std::string_view other)
{
    if (isAscii(one) && isAscii(other))
        return AsciiCompare(one, other) == 0;
    return composed(one).compare(composed(other), Qt::CaseInsensitive) == 0;
}

bool mayHaveMark(std::string_view shownName)
{
    const std::string name = AsciiLower(shownName);
    for (size_t at = name.find('~'); at != name.npos; at = name.find('~', at + 1))
        if (std::min(name.find_first_not_of(markDigits, at + 1), name.size()) > at + markLength)
            return true;
    return false;
}

bool isShownAs(std::string_view nativeName, std::string_view shownName)
{
    const std::string mark = '~' + markOf(nativeName);
    const size_t markAt = AsciiLower(shownName).rfind(mark);
    if (markAt == shownName.npos)
        return false;
    // Each letter is there, or what stands for it.
    const QString shown = composed(std::string(shownName).erase(markAt, mark.size()));
    qsizetype at = 0;
    const auto isNext = [&](QChar letter) {
        return at < shown.size() && shown[at].toCaseFolded() == letter.toCaseFolded();
    };
    for (const QChar character : composed(nativeName)) {
        const std::string latin = latinOf(character);
        if (isNext(character) || (!latin.empty() && isNext(QLatin1Char(latin[0]))))
            at++;
        else if (!latin.empty() && !(at == 0 && character == u' '))
            return false;
    }
    return at == shown.size();
}

}
