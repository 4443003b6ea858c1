// What classes tell about their properties, and the root class.

#include "tests/base/books/openbook.h"

#include "base/model/properties.h"
#include "base/model/root.h"
#include "base/store/classfacts.h"
#include "base/value/simple.h"
#include "base/value/stack.h"

namespace {

// Reads a list on the client's stack item by item and gives the texts in their order. An empty
// list gives an empty vector.
std::vector<std::string> itemsOf(Client& client, VALUE list)
{
    std::vector<std::string> items;
    // The number of items read so far is also the index of the next one, counted from 0. With
    // three items the indexes are 0, 1 and 2, and the loop ends once the vector has three.
    for (VALUE item; items.size() < STACKgetSize(&client.packet, list);) {
        STACKelement(&client.packet, &item, list, uint32_t(items.size()));
        items.push_back(client.text(item));
    }
    return items;
}

}

TEST_CASE("standard properties are found by their names in any case")
{
    const struct {
        const char* name;
        uint16_t slot;
    } cases[] = {{"VISIBLE", 0x35},
                 {"object", 0x1C},
                 {"windowHandle32", 0x2A4},
                 {"polysides", noStandardProperty},
                 {"", noStandardProperty}};
    for (const auto& c : cases) {
        CAPTURE(c.name);
        CHECK(LookupStdPropByName(c.name) == c.slot);
    }
}

TEST_CASE("a description tells what its property has, and nothing for what it hasn't")
{
    using D = StdPropDesc;
    // The operation is a pointer to a member function, so one loop can ask for information,
    // choices and ranges alike. Pairs begin with the lowest and the highest value, then give value
    // and name in the order of the choices: for the alignment 0 and 3, then 0,left up to
    // 3,justify. A property without the thing asked for gives an empty text and no error, as
    // must() lets it through.
    const struct {
        Property property;
        Result<VALUE> (D::*operation)(ENVPACKET*) const;
        std::string_view text;
    } cases[] = {
        {Property::IdNumber, &D::InfoToStack, "1,true,false,false,true,false,0,7,0,0,16405,false,false"},
        {Property::OpenReadOnly, &D::InfoToStack, "1,true,true,true,false,false,0,1,0,0,17054,false,false"},
        {Property::ChangedBits, &D::InfoToStack, "1,true,true,true,true,false,0,3,0,0,17055,false,false"},
        {Property::TextFragments, &D::InfoToStack, "1,true,true,true,false,false,0,15,0,0,17037,false,false"},
        {Property::TextAlignment, &D::EnumPairsToStack, "0,3,0,left,2,center,1,right,3,justify"},
        {Property::TextAlignment, &D::EnumNamesToStack, "left,center,right,justify"},
        {Property::TextAlignment, &D::EnumValuesToStack, ""},
        {Property::Pattern, &D::RangeToStack, "1,128"},
        {Property::BorderStyle, &D::RangeToStack, ""},
        {Property::BuildCacheFile, &D::EnumPairsToStack, ""},
    };
    Client client;
    for (const auto& c : cases) {
        CAPTURE(int(c.property));
        CHECK(client.text(must((StdPropByNumber(c.property)->*c.operation)(&client.packet))) == c.text);
    }
}

TEST_CASE("a description made from a template owns its texts, and has choices only when its type does")
{
    // These are strings and not literals because their characters are overwritten once the
    // description is made.
    std::string name = "speed", choice = "back";
    const StdPropEnum choices[] = {{-1, choice.c_str()}, {5, "ahead"}};
    PropTemplate speed{name.c_str(), Property(0x9064), PropertyType::Enumerated, PROP_HAS_RANGE, choices, -1, 5};
    const auto made = must(makePropDesc(speed));
    // The template's texts now read "?peed" and "?ack". A description that had kept the pointers
    // would show that in the checks below.
    name[0] = choice[0] = '?';

    Client client;
    CHECK(std::string(made->name) == "speed");
    CHECK(client.text(must(made->EnumPairsToStack(&client.packet))) == "-1,5,-1,back,5,ahead");
    CHECK(client.text(must(made->EnumValuesToStack(&client.packet))) == "-1,5");
    // The bounds -1 and 5 lead the pairs above, yet an enumerated property has no range to tell,
    // even with PROP_HAS_RANGE set.
    CHECK(must(made->RangeToStack(&client.packet)) == emptyValue);

    // The template still points to its choices, so it is the type alone that keeps them out of the
    // new description.
    speed.type = PropertyType::Number;
    CHECK(must(makePropDesc(speed))->choices.empty());
    for (const int type : {0, 23}) {
        speed.type = PropertyType(type);
        CHECK(makePropDesc(speed).status() == Status::WrongKind);
    }
}

TEST_CASE("every property of every class leads from its name to its number")
{
    OpenBook book;
    const CLASSTABLE& classes = *ClassTblOfObject(book.op());
    // The numbers asked for start at 1. The next test passes 0 instead, to ask a book about its
    // own properties.
    for (size_t number = 1; number < classes.rows.size(); number++) {
        for (const auto& property : classes.rows[number].properties) {
            CAPTURE(classes.rows[number].name);
            // Must stop the test if it fails, as the next lines go through the pointer.
            REQUIRE(property);
            CAPTURE(property->name);
            CHECK(book.get(Property::PropertyOfName, number, property->name) == ARG(property->number));
        }
    }
}

TEST_CASE("a book lists its properties, and knows each of them by name and by number")
{
    OpenBook book;
    const VALUE names = valueIn(book.get(Property::PropertyNames, book.packet()));
    CHECK(book.values.text(names)
          == "backgroundCount,caption,customColors,footer,header,icon,object,pageCount,script,size,uniqueName,"
             "userProperties,hotwordStyle,hotwordColor,windows,saveOnClose,palette,solidColorsEnabled,"
             "majorVersionNumber,minorVersionNumber,keepMenuBar,buildCacheFile,cacheFileType,activeCacheFile,"
             "HDMediaPath,CDMediaPath,sharedScript,isChanged,controlStyle,backgrounds,pages,openReadOnly,bounds,"
             "name,bookURL");

    // Leads each name to its number and back again, and keeps the numbers for the question below.
    std::vector<Property> all;
    for (const std::string& name : itemsOf(book.values, names)) {
        all.push_back(Property(book.get(Property::PropertyOfName, 0, name.c_str())));
        CHECK(book.text(Property::NameOfProperty, all.back()) == name);
    }
    // A zero property ends the array, since its address is passed without a length.
    all.emplace_back();
    // Given the properties that it has just listed, the book has no further ones to tell.
    CHECK(book.text(Property::PropertyNames, all.data()) == "");
    CHECK(book.text(Property::Object) == "Book");
    CHECK(book.text(Property::PropertyEnum, "isChanged") == "0,1,0,false,1,true");
    CHECK(getProperty(book.op(), Property::PropertyInfo, book.packet(), "flavour").status() == Status::UnknownClass);
    // A standard property that books don't have is refused in reading and in writing alike, not
    // passed over in silence.
    CHECK(getProperty(book.op(), Property::LineStyle).status() == Status::NotSupported);
    CHECK(setProperty(book.op(), Property::LineStyle).status() == Status::NotSupported);
}

TEST_CASE("a value for an enumerated property is a choice's name or a number within its range")
{
    OpenBook book;
    // The lock is held through the whole loop, which uses the viewer's record in each round.
    const RecordLock viewer = book.mainViewer();
    const struct {
        Property property;
        const char* text;
        int number;  // -1: refused
    } cases[] = {
        // clang-format off
        {Property::BorderStyle, "THINFRAME", 21}, {Property::BorderStyle, "rounded", -1},
        {Property::Tile, "3", 3},                 {Property::Tile, "7", -1},
        {Property::Magnification, "8", 8},        {Property::Magnification, "3", -1},
        {Property::Caption, "0", -1},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        const PropertyValueCheck check{c.property, book.values.string(c.text)};
        // Only the check is asked for, nothing is set on the viewer. A refused text isn't an
        // error: the call succeeds and gives noValue, so must() lets both kinds of case through.
        // "THINFRAME" becomes the integer 21, "7" for Tile becomes noValue.
        const VALUE checked = valueIn(must(getProperty(viewer.op(), Property::CheckedValue, book.packet(), &check)));
        CHECK(checked == (c.number < 0 ? noValue : makeValue(KindInteger, uint32_t(c.number))));
    }
}
