// Keeps the fonts that open books have brought along. A font is known by its face
// and style: however many books have it, it is written once.
//
// Between calls every font in the list has a user. Private files lie in a folder
// that only this user can enter, and that is there only while they are.

#include "base/display/embeddedfonts.h"

#include "base/display/view.h"
#include "base/model/arguments.h"
#include "base/model/loaded.h"
#include "base/store/books.h"
#include "base/store/trust.h"
#include "common/guards.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/memory.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "platform/window.h"

#include <functional>

namespace base {
namespace {

// Turns the font resources of books into files registered with Windows, and unregisters private
// ones when their last book goes. A request passes from EmbeddedFontRequestFor through the
// loaders, which fetch the data of one resource or many, to install, which parses it and decides
// by the shared list of fonts whether files must be written. A font that the machine already has
// is listed without files, so that a later request can look again. The calls that change fonts
// hold one FontChanges, which announces the outcome as they return. FontIsEmbedded answers from
// the same list when a font is made.
constexpr uint8_t clipEmbedded = 0x80;
constexpr std::string_view temporaryPrefix = "ABC";

struct FontName {
    std::string face, style;
    uint8_t charset = 0;
    bool bold = false, italic = false;

    // Ignores case. Charset, weight and slant don't count here, so two resources that differ only
    // in those are one font in the list.
    bool isSameAs(const FontName& other) const
    {
        return lstrcmpi(face, other.face) == 0 && lstrcmpi(style, other.style) == 0;
    }
};

// The names are copies, but the font bytes are a view into the caller's data, which must stay
// locked for as long as this is used.
struct FontResource {
    FontName name;
    bool isPrivate = false, installOnOpen = false, scrambled = false;
    std::span<const std::byte> font;
};

struct BookFont {
    FontName name;
    bool isPrivate = false;
    // Both are set together, and only after Windows has accepted the font, so a non-empty fontFile
    // means that it is registered.
    std::string fontFile = {}, resourceFile = {};  // none when the machine has such a font already
    // Holds one reference for each book, the first that brought the font. fontsNotInstalled relies
    // on there being at least one.
    std::vector<RESREF> users = {};

    bool isInstalled() const { return !fontFile.empty(); }
};

// findFont gives out pointers into this vector. Adding or erasing an entry makes them invalid.
std::vector<BookFont> fonts;
// Empty while there is no folder. The first private font makes it, and dropEmptyPrivateFolder
// clears the name again.
std::string privateFolder;

Result<FontResource> readResource(std::span<const std::byte> data)
{
    if (data.size() < sizeof(FontResourceHead))
        return Status::BadResource;
    const auto& head = *reinterpret_cast<const FontResourceHead*>(data.data());
    const std::span<const std::byte> body = data.subspan(sizeof head);
    // Offsets count from the end of the head. A name must begin inside the body, while a font of
    // no bytes may lie right at its end. The sum is taken in 64 bits so that a huge offset and
    // size can't wrap round to a small number and pass.
    if (head.faceOffset >= body.size() || head.styleOffset >= body.size()
        || head.fontOffset + uint64_t{head.fontSize} > body.size())
        return Status::BadResource;

    // Names go into the user's settings, whose lines they must not end.
    const auto nameAt = [&](size_t offset) {
        // A name ends at its first byte below a blank, which includes the closing zero, or else at
        // the end of the data or the longest face that an FDESC holds. Comparing as uint8_t keeps
        // letters from 0x80 up, which would be negative as plain char.
        const std::string_view text(reinterpret_cast<const char*>(&body[offset]),
                                    std::min(body.size() - offset, sizeof FDESC::faceName - 1));
        return std::string(text.begin(), std::ranges::find_if(text, [](uint8_t byte) { return byte < ' '; }));
    };
    return FontResource{
        .name = {nameAt(head.faceOffset), nameAt(head.styleOffset), head.charset, head.weight >= FW_BOLD,
                 head.italic != 0},
        .isPrivate = head.kind == FontResourceHead::privateKind,
        .installOnOpen = head.installOnOpen != 0,
        .scrambled = head.scrambled != 0,
        .font = body.subspan(head.fontOffset, head.fontSize),
    };
}

// Every font file begins with one of a few marks, which gives the key away.
std::byte scrambleKeyOf(std::span<const std::byte> font)
{
    using namespace std::string_view_literals;
    // The key is one byte, XORed with the whole font, so the first byte gives a candidate and the
    // rest of the mark confirms it. With 37 36 37 37 the first mark gives key 37, and 36 ^ 37 is 1
    // as it should be. A font stored plain gives key 0. The sv literals keep the zero bytes, at
    // which an ordinary string would end.
    for (const std::string_view mark : {"\0\1\0\0"sv, "true"sv, "OTTO"sv, "ttcf"sv}) {
        if (font.size() < mark.size())
            break;
        const std::byte key = font[0] ^ std::byte(mark[0]);
        if (std::ranges::equal(font.first(mark.size()), mark, [&](std::byte b, char c) { return char(b ^ key) == c; }))
            return key;
    }
    // Reached when no mark fits or the font is shorter than a mark.
    return std::byte{FontResourceHead::scrambleKey};
}

// Eight characters that stay the same from run to run, so that a font is written only once.
std::string FontFileHashName(const FontName& name)
{
    // The charset takes part only when it isn't 0, so fonts alike in face and style but of
    // different charsets get different sums.
    const std::string text = name.face + name.style + std::string(name.charset != 0, char(name.charset));
    uint32_t sum = 0;
    // Position decides how far a byte is shifted, so the order of letters matters. Face "A" with
    // style "B" and charset 0 gives 0x41 + (0x42 << 9) = 0x8441, and the file name _1448000, since
    // digits are written lowest first.
    for (size_t i = 0; i < text.size(); ++i)
        sum += uint32_t(uint8_t(text[i])) << 8 * (i % 3) << i % 8;
    // Seven digits hold 28 bits. The top four bits of the sum would be lost, so they are added in
    // at bits 4 to 7.
    const uint32_t hash = sum + (sum >> 24 & 0xF0);

    std::string fileName = "_";
    for (int digit = 0; digit < 7; ++digit)
        fileName += "0123456789ABCDEF"[hash >> 4 * digit & 0xF];
    return fileName;
}

// Called by Windows for each style of the family. It answers 0 to stop at a match, and that 0
// comes back as the result of EnumFontFamilies, which machineHas tests.
int differsFrom(const ENUMLOGFONT* font, const TEXTMETRIC*, uint32_t type, LPARAM parameter)
{
    const FontName listed{font->elfLogFont.lfFaceName, font->elfStyle};
    // One that only stands in for the face has a full name of its own.
    const bool isItself = lstrcmpi(std::string_view(font->elfFullName).substr(0, listed.face.size()), listed.face) == 0;
    return !(type & TRUETYPE_FONTTYPE && isItself && listed.isSameAs(*pointerIn<const FontName>(parameter)));
}

Result<bool> machineHas(const FontName& name)
{
    const HDC screen = GetDC(0);
    if (!screen)
        return Status::NoPenOrPattern;
    const bool found = EnumFontFamilies(screen, name.face.c_str(), differsFrom, toArg(&name)) == 0;
    ReleaseDC(0, screen);
    return found;
}

// Without an extension.
Result<std::string> chooseFileName(const FontResource& resource)
{
    if (resource.isPrivate && privateFolder.empty())
        privateFolder = CreateTempDirectory(temporaryPrefix);
    const std::string folder = resource.isPrivate ? privateFolder : GetFontsDirectory();
    if (folder.empty())
        return Status::DiskFull;
    // Counts on through the whole run, even after the folder has been removed, so private names
    // don't repeat: ABC1, ABC2 and so on. Other fonts get a name made from their own, and the same
    // font leads to the same file again.
    static unsigned written = 0;
    return folder + "\\"
        + (resource.isPrivate ? Format("%s%u", temporaryPrefix, ++written) : FontFileHashName(resource.name));
}

void dropEmptyPrivateFolder()
{
    // RemoveDirectory fails while a file is left inside; then the name is kept and the folder
    // serves the next private font.
    if (!privateFolder.empty() && RemoveDirectory(privateFolder))
        privateFolder.clear();
}

std::vector<std::byte> fileOf(const FontResource& resource)
{
    std::vector<std::byte> bytes(resource.font.begin(), resource.font.end());
    if (resource.scrambled) {
        // The key must be taken before the loop, which changes the bytes it is read from. XOR with
        // the same key undoes the scrambling.
        const std::byte key = scrambleKeyOf(bytes);
        for (std::byte& byte : bytes)
            byte ^= key;
    }
    return bytes;
}

// A private one needn't outlast the machine, and waits for no disk.
bool writeFont(const std::string& path, std::span<const std::byte> bytes, bool isPrivate)
{
    const auto write = [&](HANDLE file) {
        uint32_t done;
        return WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done);
    };
    if (!isPrivate)
        return ReplaceFile(path, write);
    const HANDLE file = CreateFile(path, GENERIC_WRITE, 0, CREATE_ALWAYS);
    // The file is opened without sharing, so it must be closed before CreateScalableFontResource
    // reads it. That happens as this function returns.
    const AtExit close([&] { CloseHandle(file); });
    return file != INVALID_HANDLE_VALUE && write(file);
}

// Status::Ok doesn't mean that files were written: when the machine has the font, the entry is
// left as it was, without file names. Callers ask isInstalled afterwards.
Status WriteFontFiles(BookFont& font, const FontResource& resource)
{
    TRY_SET(const bool present, machineHas(resource.name));
    if (present)
        return Status::Ok;

    TRY_SET(const std::string name, chooseFileName(resource));
    const std::string fontFile = name + ".TTF", resourceFile = name + ".FOT";
    // Until Windows has taken the font, every way out deletes both files, and the folder too if
    // nothing else is in it.
    AtExit takeBack([&] {
        DeleteFile(resourceFile);
        DeleteFile(fontFile);
        dropEmptyPrivateFolder();
    });
    // CreateScalableFontResource fails when its target exists, and a permanent font may find one
    // there from an earlier run.
    DeleteFile(resourceFile);
    if (!writeFont(fontFile, fileOf(resource), resource.isPrivate)
        || !CreateScalableFontResource(resource.isPrivate, resourceFile.c_str(), fontFile.c_str(), nullptr))
        return Status::DiskFull;
    if (!AddFontResource(resourceFile.c_str()))
        return Status::BadResource;
    takeBack.cancel();

    // The users are moved into the new value first, so an entry that was already listed keeps
    // them.
    font = {resource.name, resource.isPrivate, fontFile, resourceFile, std::move(font.users)};
    if (!resource.isPrivate) {
        // This line in the settings, such as "Arial Bold (TrueType)", lets later sessions load the
        // font. A private one gets none, as its files go with its books.
        const std::string key = Format("%s %s (TrueType)", resource.name.face, resource.name.style);
        WriteProfileString("Fonts", key.c_str(), resourceFile.c_str());
    }
    return Status::Ok;
}

BookFont* findFont(const FontName& name)
{
    const auto found = std::ranges::find_if(fonts, [&](const BookFont& font) { return font.name.isSameAs(name); });
    return found == fonts.end() ? nullptr : &*found;
}

// At its end texts are measured anew when fonts have come or gone. All windows hear of those that came for good or
// went.
class FontChanges {
public:
    FontChanges() = default;
    ~FontChanges()
    {
        if (any)
            fontsOfViewsChanged();
        if (forOthers)
            SendMessage(HWND_BROADCAST, WM_FONTCHANGE, 0, 0);
    }
    // A copy would announce the same changes a second time.
    FontChanges(const FontChanges&) = delete;
    FontChanges& operator=(const FontChanges&) = delete;

    bool any = false, forOthers = false;
};

Status install(const RESREF& user, std::span<const std::byte> data, FontRequest request, FontChanges& changes)
{
    TRY_SET(FontResource resource, readResource(data));
    // What a book brings that the user doesn't trust goes with it, whatever the book says.
    resource.isPrivate |= !isTrusted(findBook(user.book));
    // Only opening a whole book respects this flag. A font passed over here isn't listed either.
    if (request == FontRequest::InstallAll && !resource.installOnOpen)
        return Status::Ok;

    BookFont added{resource.name, resource.isPrivate};
    BookFont* const known = findFont(resource.name);
    // A new font is built up in the local entry and listed only at the end, so a failure leaves
    // the list as it was.
    BookFont& font = known ? *known : added;
    // A listed font without files relied on the machine's own. InstallReferenced looks again
    // whether that is still there, and writes the book's if not; other requests just add the user.
    if (!known || (!font.isInstalled() && request == FontRequest::InstallReferenced)) {
        TRY(WriteFontFiles(font, resource));
        changes.any |= font.isInstalled();
        changes.forOthers |= font.isInstalled() && !font.isPrivate;
    }
    // A book that holds the font twice still counts once. This must come before the push_back
    // below, which moves the local entry, users included, into the list.
    if (std::ranges::count(font.users, user.book, &RESREF::book) == 0)
        font.users.push_back(user);
    if (!known)
        fonts.push_back(std::move(added));
    return Status::Ok;
}

using ResourceWork = std::function<Status(const RESREF& font, std::span<const std::byte> data)>;

// The block is freed on return, so work must copy what it wants to keep. Lack of memory is
// reported as such; other failures, and a missing block, come back as Cancelled.
Status withData(const RESREF& font, const ResourceWork& work)
{
    const Result<HGLOBAL> block = ask(ResMgrExtract, ResourceType::Font, font.id, font.book);
    if (!block || !*block)
        return block.status() == Status::NoMemory ? Status::NoMemory : Status::Cancelled;
    AtExit free([&] { GlobalFree(*block); });
    const auto* const bytes = static_cast<const std::byte*>(GlobalLock(*block));
    return bytes ? work(font, {bytes, GlobalSize(*block)}) : Status::NoMemory;
}

// Ends at the first failure.
Status withDataOfAll(std::span<const RESREF> resources, const ResourceWork& work)
{
    for (const RESREF& font : resources)
        TRY(withData(font, work));
    return Status::Ok;
}

// In a damaged book thousands may name the same data.
Status withFontsOf(uint16_t book, const ResourceWork& work)
{
    // References are gathered first and their data fetched afterwards, under a limit: together the
    // large ones can't exceed the size of the book. In a book of 1,000,000 bytes, a font of
    // 400,000 named three times passes twice and leaves 200,000, so the third ends in Damaged.
    std::vector<RESREF> all;
    const auto note = [](const RESREF* font, void* list, VALUE) {
        static_cast<std::vector<RESREF>*>(list)->push_back(*font);
        return 1;
    };
    TRY(ask(ResMgrEnum, ResourceType::Font, book, note, &all, 0));
    TRY_SET(const ObjFile file, ask(ResMgrOpenBookFile, book));
    TRY_SET(uint64_t left, bytesOfBook(file));
    return withDataOfAll(all, [&](const RESREF& font, std::span<const std::byte> data) {
        // Small ones may be in memory only, and take no time.
        const uint64_t counted = data.size() > UINT16_MAX ? data.size() : 0;
        if (counted > left)
            return Status::Damaged;
        left -= counted;
        return work(font, data);
    });
}

// Answers copies of the references, since install may change the list while they are worked
// through.
std::vector<RESREF> fontsNotInstalled()
{
    std::vector<RESREF> wanted;
    for (const BookFont& font : fonts)
        if (!font.isInstalled())
            wanted.push_back(font.users.front());
    return wanted;
}

Status removeFontsOf(uint16_t book, FontChanges& changes)
{
    bool allDeleted = true;
    for (BookFont& font : fonts) {
        // Book 0 stands for all books.
        std::erase_if(font.users, [&](const RESREF& user) { return book == 0 || user.book == book; });
        // Permanent fonts keep their files and stay registered; without users they only leave the
        // list below.
        if (!font.users.empty() || !font.isPrivate || !font.isInstalled())
            continue;
        // Windows has to let go of the font before its files are deleted. The &= below doesn't
        // stop at a failure, so both files are tried and the status tells of it at the end.
        changes.forOthers |= changes.any |= RemoveFontResource(font.resourceFile.c_str());
        allDeleted &= DeleteFile(font.resourceFile);
        allDeleted &= DeleteFile(font.fontFile);
    }
    std::erase_if(fonts, [](const BookFont& font) { return font.users.empty(); });
    dropEmptyPrivateFolder();
    return allDeleted ? Status::Ok : Status::BadPath;
}

Result<EmbeddedFontList::Entry> listEntry(std::span<const std::byte> data)
{
    TRY_SET(const FontResource resource, readResource(data));
    const BookFont* const known = findFont(resource.name);
    EmbeddedFontList::Entry entry{};
    entry.isPrivate = resource.isPrivate;
    // Goes by name, so it is also true when another book brought the font.
    entry.installed = known && known->isInstalled();
    CopyText(entry.face, sizeof entry.face, resource.name.face);
    CopyText(entry.style, sizeof entry.style, resource.name.style);
    return entry;
}

}

Result<void> InstallBookFonts(uint16_t book)
{
    const RESREF all{.type = ResourceType::Font, .book = book};
    return EmbeddedFontRequestFor(&all, FontRequest::InstallAll);
}

Result<void> RemoveBookFonts(uint16_t book)
{
    const RESREF all{.type = ResourceType::Font, .book = book};
    return EmbeddedFontRequestFor(&all, FontRequest::Remove);
}

// What is read of the reference depends on the request: InstallAll and Remove use its book alone,
// InstallOne all of it, and InstallReferenced nothing, as it works from the list.
Result<void> EmbeddedFontRequestFor(const RESREF* font, FontRequest request)
{
    FontChanges changes;
    const auto installOne = [&](const RESREF& user, auto data) { return install(user, data, request, changes); };
    switch (request) {
    case FontRequest::InstallAll: {
        // A damaged one doesn't keep out those behind it.
        Status first = Status::Ok;
        // The callback answers Ok even when install failed, which keeps withDataOfAll going, and
        // the first failure is handed back at the end. Data that can't be fetched, or is more than
        // the book can hold, still ends the run.
        TRY(withFontsOf(font->book, [&](const RESREF& user, auto data) {
            const Status installed = installOne(user, data);
            first = first == Status::Ok ? installed : first;
            return Status::Ok;
        }));
        return first;
    }
    case FontRequest::InstallOne:
        return withData(*font, installOne);
    case FontRequest::InstallReferenced:
        return withDataOfAll(fontsNotInstalled(), installOne);
    case FontRequest::Remove:
        return removeFontsOf(font->book, changes);
    }
    return Status::Cancelled;
}

Result<void> InstallFontResource(const RESREF* font, std::span<const std::byte> data, FontRequest request)
{
    FontChanges changes;
    return install(*font, data, request, changes);
}

Result<std::vector<std::byte>> fontFileInResource(std::span<const std::byte> data)
{
    TRY_SET(const FontResource resource, readResource(data));
    return fileOf(resource);
}

// The answer goes into the clip precision that makeFont passes to CreateFont, which needs this bit
// to choose an embedded font. Bold and italic are compared as flags, because a description has no
// style name.
uint8_t FontIsEmbedded(const FDESC* description)
{
    const bool found = std::ranges::any_of(fonts, [&](const BookFont& font) {
        return font.isPrivate && font.isInstalled() && font.name.charset == description->charset
            && font.name.bold == bool(description->style & FDESC::Bold)
            && font.name.italic == bool(description->style & FDESC::Italic)
            && lstrcmpi(font.name.face, description->face()) == 0;
    });
    return found ? clipEmbedded : 0;
}

Result<void> BookFontResourceList(HGLOBAL* list, uint16_t book)
{
    *list = 0;
    std::vector<EmbeddedFontList::Entry> entries;
    TRY(withFontsOf(book, [&](const RESREF&, std::span<const std::byte> data) {
        // One resource that can't be read makes the whole call fail, before a block is allocated.
        TRY_SET(entries.emplace_back(), listEntry(data));
        return Status::Ok;
    }));
    // A book without fonts is no failure: the list stays 0.
    if (entries.empty())
        return {};

    *list = GlobalAlloc(GMEM_MOVEABLE | GMEM_ZEROINIT, sizeof(EmbeddedFontList) + std::span(entries).size_bytes());
    if (!*list)
        return Status::NoMemory;
    auto* const head = static_cast<EmbeddedFontList*>(GlobalLock(*list));
    head->count = uint32_t(entries.size());
    // The entries follow the head directly in the same block, which passes to the caller unlocked.
    std::ranges::copy(entries, reinterpret_cast<EmbeddedFontList::Entry*>(head + 1));
    GlobalUnlock(*list);
    return {};
}

}
