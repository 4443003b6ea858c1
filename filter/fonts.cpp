// The filter of fonts. A resource holds the font's file, scrambled, behind its names and what is
// needed to find it among the installed ones. An imported font is a private one: a book doesn't
// leave it on the machine.

#include "filter/inner/filters.h"

#include "base/display/embeddedfonts.h"
#include "common/records.h"
#include "platform/commondialogs.h"
#include "platform/fontfile.h"

#include <string>

namespace filter {
namespace {

// Among the names of a font file.
enum class NameNumber : uint16_t { Copyright = 0, Family = 1, Style = 2, Full = 4 };

constexpr size_t longestName = 255;

// The numbers of a font file have their high byte first. Beyond the end they are 0.
uint32_t numberAt(Bytes bytes, size_t at, size_t size)
{
    uint32_t number = 0;
    for (size_t i = 0; i < size && at + size <= bytes.size(); i++)
        number = number << 8 | uint8_t(bytes[at + i]);
    return number;
}

uint16_t wordAt(Bytes bytes, size_t at) { return uint16_t(numberAt(bytes, at, 2)); }

Bytes partOf(Bytes bytes, size_t at, size_t size)
{
    return at + size <= bytes.size() ? bytes.subspan(at, size) : Bytes();
}

bool beginsWith(Bytes bytes, std::string_view mark)
{
    return std::ranges::equal(partOf(bytes, 0, mark.size()), std::as_bytes(std::span(mark)));
}

// An entry of the directory: tag, checksum, offset, size.
constexpr size_t tableCountAt = 4, directoryAt = 12, entryBytes = 16, offsetAt = 8, sizeAt = 12;

std::vector<std::pair<Bytes, Bytes>> tablesOf(Bytes font)
{
    std::vector<std::pair<Bytes, Bytes>> tables;
    for (size_t i = 0; i < wordAt(font, tableCountAt); i++) {
        const Bytes entry = partOf(font, directoryAt + i * entryBytes, entryBytes);
        const size_t offset = numberAt(entry, offsetAt, 4), size = numberAt(entry, sizeAt, 4);
        if (entry.empty() || offset + size > font.size())
            return {};
        tables.emplace_back(entry, font.subspan(offset, size));
    }
    return tables;
}

// Empty when there is none, or any table is cut short.
Bytes tableOf(Bytes font, std::string_view tag)
{
    for (const auto& [entry, table] : tablesOf(font))
        if (beginsWith(entry, tag))
            return table;
    return {};
}

// In English where there is a choice.
std::string nameOf(Bytes font, NameNumber number)
{
    constexpr size_t countAt = 2, textsAt = 4, recordsAt = 6, recordBytes = 12;
    constexpr size_t languageAt = 4, numberOfNameAt = 6, lengthAt = 8, textAt = 10;
    constexpr uint16_t singleBytePlatform = 1, english = 0x409;
    const Bytes table = tableOf(font, "name");
    std::string name;
    for (size_t i = 0; i < wordAt(table, countAt); i++) {
        const Bytes record = partOf(table, recordsAt + i * recordBytes, recordBytes);
        if (record.empty() || wordAt(record, numberOfNameAt) != uint16_t(number)
            || (!name.empty() && wordAt(record, languageAt) != english))
            continue;
        const Bytes text =
            partOf(table, size_t{wordAt(table, textsAt)} + wordAt(record, textAt), wordAt(record, lengthAt));
        const size_t unit = wordAt(record, 0) == singleBytePlatform ? 1 : 2;
        std::u16string wide;
        for (size_t at = 0; at + unit <= text.size() && wide.size() < longestName; at += unit)
            wide += char16_t(numberAt(text, at, unit));
        char bytes[2 * longestName + 1] = "";
        WideCharToMultiByte(CP_ACP, 0, wide.data(), int(wide.size()), bytes, sizeof bytes - 1);
        name = bytes;
    }
    return name;
}

Result<GlobalBlock> import(std::vector<std::byte> font)
{
    using namespace std::string_view_literals;
    constexpr size_t weightAt = 4, selectionAt = 62, symbolFlagAt = 78;
    const std::string face = nameOf(font, NameNumber::Family), style = nameOf(font, NameNumber::Style);
    if (!(beginsWith(font, "\0\1\0\0"sv) || beginsWith(font, "true") || beginsWith(font, "OTTO")) || face.empty())
        return Status::BadResource;

    const Bytes metrics = tableOf(font, "OS/2");
    const std::string names = face + '\0' + style + '\0';
    FontResourceHead head{};
    head.installOnOpen = head.scrambled = 1;
    head.kind = FontResourceHead::privateKind;
    head.fontSize = uint32_t(font.size());
    head.charset = numberAt(metrics, symbolFlagAt, 4) == 0x80000000 ? SYMBOL_CHARSET : ANSI_CHARSET;
    head.italic = wordAt(metrics, selectionAt) & 1;
    head.weight = metrics.empty() ? uint16_t(FW_NORMAL) : wordAt(metrics, weightAt);
    head.styleOffset = uint16_t(face.size() + 1);
    head.fontOffset = uint16_t(names.size());
    for (std::byte& byte : font)
        byte ^= std::byte{FontResourceHead::scrambleKey};
    return makeResourceData(
        ResourceType::Font,
        {bytesOfRecord(head).subspan(sizeof(RESDATAHEADER)), std::as_bytes(std::span(names)), font});
}

bool isEmbedded(HGLOBAL embeddedFonts, Bytes font)
{
    const LockedGlobal list(embeddedFonts);
    const std::string face = nameOf(font, NameNumber::Family), style = nameOf(font, NameNumber::Style);
    using Entry = EmbeddedFontList::Entry;
    for (size_t at = sizeof(EmbeddedFontList); const auto* entry = recordIn<Entry>(list.bytes(), at);
         at += sizeof(Entry))
        if (lstrcmpi(face, entry->face) == 0 && lstrcmpi(style, entry->style) == 0)
            return true;
    return false;
}

// The first that the book uses and doesn't carry yet.
LOGFONT fontToOffer(HGLOBAL usedFonts, HGLOBAL embeddedFonts)
{
    constexpr size_t entryBytes = storedSize<FontListEntry>();
    const LockedGlobal list(usedFonts);
    for (size_t at = sizeof(uint16_t);
         const auto face = readRecord<FontListEntry>(partOf(list.bytes(), at, entryBytes)); at += entryBytes) {
        using enum FontListEntry::Uses;
        for (const auto use : {Plain, Bold, Italic, BoldItalic}) {
            LOGFONT font;
            font.lfWeight = use & (Bold | BoldItalic) ? FW_BOLD : FW_NORMAL;
            font.lfItalic = (use & (Italic | BoldItalic)) != 0;
            CopyText(font.lfFaceName, sizeof font.lfFaceName,
                     {face->faceName, strnlen(face->faceName, sizeof face->faceName)});
            if (const auto file = face->uses & use ? GetFontData(font) : std::vector<std::byte>();
                !file.empty() && !isEmbedded(embeddedFonts, file))
                return font;
        }
    }
    return {};
}

// One of the machine's fonts, which the user chooses. The call brings the book's lists of the fonts that it uses and
// that it carries. 0: he wants none, or one that it carries already.
Result<ARG> importInstalled(const FILTERPARAM& call)
{
    const auto usedFonts = HGLOBAL(call.data), embeddedFonts = HGLOBAL(call.first);
    LOGFONT font = fontToOffer(usedFonts, embeddedFonts);
    CHOOSEFONT choice{.hwndOwner = call.source,
                      .lpLogFont = &font,
                      .Flags = CF_SCREENFONTS | CF_INITTOLOGFONTSTRUCT | CF_FORCEFONTEXIST};
    if (!ChooseFont(&choice))
        return 0;
    std::vector<std::byte> file = GetFontData(font);
    return isEmbedded(embeddedFonts, file) ? 0 : handOver(import(std::move(file)));
}

Result<ARG> answerQuestion(const FILTERPARAM& call)
{
    constexpr std::pair<ResourceQuestion, NameNumber> names[] = {
        {ResourceQuestion::FontFamily, NameNumber::Family},
        {ResourceQuestion::FontStyle, NameNumber::Style},
        {ResourceQuestion::FontFullName, NameNumber::Full},
        {ResourceQuestion::FontCopyright, NameNumber::Copyright},
    };
    for (const auto& [question, number] : names) {
        if (question != questionOf(call))
            continue;
        TRY_SET(const std::vector<std::byte> font, fontFileInResource(call.resource));
        const auto buffer = *pointerIn<const std::span<char>>(call.second);
        return CopyText(buffer.data(), uint32_t(buffer.size()), nameOf(font, number));
    }
    return notHandled;
}

}

Result<ARG> fontFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::Import: {
        TRY_SET(std::vector<std::byte> font, readFile(call));
        return handOver(import(std::move(font)));
    }
    case FilterMessage::OwnImport:
        return importInstalled(call);
    case FilterMessage::Export: {
        TRY_SET(const std::vector<std::byte> font, fontFileInResource(call.resource));
        return writeFile(call, {font});
    }
    case FilterMessage::Ask:
        return answerQuestion(call);
    default:
        return notHandled;
    }
}

}
