// References as user properties keep them, in the words of scripts:
//
//     Button id 3 of Page id 2 of Book ""
//
// Book "" is the book that holds the property, whatever its file is called by now. One in its folder or below is
// "C:\course\.\two.vlk": what stands behind the dot is looked for beside the holder first, so that both can move
// together. Who reads the property gets the words that name the same object from where he is.
// The bodies lie in base/store/references/.
#pragma once

#include "common/types.h"

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace base {

struct BookEntry;

// In what a script value was stored, or in a list or array of it.
struct StoredReference {
    struct Part {
        std::string word;  // of its class or type
        uint32_t id = 0;

        std::string text() const { return word + " id " + std::to_string(id); }
        friend auto operator<=>(const Part&, const Part&) = default;
    };

    // Where the object lies, seen from the one that has the property. Transfer streams tell it, for the ids
    // there mean nothing to the reader. The other layer is a page's background, or the page that is on show with
    // a background.
    enum class Near : uint8_t { Elsewhere, OwnLayer, OtherLayer };

    std::optional<Part> object;  // on a page or background
    std::optional<Part> owner;   // that, or a viewer or resource; none for a book
    std::string book;            // as its holder names it
    Near near = Near::Elsewhere;

    bool isOn(ObjectClass layerClass, uint32_t id) const { return owner == partOf(layerClass, id); }

    static Part partOf(ObjectClass objectClass, uint32_t id);
};
using EditReference = std::function<void(StoredReference&)>;
using ChangeName = std::function<std::string(const std::string&)>;

#pragma GCC visibility push(default)

// The book from which values are loaded, or for which they are stored: set it meanwhile.
extern const BookEntry* bookOfStoredValues;

// How a book names another one, or itself, by its path; and the path that such a name means.
std::string bookNameIn(const BookEntry& holder, std::string path);
std::string bookPathFrom(const BookEntry& holder, std::string name);
// How a book whose file is `place` names another one.
std::string bookNameAt(const std::string& place, std::string path);

// The same for a page in the words of scripts, as viewers keep the one that they show first. Their own book isn't
// named, unless the words are to be read elsewhere.
enum class OwnBook : bool { LeftOut, Named };
std::string pageNameIn(const BookEntry& holder, std::string_view text);
std::string pageTextFrom(const BookEntry& holder, std::string_view name, OwnBook own);

#pragma GCC visibility pop

// The words with what that makes of their book's name, which may be empty, before and after: then no book is named.
std::string withBookOfPage(std::string_view text, const ChangeName& change);
// A stored value with other references in it.
std::vector<std::byte> editReferences(std::span<const std::byte> stored, const EditReference& edit);

}
