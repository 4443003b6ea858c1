// User properties, on the book record.

#include "tests/base/books/openbook.h"

#include "base/books/inner/userproplist.h"
#include "base/model/transfer.h"
#include "base/value/simple.h"
#include "platform/memory.h"
#include "platform/test.h"

namespace {

// The bytes depend on the length as well as the position: a pattern of 10 starts 10, 17, 24, one
// of 32767 starts with 255. A value cut short or mixed up with another size is therefore noticed.
std::string pattern(size_t length)
{
    std::string bytes(length, 0);
    for (size_t i = 0; i < length; i++)
        bytes[i] = char(i * 7 + length);
    return bytes;
}

Status setBytes(OP owner, const char* name, const std::string& bytes)
{
    const auto request = USERPROPREQ::ofBytes(name, bytes.data(), bytes.size());
    return setProperty(owner, Property::UserProperty, &request).status();
}

// Asks for the size first and gives a buffer of exactly that many bytes. A property that isn't set
// has size 0 and comes back as an empty string.
std::string bytesOf(OP owner, const char* name)
{
    std::string bytes(size_t(must(getProperty(owner, Property::UserPropertySize, name))), '?');
    auto request = USERPROPREQ::ofBytes(name, bytes.data(), bytes.size());
    must(getProperty(owner, Property::UserProperty, &request));
    return bytes;
}

void setValue(OpenBook& book, const char* name, VALUE value)
{
    const auto request = USERPROPREQ::ofValue(book.packet(), name, value);
    book.set(Property::UserProperty, &request);
}

VALUE valueOf(OpenBook& book, const char* name)
{
    auto request = USERPROPREQ::ofValue(book.packet(), name, noValue);
    book.get(Property::UserProperty, &request);
    return request.value;
}

// Tries the ids 1 to 19, so a block with a higher id would not be counted.
size_t hugeBlocks(OpenBook& book)
{
    size_t count = 0;
    for (uint16_t id = 1; id < 20; id++)
        count += TestWalker(book.file()).hasHugeData(id, 1);
    return count;
}

std::vector<std::byte> streamOf(OP book)
{
    // One byte is far less than a list needs, so writing has to enlarge the memory. The handle to
    // free is therefore taken from the stream again afterwards.
    XFERSTREAM stream{.memory = GlobalAlloc(GHND, 1)};
    GlobalLock(stream.memory);
    REQUIRE(UserPropWriteStream(&stream, book, bookOf(book).userProperties));
    std::vector bytes(stream.data, stream.data + stream.position);
    GlobalFree(stream.memory);
    return bytes;
}

// The list that comes back belongs to no record yet: the caller stores its handle in the owner or
// deletes it.
Result<uint16_t> readList(OP owner, std::span<std::byte> bytes)
{
    XFERSTREAM stream{.data = bytes.data(), .limit = uint32_t(bytes.size())};
    return UserPropReadStream(&stream, owner);
}

}

TEST_CASE("values of any size get into another book through a stream, and are saved there")
{
    const size_t sizes[] = {0, 10, 32766, 32767, 100'000};
    std::vector<std::byte> stream;
    {
        OpenBook source;
        for (const size_t size : sizes)
            REQUIRE(setBytes(source.op(), std::to_string(size).c_str(), pattern(size)) == Status::Ok);
        // The values of 32767 and 100,000 bytes have blocks of their own, so 32766 is the largest
        // that stays with the record.
        CHECK(hugeBlocks(source) == 2);
        CHECK(checkBook(source.file()) == "");
        stream = streamOf(source.op());
    }
    OpenBook target;
    bookOf(target.op()).userProperties = must(readList(target.op(), stream));
    target.saveAndReopen();
    for (const size_t size : sizes)
        CHECK(bytesOf(target.op(), std::to_string(size).c_str()) == pattern(size));
    // The property set to no bytes is missing here, since an empty value is the same as none.
    CHECK(target.text(Property::UserProperties) == "10,32766,32767,100000");
    CHECK(checkBook(target.file()) == "");

    // One byte less than needed: the call fails but reports the full length, so a caller can try
    // again with enough room.
    auto request = USERPROPREQ::ofBytes("100000", stream.data(), 99'999);
    CHECK(getProperty(target.op(), Property::UserProperty, &request).status() == Status::BufferTooSmall);
    CHECK(request.length == 100'000);
    // A small or an empty value in place of a huge one must give up the huge block.
    setBytes(target.op(), "100000", "small");
    setBytes(target.op(), "32767", "");
    CHECK(hugeBlocks(target) == 0);
}

TEST_CASE("properties keep the order and the spelling with which they were first set")
{
    // The last name is the first in other letters, so it changes the value of "Colour" and leaves
    // its place and spelling.
    OpenBook book;
    for (const char* name : {"Colour", "b", "c", ":own", "d", "e", "COLOUR"})
        setValue(book, name, book.values.string(name));
    // An empty value removes "c", whatever the case of the name, and is no error for a name that
    // was never set.
    setValue(book, "C", emptyValue);
    setValue(book, "never set", emptyValue);
    VALUE number;
    VALUEnewDOUBLE(book.packet(), &number, 2.5);
    setValue(book, "d", number);
    // The stored text begins after the first two bytes, as the "e=counted" below shows. The length
    // of 10 includes those two and the closing zero.
    char counted[] = "..counted";
    USERPROPREQ request = USERPROPREQ::ofValue(book.packet(), "e", noValue);
    request.data = counted;
    request.length = sizeof counted;
    book.set(Property::UserProperty, &request);

    // ":own" was set but is not listed, and the callback below isn't told of it either.
    CHECK(book.text(Property::UserProperties) == "Colour,b,d,e");
    CHECK(kindOf(valueOf(book, "D")) == KindDouble);
    CHECK(valueOf(book, "c") == emptyValue);
    CHECK(setBytes(book.op(), "", "x") == Status::BadValue);

    std::string told;
    const UserPropTextCallback note = [](STATUS*, const char* name, const char* text, uint32_t, void* all) {
        *static_cast<std::string*>(all) += std::string(name) + "=" + text + " ";
        return 1;
    };
    CHECK(must(UserPropEnumText(book.packet(), book.op(), bookOf(book.op()).userProperties, note, &told)) == 1);
    CHECK(told == "Colour=COLOUR b=b d=2.5 e=counted ");
}

TEST_CASE("whichever allocation fails, a property has its old value or its new one")
{
    OpenBook book;
    for (const size_t size : {30'000, 31'000, 32'000, 90'000, 32'500}) {
        // The names come out as "0", "1000", "0", "0" and "500". So "0" is first set, then grows
        // from 30,000 to 32,000 bytes and then to 90,000, which needs a huge block.
        const std::string name = std::to_string(size % 2000), before = bytesOf(book.op(), name.c_str());
        // Has no upper bound: it ends with the first attempt that needs fewer allocations than the
        // one chosen to fail.
        for (int failing = 1;; failing++) {
            TestFailAllocation(failing);
            const bool done = setBytes(book.op(), name.c_str(), pattern(size)) == Status::Ok;
            TestFailAllocation(0);
            REQUIRE(bytesOf(book.op(), name.c_str()) == (done ? pattern(size) : before));
            TestWalker walker(book.file());
            // The blocks that the walk reaches must be all there are, so a failed attempt leaves
            // no huge block that nothing refers to.
            REQUIRE((walker.collect() && walker.hugeData.size() == hugeBlocks(book)));
            if (done)
                break;
        }
    }
}

TEST_CASE("a stream that is cut short or changed gives a sound list or none")
{
    OpenBook book;
    setBytes(book.op(), "large", pattern(33'000));
    setBytes(book.op(), "small", "abc");
    auto stream = streamOf(book.op());
    // Reads the bytes into a second list beside the book's own. A list that was accepted must pass
    // the check and is deleted, and a refused one must have cleaned up, so in both cases just the
    // book's own huge block is left.
    const auto attempt = [&](std::span<std::byte> bytes) {
        const auto list = readList(book.op(), bytes);
        TestWalker walker(book.file());
        if (list) {
            must(UserPropCheck(book.op(), *list, 0, &walker));
            must(UserPropDeleteAll(book.op(), *list));
        }
        REQUIRE(hugeBlocks(book) == 1);
        return list.status();
    };
    // All but the inside of the large value.
    for (size_t i = 0; i < stream.size(); i = i == 120 ? stream.size() - 30 : i + 1) {
        // The positions tried are 0 to 120 and the last 30.
        CAPTURE(i);
        CHECK(attempt(std::span(stream).first(i)) == Status::EndOfStream);
        stream[i] ^= std::byte{0x81};
        // The status is left open, because a changed byte may still give a valid list. The same
        // flip then restores the stream.
        attempt(stream);
        stream[i] ^= std::byte{0x81};
    }
}

TEST_CASE("the check refuses a broken list, and repairs a hash")
{
    OpenBook book;
    const OP op = book.op();
    // Taken from a new book, which already has a property: the media path that is read below.
    auto& entry = must(userPropEntries(op, bookOf(op).userProperties)).front();
    const auto passes = [&](uint32_t flags) {
        return TestWalker(book.file()).walk(handleOfRecord(op), WalkMode::Check, flags);
    };
    ++entry.hash;
    CHECK(checkBook(book.file()) == "class 1: kind 6 in UserProp; ");
    // After the repair the property is found by its name again, while an unknown kind of value is
    // refused even with leave to repair.
    CHECK(passes(WALK_MAY_REPAIR));
    CHECK(book.text(Property::HDMediaPath) == "<BookPath>");
    entry.kind = UserPropKind(3);
    CHECK(!passes(WALK_MAY_REPAIR));
    entry.kind = UserPropKind::Huge;
    CHECK(checkBook(book.file()) == "class 1: kind 5 in UserProp; ");
}
