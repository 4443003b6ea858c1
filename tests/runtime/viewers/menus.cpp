// Stored menu bars, which scripts can't make, and the menus that a bar lends to an object.

#include "runtime/viewers/inner/menus.h"
#include "base/model/resourcedata.h"
#include "common/records.h"
#include "platform/menu.h"
#include "platform/module.h"
#include "platform/text.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/menus.h"

#include <doctest/doctest.h>

#include <functional>
#include <set>

using namespace runtime;

namespace {

// Words and texts in a row; each call answers where it has begun.
struct Block : RecordWriter {
    // Answers the offset from the start of the block, which is what the stored tables use to point
    // at texts and at each other.
    uint16_t put(std::initializer_list<int> words, const char* text = nullptr)
    {
        const auto place = uint16_t(out.size());
        for (const int word : words)
            fields(uint16_t(word));
        // The terminating NUL is written too, and then ends the loop: "own" takes four bytes, an
        // empty text one, and no text none.
        for (const char* c = text; c; c = *c ? c + 1 : nullptr)
            fields(*c);
        return place;
    }
    // Fills in an offset that wasn't known when its word was written, since texts are put after
    // the rows that point to them.
    void set(size_t place, size_t word) { storeNumber<uint16_t>(&out[place], uint16_t(word)); }
};

std::vector<std::byte> listBar()
{
    Block b;
    // Eight words, the last being the number of rows. Each row has five words: the offsets of
    // caption, name and help text, then flags and key. An offset of 0 means that there is no such
    // text.
    b.put({513, 3, 0, 0, 1, 3, 1, 2});
    const size_t popup = b.put({0, 0, 0, MF_POPUP | MF_END, 0}), item = b.put({0, 0, 0, MF_END, 0x450});
    b.put({0, 0, 0, 0, 0});
    b.set(popup, b.put({}, "&File"));
    b.set(popup + 2, b.put({}, "own"));
    // This row gets no name of its own, so the reader has to make one from the caption: without
    // the number, the mark, the blanks, the dots and the shortcut it is PrintSetup.
    b.set(item, b.put({}, "3. Print Set&up...\tCtrl+P"));
    b.set(item + 4, b.put({}, "Prints"));
    return b.out;
}

std::vector<std::byte> templateBar()
{
    Block b;
    // Fourteen words, of which those at bytes 18, 20, 24 and 26 are set below to the offsets of
    // the menu template, the keys, the names and the help texts.
    b.put({513, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    b.set(18, b.put({0, 0}));
    // A popup has flags and a caption but no command number, and its entries follow it directly,
    // up to the one with MF_END. The entry with number 0 and an empty caption is a separator.
    b.put({MF_POPUP}, "&File");
    b.put({0, 20}, "&Quit");
    b.put({0, 0}, "");
    b.put({MF_END, 10}, "&Open");
    b.put({MF_POPUP | MF_END}, "&Help");
    b.put({MF_END, 30}, "&About");
    // After the count come three words for each key, the second being the command and the third
    // the key: command 10, which is Open, gets 0x44F.
    b.set(20, b.put({2, 0, 10, 0x44F, 0, 31, 0x451, 0}));  // the second key is nobody's
    const int exit = b.put({}, "exit"), help = b.put({}, "Helps");
    // One row: the name "exit" goes to command 20, which is Quit.
    b.set(24, b.put({0, 1, 0, exit, 0, 20}));
    // Two rows of four words, each beginning with the text's offset. The first is for command 30,
    // About, the second for the popup Help.
    b.set(26, b.put({0, 2, help, 0, 0, 30, help, 0, 1, 513}));
    return b.out;
}

std::string described(std::span<const std::byte> block)
{
    const auto entries = readMenuDefinition(block);
    std::string text = entries ? "" : "damaged";
    // Both branches give a temporary vector, which lives as long as the loop. For a damaged block
    // it is empty.
    for (const MenuEntry& e : entries ? *entries : std::vector<MenuEntry>())
        text += e.flags & MF_SEPARATOR
            ? "-;"
            : e.caption + "," + e.name + "," + e.help + "," + (e.keys.empty() ? "" : std::to_string(e.keys[0])) + ";";
    return text;
}

}

TEST_CASE("both formats of a stored menu bar give captions, commands, help texts and keys")
{
    // A key of 0x450 is 1104. The popup has key 0, which counts as none.
    CHECK(described(listBar()) == "&File,own,,;3. Print Set&up...\tCtrl+P,PrintSetup,Prints,1104;");
    CHECK(described(templateBar()) == "&File,,,;&Quit,exit,,;-;&Open,,,1103;&Help,,Helps,;&About,,Helps,;");
}

TEST_CASE("a stored menu bar that is cut short is refused, and no changed byte leads outside of it")
{
    for (const std::vector<std::byte>& whole : {listBar(), templateBar()})
        for (size_t at = 0; at < whole.size(); at++) {
            CAPTURE(at);
            // The copy is exactly as long as the cut, so a read past its end leaves the allocation
            // and doesn't find the rest of the bar.
            CHECK(described(std::vector(whole.begin(), whole.begin() + at)) == "damaged");
            for (const int value : {0, 0x10, 0x80, 0xFF}) {
                std::vector<std::byte> changed = whole;
                changed[at] = std::byte(value);
                // The result isn't compared, because a changed block may still be a valid one. The
                // reader just has to get through it.
                described(changed);
            }
        }
}

TEST_CASE("a stored menu bar is refused when its entries share a long text, which each would copy")
{
    // One text of 1000 characters serves 100 entries: the block of about 2 KB would grow to
    // 100,000 characters of captions.
    constexpr int entries = 100, item = 10;
    const std::string text(1000, 'x');
    Block list, table;
    list.put({513, 3, 0, 0, 1, 3, 1, entries});
    const size_t rows = list.out.size();
    for (int i = 0; i < entries; i++)
        list.put({0, 0, 0, 0, 0});
    const uint16_t caption = list.put({}, text.c_str());
    // A row is ten bytes long and begins with the offset of its caption.
    for (size_t i = 0; i < entries; i++)
        list.set(rows + 10 * i, caption);
    CHECK(described(list.out) == "damaged");

    table.put({513, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    table.set(18, table.put({0, 0}));
    table.put({MF_END, item}, "&Open");
    const uint16_t help = table.put({}, text.c_str());
    // In the other format a single command has 100 rows in the table of help texts, all pointing
    // to the same text.
    table.set(26, table.put({0, entries}));
    for (int i = 0; i < entries; i++)
        table.put({help, 0, 0, item});
    CHECK(described(table.out) == "damaged");
}

TEST_CASE("File and Go are lent to an object that is edited in place, and come back whole")
{
    MENUBAR bar;
    for (const char* name : {"file", "edit", "view", "page"}) {
        const HMENU popup = CreatePopupMenu();
        AppendMenu(bar.menu, MF_POPUP, popup, name);
        AddPopupEntry(bar, popup, name, "");
    }
    VIEWER viewer;
    viewer.menuRec = &bar;
    const HMENU shared = CreateMenu(), file = GetSubMenu(bar.menu, 0), objects = CreatePopupMenu();
    AppendMenu(shared, MF_POPUP, objects, "Object");

    // The shared menu now begins with the bar's first popup and its fourth, and the object's own
    // comes after them. The exit item is put into the file popup itself, which was empty.
    REQUIRE(InsertInPlaceMenus(viewer, shared, ExitItem::With));
    SetInPlaceMenu(viewer, shared);
    CHECK(shownMenuOf(&bar) == shared);
    CHECK(GetSubMenu(shared, 1) == GetSubMenu(bar.menu, 3));
    CHECK(GetMenuItemID(file, 0) == exitInPlaceId);
    CHECK(!InsertInPlaceMenus(viewer, shared, ExitItem::With));

    RemoveInPlaceMenus(viewer, shared, ExitItem::With);
    CHECK(shownMenuOf(&bar) == bar.menu);
    CHECK(GetSubMenu(shared, 0) == objects);
    // DestroyMenu also destroys the popups that are still in the menu, so the lent ones must be
    // out by now. A count of 0 afterwards shows that file still exists, as a destroyed menu would
    // give -1, and that the exit item is gone.
    DestroyMenu(shared);
    CHECK(GetMenuItemCount(file) == 0);
}

TEST_CASE("every line of the system's menus has a letter of its own")
{
    constexpr int menuBarType = 700;
    const HMODULE module = LoadLibrary("VL90ENU1.DLL");
    for (const int bar : {800, 802, 803}) {
        const HRSRC found = FindResource(module, bar, menuBarType);
        const auto* const bytes = static_cast<const std::byte*>(LockResource(LoadResource(module, found)));
        const auto data = makeResourceData(ResourceType::Menu, {{bytes, SizeofResource(module, found)}},
                                           RESDATAHEADER::extendedVersion);
        const auto entries = readMenuDefinition(data->bytes());
        REQUIRE(entries);
        auto next = entries->begin();
        // Entries lie in one row, each popup directly before its own. All levels therefore advance
        // the same iterator, and each call takes entries up to the one with MF_END. A lambda that
        // calls itself needs the std::function.
        const std::function<void()> checkLevel = [&] {
            std::set<char> mnemonics;
            for (bool isLast = false; !isLast;) {
                const MenuEntry& entry = *next++;
                INFO(bar, " ", entry.caption);
                // Separators are passed over. Upper and lower case count as the same letter, and
                // insert tells whether it was new on this level.
                if (const size_t mark = entry.caption.find('&'); !(entry.flags & MF_SEPARATOR))
                    CHECK((mark != entry.caption.npos && mnemonics.insert(CharLower(entry.caption[mark + 1])).second));
                if (entry.flags & MF_POPUP)
                    checkLevel();
                isLast = entry.flags & MF_END;
            }
        };
        checkLevel();
    }
    // The locked bytes lie in the module's image, so it stays loaded until all three bars have
    // been read.
    FreeLibrary(module);
}
