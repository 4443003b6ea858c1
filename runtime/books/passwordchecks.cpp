// When a password is asked for, how often, and which answers are remembered.

#include "runtime/books/passwords.h"

#include "base/value/stack.h"
#include "pcode/property.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

// Reads a book's scrambled password from the store and has AskPassword compare the answer, unless
// the book has none or is already in the list for that kind. Authoring and opening keep separate
// lists, which hold counted references until ReleasePasswordCache gives them back. A password that
// can't be read counts as a refusal.
constexpr size_t booksRemembered = 2;

// Counted references, the oldest first.
std::vector<VALUE> unlockedForAuthor, unlockedToOpen;

// Scrambled; "" when the book has none. Nothing: see the script error.
std::optional<std::string> passwordOf(VALUE book, PasswordKind kind)
{
    // The low word carries the kind, the high word the buffer's size: 32 characters and the
    // closing zero make 33.
    char text[longestPassword + 1] = "";
    if (!storeGet(book, Property::Password, MAKELONG(uint16_t(kind), sizeof text), text))
        return std::nullopt;
    return text;
}

// With A and B in the list, C pushes out A, which is asked about again next time. The list takes a
// reference of its own, so the caller keeps his.
void remember(std::vector<VALUE>& unlocked, VALUE book)
{
    if (unlocked.size() == booksRemembered) {
        CdbDerefVALUE(unlocked.front());
        unlocked.erase(unlocked.begin());
    }
    unlocked.push_back(CdbRefVALUE(book));
}

}

bool CheckPassword(VALUE book, PasswordCheck check)
{
    if (check == PasswordCheck::AtAuthorLevel)
        return true;
    book = storeReference(book);
    const PasswordKind kind = check == PasswordCheck::Save ? PasswordKind::Save
        : check == PasswordCheck::Open                     ? PasswordKind::Open
                                                           : PasswordKind::Author;
    const std::optional<std::string> scrambled = passwordOf(book, kind);
    if (!scrambled)
        return false;
    std::vector<VALUE>& unlocked = kind == PasswordKind::Open ? unlockedToOpen : unlockedForAuthor;
    if (scrambled->empty() || (kind != PasswordKind::Save && std::ranges::count(unlocked, book) > 0))
        return true;

    int tries = check == PasswordCheck::AuthorThreeTries || check == PasswordCheck::Scripts ? 3 : 1;
    // Starting as Wrong lets the first round run. Only a wrong answer uses up another try; a
    // cancelled one ends the loop at once.
    PasswordAnswer answer = PasswordAnswer::Wrong;
    while (answer == PasswordAnswer::Wrong && tries-- > 0)
        answer = AskPassword(kind, *scrambled, book, nullptr);
    if (answer == PasswordAnswer::Right && kind != PasswordKind::Save)
        remember(unlocked, book);
    return answer == PasswordAnswer::Right;
}

// There is no book to remember here, so each call with a password asks, and just once.
bool CheckTextPassword(std::string_view scrambled, const char* bookName)
{
    return scrambled.empty() || AskPassword(PasswordKind::Save, scrambled, noValue, bookName) == PasswordAnswer::Right;
}

void ReleasePasswordCache()
{
    // Each list is emptied before its references go, so a second call finds nothing to release
    // twice.
    for (std::vector<VALUE>* unlocked : {&unlockedForAuthor, &unlockedToOpen})
        for (const VALUE book : std::exchange(*unlocked, {}))
            CdbDerefVALUE(book);
}

int PasswordTypes(VALUE book, VALUE* out)
{
    // The last that is pushed comes first.
    constexpr std::pair<PasswordKind, RuntimeText> names[] = {{PasswordKind::Save, RuntimeText::SavePassword},
                                                              {PasswordKind::Open, RuntimeText::OpenPassword},
                                                              {PasswordKind::Author, RuntimeText::AuthorPassword}};
    ENVPACKET* const packet = &environment;
    *out = emptyValue;
    for (const auto& [kind, name] : names) {
        const std::optional<std::string> password = passwordOf(book, kind);
        if (!password)
            return 0;
        if (password->empty())
            continue;
        VALUE text;
        // The list is made only for the first password found, so a book without one leaves
        // emptyValue.
        if ((*out == emptyValue && !VALUEnewSTACK(packet, out, 0)) || !newString(packet, &text, runtimeText(name))
            || !STACKpushOne(packet, *out, text))
            return 0;
    }
    return 1;
}

}
