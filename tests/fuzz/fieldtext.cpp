// A field takes any rich text, and gives it back so that it reads the same again. A byte 1 parts two texts: the field's,
// and one that then takes the place of a part of it, as the clipboard's does.

#include "tests/fuzz/checks.h"

#include "base/text/inner/richtext.h"
#include "tests/base/text/fieldbook.h"
#include "tests/base/walker.h"

namespace {

// Rich text has no control characters but these, and ends lines in one way.
std::string withoutControls(std::string text)
{
    std::erase_if(text, [](uint8_t c) { return c < ' ' && c != '\t' && c != '\n'; });
    return text;
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const FieldBook* book;
    if (!book) {
        endAtFailedCheck();
        book = new FieldBook("one two three");  // never destroyed: it keeps the store running
    }
    const std::string input(reinterpret_cast<const char*>(data), size);
    const size_t middle = std::min(input.find('\1'), size);
    const std::string whole = input.substr(0, middle).c_str();
    const std::string part = middle < size ? input.substr(middle + 1) : "";

    (void)setProperty(book->instance, *book->field, Property::RichText, whole.c_str(), 0);
    if (!part.empty()) {
        CurrentText field = book->current();
        const int length = int(field.text().size());
        if (rtfToField(field, {length / 3, length / 2}, part))
            CHECK(field.text().size() <= longestText);
    }
    const std::string text = book->text();
    const int length = int(text.size());
    std::string written;
    {
        const CurrentText field = book->current();
        written = must(fieldToRtf(field, nullptr, {0, length}, PictureData::Included));
        (void)fieldToHtml(field, {0, length});
    }
    if (setProperty(book->instance, *book->field, Property::RichText, written.c_str(), 0))
        CHECK(withoutControls(book->text()) == withoutControls(text));
    book->select(length / 2, length);
    book->type("a\b");
    CHECK(checkBook(book->enter().file, 0) == "");
    return 0;
}
