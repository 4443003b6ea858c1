// When a password is asked for, how often, and which answers are remembered.

#include "runtime/services/passwords.h"

#include "runtime/shell/storecalls.h"

namespace {

// Decides whether an action on a book may go ahead when a password guards it. CheckPassword
// fetches the scrambled password from the store, lets the user pass when it is empty or when the
// book is in the list for that kind, and otherwise asks and remembers a right answer. The two
// lists hold counted references, which ReleasePasswordCache gives back.
constexpr size_t longestPassword = 32, booksRemembered = 2;

// Counted references, the oldest first.
std::vector<VALUE> unlockedForAuthor, unlockedToOpen;

void remember(std::vector<VALUE>& unlocked, VALUE book)
{
    // With A and B in the list, unlocking C gives up the reference to A and leaves B and C, so A's
    // password is asked for again.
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
    char scrambled[longestPassword + 1] = "";
    if (!ZaCdbGetVALUEex(nullptr, book, Property::Password, MAKELONG(uint16_t(kind), sizeof scrambled), scrambled))
        return false;
    std::vector<VALUE>& unlocked = kind == PasswordKind::Open ? unlockedToOpen : unlockedForAuthor;
    if (!*scrambled || (kind != PasswordKind::Save && std::ranges::count(unlocked, book) > 0))
        return true;

    // Only a wrong answer leads to another try; a cancelled question ends the loop at once.
    int tries = check == PasswordCheck::AuthorThreeTries || check == PasswordCheck::Scripts ? 3 : 1;
    PasswordAnswer answer = PasswordAnswer::Wrong;
    while (answer == PasswordAnswer::Wrong && tries-- > 0)
        answer = AskPassword(kind, scrambled, book, nullptr);
    if (answer == PasswordAnswer::Right && kind != PasswordKind::Save)
        remember(unlocked, book);
    return answer == PasswordAnswer::Right;
}

bool CheckTextPassword(std::string_view scrambled, const char* bookName)
{
    return scrambled.empty() || AskPassword(PasswordKind::Save, scrambled, noValue, bookName) == PasswordAnswer::Right;
}

void ReleasePasswordCache()
{
    // Each list is emptied as its references are dropped, so a second call finds nothing to
    // release.
    for (std::vector<VALUE>* unlocked : {&unlockedForAuthor, &unlockedToOpen})
        for (const VALUE book : std::exchange(*unlocked, {}))
            CdbDerefVALUE(book);
}
