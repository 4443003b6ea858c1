// bookinfo [--check] <book>: lists what a book's file holds and checks all of it.
//
// A second opinion: it shares no code with the object store and knows the format
// by itself. It is found wrong when a book is, or when one of the two is.
//
// Prints a line for each block, its position first. Answers 0 when the book is
// sound, 1 when it is damaged ("damaged:" lines tell where), 2 when it can't be read.
// With --check, a sound file is then opened by the store (bookcheck.cpp), where each
// record looks at itself.
//
// bookinfo --codepage N <book>: says that its texts are in that one, and changes nothing else. A book that didn't name
// its code page gets that of the settings with which it is saved, and they may have been somebody else's.

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

// The whole file, read once by main(). Positions stored in a book count from its first byte, also
// when a program stands in front of the book.
std::string file;
// Chooses the last line and main()'s answer. Code that has to know whether one single step went
// well asks claim() instead.
int damages = 0;

// Counts and goes on, so one run can tell of many damages. The parts go straight to printf: a
// std::string has to be given as c_str(), and 64-bit values are cast to fit %llu.
template<class... Parts> void damaged(const char* format, Parts... parts)
{
    std::printf("damaged: ");
    std::printf(format, parts...);
    std::printf("\n");
    damages++;
}

// Bytes of the file. What lies behind the end reads as 0 and is reported by claim().
uint32_t u8(uint64_t at) { return at < file.size() ? uint8_t(file[at]) : 0; }
// Lowest byte first: the bytes 34 12 give 0x1234.
uint32_t u16(uint64_t at) { return u8(at) | u8(at + 1) << 8; }
uint32_t u32(uint64_t at) { return u16(at) | u16(at + 2) << 16; }

// A stretch of the file and what it is called in messages.
struct Part {
    // 64 bits wide, so that a sum of two 32-bit values from a damaged book can't wrap round and
    // seem to fit.
    uint64_t position, bytes;
    std::string name;
};
// Whatever was claimed, in the order of reading. checkOverlaps() needs it complete.
std::vector<Part> parts;

// False: it doesn't lie in the file.
bool claim(uint64_t position, uint64_t bytes, std::string name)
{
    const bool fits = position + bytes <= file.size();
    if (!fits)
        damaged("%s at %llu ends behind the file", name.c_str(), (unsigned long long)position);
    // One that doesn't fit is kept with 0 bytes. checkOverlaps() drops those, so it isn't reported
    // a second time as an overlap.
    parts.push_back({position, fits ? bytes : 0, std::move(name)});
    return fits;
}

// Filled by readClassNames() before the directory is read, since readSegment() prints from it at
// once.
std::map<uint32_t, std::string> classNames;

std::string className(uint32_t number)
{
    const auto found = classNames.find(number);
    return found != classNames.end() && !found->second.empty() ? found->second
        : number == 0                                          ? "block"
                                                               : "class " + std::to_string(number);
}

// The table of classes is a chain of entries in one segment, each with a number and a name.
void readClassNames(uint64_t root, uint32_t table)
{
    // The upper half of the table's address is a segment, the lower half a place in it.
    const uint32_t segment = table >> 16;
    // Goes down the directory by itself, one hex digit for each level, the lowest first: segment
    // 1234 is found through entries 4, 3, 2 and 1. An empty entry gives 0 and ends the search.
    uint64_t position = root;
    for (int level = 0; level < 4 && position; level++)
        position = u32(position + (segment >> 4 * level & 15) * (level == 3 ? 24 : 20));
    // Below 6 the subtraction that follows would wrap round.
    if (table == 0 || position < 6)
        return;
    // Places in a segment count from 6 bytes before it. It is the same start that readHeap() gets
    // from a heap 2 bytes inside.
    const uint64_t start = position - 6;
    for (uint32_t entry = u16(start + (table & 0xFFFF) + 6); entry; entry = u16(start + entry)) {
        std::string name;
        // A name's place of 0 makes 'at' equal to 'start', and the name stays empty. Otherwise it
        // ends at the first control character, which a byte behind the file's end is too, or after
        // 64 characters.
        for (uint64_t at = start + u16(start + entry + 8); at > start && u8(at) >= ' ' && name.size() < 64; at++)
            name += char(u8(at));
        // A number seen before ends the walk. Without this a chain that leads back into itself
        // would never end.
        if (!classNames.emplace(u16(start + entry + 4), name).second)
            return;
    }
}

// A heap of records. Its places count from 8 bytes before it.
struct Heap {
    // Places of the blocks in use, not of their data, which begins 6 bytes further on.
    std::set<uint32_t> used;
    uint32_t freeBytes = 0;
};

// Walks the heap twice: from block to block, and then along the list of free ones, which must name
// the same free blocks. After a broken link it answers what it has found until then, so further
// damages may be reported by those who use the result.
Heap readHeap(uint64_t at, uint64_t bytes, const std::string& name)
{
    Heap heap;
    // The heap's first two bytes hold its length and stand at place 8. The first block is at 16,
    // and its 6 bytes of links make 22 the smallest end.
    const uint64_t start = at - 8;
    const uint32_t end = 8 + u16(at);
    if (u16(at) != bytes || end % 2 || end < 22) {
        damaged("%s: %llu bytes hold a heap of %u", name.c_str(), (unsigned long long)bytes, u16(at));
        return heap;
    }
    std::set<uint32_t> free;
    uint32_t block = 16, last = 0;
    while (block) {
        // Blocks stand at even places, so the lowest bit of a link is free to say that the block
        // is in use: 65 means in use, and the next one at 64.
        const uint32_t link = u16(start + block), next = link & ~1u;
        // The last block has no next one and reaches to the end. Each step must go at least 6
        // bytes forward, so the walk can't run in a circle.
        if ((next ? next : end) < block + 6 || next + 6 > end) {
            damaged("%s: block %u leads to %u", name.c_str(), block, next);
            return heap;
        }
        (link & 1 ? heap.used : free).insert(block);
        // Counted with its links: a free block at 64 with the next one at 100 gives 36 bytes.
        if (!(link & 1))
            heap.freeBytes += (next ? next : end) - block;
        // The stored value carries the same bit for "in use", so it is kept here as well.
        last = block | (link & 1);
        block = next;
    }
    if (u16(start + 12) != last)
        damaged("%s: the last block is %u, not %u", name.c_str(), last, u16(start + 12));
    // The highest bit of this word is no part of the number. readSegment() asks for it as 0x8000.
    if ((u16(start + 14) & 0x7FFF) != heap.used.size())
        damaged("%s: %zu blocks are in use, not %u", name.c_str(), heap.used.size(), u16(start + 14) & 0x7FFF);
    uint32_t previous = 0;
    // The list runs both ways, with the next block at 2 and the previous one at 4. As each block
    // is erased when it is met, a second visit fails like one to a block that isn't free.
    for (uint32_t at = u16(start + 10); at; at = u16(start + at + 2)) {
        if (!free.erase(at) || u16(start + at + 4) != previous) {
            damaged("%s: the list of free blocks breaks at %u", name.c_str(), at);
            return heap;
        }
        previous = at;
    }
    if (!free.empty())
        damaged("%s: %zu free blocks are in no list", name.c_str(), free.size());
    return heap;
}

// Banks and handles behind a segment; answers how long they are.
uint64_t readTables(uint64_t at, const std::string& name)
{
    // 'at' moves on through the tables, and the length is measured from here.
    const uint64_t start = at;
    const uint32_t banks = u16(at + 2);
    if (u16(at) != 1) {
        damaged("%s: its tables have version %u", name.c_str(), u16(at));
        return 0;
    }
    const uint64_t entries = at + 4;
    at = entries + 12 * banks;
    // Banks are numbered from 1, so index 0 gets a filler.
    std::vector<uint64_t> positions = {0};
    for (uint32_t i = 0; i < banks; i++) {
        positions.push_back(at);
        // The banks follow each other without gaps, so the place of each comes from the lengths of
        // those before it.
        at += u32(entries + 12 * i + 4);
        if (u32(entries + 12 * i + 8))
            damaged("%s: an address is stored with bank %u", name.c_str(), i + 1);
        // Stops here, since what follows would be read as zeros. The answer 0 leaves the tables
        // out of what the segment claims.
        if (at > file.size()) {
            damaged("%s: bank %u ends behind the file", name.c_str(), i + 1);
            return 0;
        }
    }
    if (u16(at) != 1)
        damaged("%s: its handles have version %u", name.c_str(), u16(at));
    const uint32_t stateCount = u16(at + 2);
    const uint64_t states = at + 4;
    at = states + 4 * stateCount;
    const uint32_t handles = u16(at);
    at += 2;

    // Each handle takes its record out again. What remains has none, and index 0 stays empty, so a
    // handle to bank 0 fails.
    std::vector<std::set<uint32_t>> records(banks + 1);  // places of data
    for (uint32_t i = 1; i <= banks; i++) {
        // A bank for which the table of states is too short counts as state 0.
        const uint32_t bytes = u32(entries + 12 * (i - 1) + 4), state = i < stateCount ? u16(states + 4 * i) : 0;
        const std::string bank = name + " bank " + std::to_string(i);
        // An empty bank must have state 0, any other 1 or 2. In state 1 it holds a heap, 2 bytes
        // inside as in a segment. In state 2 the one place a handle can name is 12.
        if (state != (bytes == 0 ? 0 : state == 2 ? 2 : 1))
            damaged("%s: %u bytes in state %u", bank.c_str(), bytes, state);
        else if (state == 1)
            for (const uint32_t block : readHeap(positions[i] + 2, bytes - 2, bank).used)
                records[i].insert(block + 6);
        else if (state == 2)
            records[i].insert(12);
    }
    for (uint32_t i = 0; i < handles; i++) {
        const uint32_t bank = u16(at + 8 * i), offset = u16(at + 8 * i + 2);
        // Entries with bank 0xFFFF name nothing, and handle 0 may be blank.
        if (bank == 0xFFFF || (i == 0 && bank == 0))
            continue;
        // The bank is compared first, as it is the index for what follows. erase() also finds a
        // second handle to the same record. The record names its handle 10 bytes before its data:
        // for data at 22 that is byte 12 of the bank.
        if (bank > banks || !records[bank].erase(offset) || u16(positions[bank] + offset - 6 - 4) != i)
            damaged("%s: handle %u names no record (bank %u, %u)", name.c_str(), i, bank, offset);
    }
    for (uint32_t i = 1; i <= banks; i++)
        if (!records[i].empty())
            damaged("%s bank %u: %zu records have no handle", name.c_str(), i, records[i].size());
    return at + 8 * handles - start;
}

void readSegment(uint64_t entry, uint32_t number)
{
    // 16 bits can't hold 65536, so a length of 0 stands for it.
    const uint64_t position = u32(entry), bytes = u16(entry + 12) ? u16(entry + 12) : 65536;
    char name[32];
    std::snprintf(name, sizeof name, "segment %04x", number);
    if (position + bytes > file.size()) {
        claim(position, bytes, name);
        return;
    }
    // The number is known three times: by the way through the directory, in the entry, and at the
    // start of the segment.
    if (u16(entry + 20) != number || u16(position) != number)
        damaged("%s is called %04x in the directory and %04x in itself", name, u16(entry + 20), u16(position));
    const Heap heap = readHeap(position + 2, bytes - 2, name);
    // This is the word in which readHeap() found the number of used blocks. The principal record
    // is the block at 16, and its class stands 2 bytes into it, at position + 12.
    const bool hasPrincipal = u16(position + 8) & 0x8000 && heap.used.contains(16);
    const uint32_t mainClass = hasPrincipal ? u16(position + 12) : 0;
    if (u16(entry + 22) != mainClass)
        damaged("%s: its class is %u, not %u", name, mainClass, u16(entry + 22));
    const uint64_t tables = u16(entry + 8) & 0x4000 ? readTables(position + bytes, name) : 0;
    // Claimed as one part, and only now, because the length of the tables comes from reading them.
    claim(position, bytes + tables, name);
    std::map<uint32_t, int> counts;
    // The block at 16 adds 0, so it may make an entry for its class but isn't counted among the
    // others.
    for (const uint32_t block : heap.used)
        counts[u16(position - 6 + block + 2)] += block != 16;
    std::string others;
    for (const auto& [recordClass, count] : counts)
        if (count > 0)
            others += (others.empty() ? "; " : ", ") + std::to_string(count) + " " + className(recordClass);
    std::printf("%10llu %s: %s, %llu bytes, %llu of tables, %zu records, %u bytes free%s\n",
                (unsigned long long)position, name, className(mainClass).c_str(), (unsigned long long)bytes,
                (unsigned long long)tables, heap.used.size(), heap.freeBytes, others.c_str());
}

struct Count {
    uint32_t segments = 0;
    uint32_t room = 0;  // free entries below
};

// A block of the directory. The lowest digit of a number chooses the entry of the root.
Count readDirectory(uint64_t position, int level, uint32_t digits)
{
    // Segments that one entry leads to at each level: 16 entries of 4096 at the root make 65536.
    constexpr uint32_t below[] = {4096, 256, 16, 1};
    const uint32_t entryBytes = level == 3 ? 24 : 20;
    char name[32];
    std::snprintf(name, sizeof name, "directory %d/%03x", level, digits);
    Count count;
    // The answer is then no segments and no room, so the entry above may be reported too.
    if (!claim(position, 16 * entryBytes, name))
        return count;
    std::printf("%10llu %s\n", (unsigned long long)position, name);
    for (uint32_t i = 0; i < 16; i++) {
        const uint64_t entry = position + i * entryBytes;
        // With digits 5, entry 2 of level 1 gives 25, in hex.
        const uint32_t number = digits | i << 4 * level;
        if (u32(entry) == 0) {
            count.room += below[level];
            continue;
        }
        if (level == 3) {
            readSegment(entry, number);
            count.segments++;
            continue;
        }
        // Blocks of the last level have 16 entries of 24 bytes, the others 16 of 20.
        if (u16(entry + 12) != (level == 2 ? 384 : 320))
            damaged("%s: block %u has %u bytes", name, i, u16(entry + 12));
        // The depth ends at level 3 whatever the entries say, so a directory that leads back into
        // itself comes to an end.
        const Count found = readDirectory(u32(entry), level + 1, number);
        if (u16(entry + 16) != found.segments || (u16(entry + 18) & 1) != (found.room == 0))
            damaged("%s: block %u holds %u segments and room for %u; %u are counted, full %u", name, i, found.segments,
                    found.room, u16(entry + 16), u16(entry + 18));
        count.segments += found.segments;
        count.room += found.room;
    }
    return count;
}

void readHugeData(uint64_t position, uint32_t bytes)
{
    for (uint32_t page = 0; position; page++) {
        const std::string name = "huge page " + std::to_string(page);
        const uint32_t capacity = u16(position + 8);
        if (!claim(position, bytes, name))
            return;
        // The page's own number must be its place in the chain, so a chain that runs in a circle
        // ends here. Eight entries take 12 + 96 = 108 bytes.
        if (page > 15 || u16(position) != page || capacity < 8 || capacity > 4088 || capacity % 8
            || bytes != 12 + 12 * capacity) {
            damaged("%s: number %u, %u entries in %u bytes", name.c_str(), u16(position), capacity, bytes);
            return;
        }
        std::printf("%10llu %s\n", (unsigned long long)position, name.c_str());
        uint32_t used = 0;
        for (uint32_t i = 0; i < capacity; i++) {
            const uint64_t entry = position + 12 + 12 * i;
            // Page in the highest digit, entry from 1 in the other three: entry 0 of page 1 is
            // 1001. At most 4088 entries keep the two apart.
            const uint32_t size = u32(entry), at = u32(entry + 8), id = (i + 1) | page << 12;
            if (size == 0)
                continue;
            used++;
            if (size >> 31 || at == 0) {
                damaged("huge data %04x is not in the book", id);
                continue;
            }
            claim(at, size, "huge data " + std::to_string(id));
            std::printf("%10u huge data %04x: %u bytes\n", at, id, size);
        }
        if (used != u16(position + 10))
            damaged("%s: %u entries are in use, not %u", name.c_str(), used, u16(position + 10));
        const uint64_t next = u32(position + 2);
        // Read before 'position' moves on, because this page tells the length of the next.
        bytes = u16(position + 6);
        position = next;
    }
}

std::vector<Part> readFreeSpace(uint64_t position, uint32_t bytes)
{
    std::vector<Part> free;
    if (!position || !claim(position, bytes, "free list"))
        return free;
    const uint32_t count = u16(position);
    // Entries in use and spare ones have 8 bytes each, behind 4 of counts: 3 and room for 5 make
    // 68.
    if (4 + 8 * (count + u16(position + 2)) != bytes || count == 0)
        damaged("the free list has %u entries and room for %u in %u bytes", count, u16(position + 2), bytes);
    uint64_t behind = 0;
    // Entry i ends at 12 + 8 * i, so a count that is too high doesn't lead out of the list.
    for (uint32_t i = 0; i < count && 12 + 8 * i <= bytes; i++) {
        const uint64_t at = u32(position + 4 + 8 * i), size = u32(position + 8 + 8 * i);
        // Rising, and with a gap between any two. The last one, and no other, reaches to 4 GB:
        // from 5000 on it has 4294962296 bytes. That is why free space isn't claimed, for it would
        // end behind the file.
        if ((i > 0 && at <= behind) || size == 0 || (i + 1 == count) != (at + size == uint64_t{1} << 32))
            damaged("free entry %u (%llu, %llu bytes) is out of order", i, (unsigned long long)at,
                    (unsigned long long)size);
        behind = at + size;
        free.push_back({at, size, "free space"});
        std::printf("%10llu free: %llu bytes\n", (unsigned long long)at, (unsigned long long)size);
    }
    return free;
}

// No byte belongs to two things. One that belongs to none is lost, which does no harm.
void checkOverlaps(const std::vector<Part>& free)
{
    std::vector<Part> all = parts;
    all.insert(all.end(), free.begin(), free.end());
    std::erase_if(all, [](const Part& part) { return part.bytes == 0; });
    std::ranges::sort(all, {}, &Part::position);
    uint64_t behind = 0, lost = 0;
    // The part that reaches furthest, which needn't be the one before: after 0-100 and 10-20, a
    // part at 50 overlaps the first. It is set before it is used, as nothing can begin before 0.
    const Part* longest = nullptr;
    for (const Part& part : all) {
        if (part.position < behind)
            damaged("%s and %s overlap at %llu", longest->name.c_str(), part.name.c_str(),
                    (unsigned long long)part.position);
        else
            lost += part.position - behind;
        if (part.position + part.bytes > behind) {
            behind = part.position + part.bytes;
            longest = &part;
        }
    }
    std::printf("lost: %llu bytes\n", (unsigned long long)lost);
}

constexpr int codePages[] = {874, 932, 936, 949, 950, 1250, 1251, 1252, 1253, 1254, 1255, 1256, 1257, 1258};

int nameCodePage(const char* path, int64_t book, int page)
{
    const char bytes[] = {char(page), char(page >> 8)};
    // 'in' together with 'out' keeps what the file holds. 'out' alone would empty it.
    std::fstream out(path, std::ios::binary | std::ios::in | std::ios::out);
    // Nothing is written unless the book was found and the page is in the list. flush() makes a
    // failed write show here.
    if (book >= 0 && std::ranges::find(codePages, page) != std::end(codePages) && out.seekp(book + 8)
        && out.write(bytes, sizeof bytes).flush())
        return 0;
    std::fprintf(stderr, "%s can't have code page %d\n", path, page);
    return 2;
}

// A program in front of a book says somewhere in its resources where the book begins.
int64_t findBook()
{
    const std::string magic = "\x03JBO";
    // The magic may also turn up by chance inside the program, so the search goes on until one has
    // its place noted in front of it.
    for (size_t at = 0; (at = file.find(magic, at)) != std::string::npos; at++) {
        if (at == 0)
            return 0;
        const char place[] = {char(at), char(at >> 8), char(at >> 16), char(at >> 24)};
        if (file.starts_with("MZ") && file.find(std::string(place, 4)) < at)
            return int64_t(at);
    }
    return -1;
}

}

int main(int argc, char** argv)
{
    const bool checksRecords = argc == 3 && argv[1] == std::string("--check");
    const bool namesPage = argc == 4 && argv[1] == std::string("--codepage");
    // Any number of arguments that doesn't fit leaves no path, and that leads to the usage.
    const char* const path = argc == 2 + checksRecords + 2 * namesPage ? argv[argc - 1] : "";
    std::ifstream in(path, std::ios::binary);
    if (!in) {
        if (*path)
            std::perror(path);
        else
            std::fprintf(stderr, "usage: bookinfo [--check | --codepage N] <book>\n");
        return 2;
    }
    file.assign(std::istreambuf_iterator<char>(in), {});

    const int64_t book = findBook();
    // Ends here, without looking at anything but where the book begins.
    if (namesPage)
        return nameCodePage(path, book, std::atoi(argv[2]));
    // A negative place has to be caught before the conversion makes it a huge one. 278 is the end
    // of the last field read below, at 276.
    if (book < 0 || !claim(uint64_t(book), 278, "header")) {
        damaged("this is no book");
        return 1;
    }
    // The program's bytes belong to something too. Otherwise they would count as lost.
    if (book > 0)
        claim(0, uint64_t(book), "program");
    const auto base = uint64_t(book);
    std::printf("%10llu header: type %08x, flags %08x, code page %u\n", (unsigned long long)base, u32(base + 4),
                u32(base + 232), u16(base + 8));
    const std::string oldBytes = std::string(path) + ".undo";
    // The bit alone, without the file beside the book, falls through to the next check and is a
    // damage.
    if (u32(base + 232) >> 31 && std::filesystem::exists(oldBytes)) {
        std::printf(
            "Its last save was cut short. Whoever opens it next gets the book from before, with the help of %s\n",
            oldBytes.c_str());
        return 1;
    }
    if (u32(base + 232) >> 16)
        damaged("flags %08x", u32(base + 232));
    readClassNames(u32(base + 270), u32(base + 244));
    const Count count = readDirectory(u32(base + 270), 0, 0);
    // The count has 16 bits, so the book is full at 65535 and not at 65536.
    if (count.segments != u16(base + 274) || (u16(base + 276) & 1) != (count.segments >= 65535))
        damaged("the book holds %u segments; %u are counted, full %u", count.segments, u16(base + 274),
                u16(base + 276));
    readHugeData(u32(base + 260), u16(base + 256));
    // Has to come last: it compares everything claimed until then.
    checkOverlaps(readFreeSpace(u32(base + 264), u16(base + 268)));
    std::printf(damages ? "%d damages\n" : "sound\n", damages);
    if (damages || !checksRecords)
        return damages ? 1 : 0;
    // execl() replaces this program together with its buffers, and lines not yet written would be
    // lost.
    std::fflush(stdout);
    const auto checker = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "bookcheck";
    // Comes back only if it failed. Otherwise the checker's answer is the answer of this program.
    execl(checker.c_str(), checker.c_str(), path, nullptr);
    std::perror(checker.c_str());
    return 2;
}
