/*
 * Tests the value heap, first by long random programs that run against it and against a simple
 * model of what it should hold. RandomProgram picks an action, does it in the heap and in Model
 * alike, and compares contents, frames and references of the two. TestHeap registers a heap and
 * has the references it takes and gives back counted in counts, which the tests share. The shorter
 * tests fix limits and rules: the largest value, the number of frames, when the client is asked to
 * collect, and how frames follow code that moves.
 */
#include "base/value/heap.h"

#include "base/value/value.h"
#include "common/records.h"
#include "generated/scripterror.h"

#include <doctest/doctest.h>

#include <cstring>
#include <map>
#include <random>
#include <string>

namespace {

// Counts what the heap holds of the store.
std::map<uint32_t, int> counts;

VALUE addReference(VALUE reference)
{
    counts[reference.word]++;
    return reference;
}

// An entry goes at zero, so an empty map means that as many were released as added. One release
// too many leaves -1 behind and shows up as well.
void releaseReference(VALUE reference)
{
    if (--counts[reference.word] == 0)
        counts.erase(reference.word);
}

struct TestHeap {
    explicit TestHeap(HEAPCALLBACK callback = nullptr) : heap(HeapRegister(callback))
    {
        // The map is shared, so a second TestHeap would wipe the counts of a first one still in
        // use.
        counts.clear();
        countReferencesWith(addReference, releaseReference);
    }
    ~TestHeap() { HeapDeregister(heap); }

    void* make(uint16_t frame, uint32_t size) { return VLHeapAlloc(heap, frame, KindString, size); }
    bool isAlive(VALUE value) { return HeapValidateValue(heap, value); }

    VALUEHEAP* heap;
};

// What the heap should hold: objects filled with a byte of their own, and
// references, by frame.
struct Model {
    // The contents are one byte repeated, so fill and size are enough to check the whole object.
    struct Object {
        VALUE value;
        uint32_t size;
        uint8_t fill;
        bool isSafe;  // made in a section that is still open
    };
    // slot is the value that the heap gave for the reference in this frame, held the reference it
    // stands for.
    struct Reference {
        VALUE slot, held;
        bool isSafe;
    };
    struct Frame {
        std::vector<Object> objects;
        std::vector<Reference> references;
    };
    // Starts with one empty frame, number 0, which closeFrame leaves open.
    std::vector<Frame> frames{1};
};

class RandomProgram {
public:
    explicit RandomProgram(uint32_t seed) : random_(seed) {}

    void run(int steps)
    {
        for (int step = 0; step < steps; step++) {
            CAPTURE(step);
            act();
            if (fault_)
                FAIL(std::string(fault_));
        }
        // The order matters: frames first, as the sections begun in them end with them, then the
        // sections left in frame 0, because a sweep spares what was made in an open section. After
        // that a sweep with nothing marked has to empty the heap down to one page.
        while (model_.frames.size() > 1)
            closeFrame();
        leaveAllSections();
        sweep(0, 0);
        CHECK(test_.heap->globalGrowth == 0);
        CHECK(counts.empty());
        int pages = 0;
        for (const uint16_t slot : test_.heap->pageTable)
            pages += slot != 0;
        CHECK(pages == 1);
    }

private:
    void expect(bool holds, const char* fault)
    {
        // Keeps the first fault, since later ones may just follow from it. The loop in run reports
        // it after the step, with the step's number.
        if (!holds && !fault_)
            fault_ = fault;
    }

    // limit must not be 0, so callers look for an empty list first.
    uint32_t below(uint32_t limit) { return uint32_t(random_()) % limit; }
    bool chance(uint32_t percent) { return below(100) < percent; }

    void act()
    {
        // Of 1000 steps about 500 make, 300 free, 50 refer, 50 open or close a frame, 40 enter or
        // leave a section, 55 check and 5 sweep. More is made than freed, so objects pile up for
        // the sweeps, about 1750 in a run of 350,000 steps.
        const uint32_t dice = below(1000);
        if (dice < 500)
            make();
        else if (dice < 800)
            free();
        else if (dice < 850)
            refer();
        else if (dice < 900)
            chance(50) ? openFrame() : closeFrame();
        else if (dice < 940)
            chance(50) ? enterSection() : leaveSection();
        else if (dice < 995)
            checkOne(below(uint32_t(model_.frames.size())));
        else
            sweep(below(uint32_t(model_.frames.size())), 70);
    }

    uint16_t anyFrame()
    {
        // Prefers the newest frame, but older ones get and lose objects too while newer ones are
        // open.
        return uint16_t(chance(70) ? model_.frames.size() - 1 : below(uint32_t(model_.frames.size())));
    }

    void make()
    {
        const uint16_t frame = anyFrame();
        // Nine sizes in ten are below 60, about one in 200 goes up to the limit, and the rest are
        // below 2000. A size of 0 can come up too.
        const uint32_t size = chance(90) ? below(60) : chance(95) ? below(2000) : below(heapObjectLimit + 1);
        void* const data = test_.make(frame, size);
        expect(data, "there was no room");
        if (!data)
            return;
        const auto fill = uint8_t(random_());
        std::memset(data, fill, size);
        model_.frames[frame].objects.push_back({HeapPointerToValue(test_.heap, data), size, fill, !sections_.empty()});
    }

    void check(const Model::Object& object, uint32_t frame)
    {
        const auto* const data = static_cast<const uint8_t*>(HeapValueToPointer(test_.heap, object.value));
        expect(test_.isAlive(object.value), "a value is gone");
        expect(HeapValueToFrame(test_.heap, object.value) == frame, "a value has changed its frame");
        // A block given out twice, or a write past the end of a neighbour, shows as a byte that is
        // not the fill.
        expect(std::all_of(data, data + object.size, [&](uint8_t byte) { return byte == object.fill; }),
               "a value has changed");
    }

    void checkOne(uint32_t frame)
    {
        const auto& objects = model_.frames[frame].objects;
        if (!objects.empty())
            check(objects[below(uint32_t(objects.size()))], frame);
        for (const auto& reference : model_.frames[frame].references) {
            VALUE held;
            expect(HeapValueToCdbValue(test_.heap, reference.slot, &held) && held == reference.held,
                   "a reference is gone");
        }
    }

    void free()
    {
        const uint16_t frame = anyFrame();
        auto& objects = model_.frames[frame].objects;
        if (objects.empty())
            return;
        auto& object = objects[chance(50) ? objects.size() - 1 : below(uint32_t(objects.size()))];
        // The last chance to see the contents, as the model forgets the object now.
        check(object, frame);
        VLHeapFree(test_.heap, HeapValueToPointer(test_.heap, object.value));
        // The last entry fills the gap, since the order in the list has no meaning. object may be
        // that entry itself.
        object = objects.back();
        objects.pop_back();
    }

    void refer()
    {
        const uint16_t frame = anyFrame();
        // Three kinds and 200 even numbers make 600 references, few enough for the same one to
        // come up again in a frame.
        const VALUE held = makeValue(KIND(KindCdbBook + below(3)), below(200) * 2);
        VALUE slot;
        expect(HeapFindCDBValue(test_.heap, frame, held, &slot), "a reference found no slot");
        for (auto& reference : model_.frames[frame].references) {
            if (reference.slot != slot)
                continue;
            // A repeated reference gets the slot it already has, so it must not be listed twice.
            // Asking for it again inside a section protects it from then on.
            reference.isSafe = reference.isSafe || !sections_.empty();
            return;
        }
        model_.frames[frame].references.push_back({slot, held, !sections_.empty()});
    }

    void openFrame()
    {
        if (model_.frames.size() == 40)
            return;
        expect(HeapCreateFrame(test_.heap, 0x10000, 0), "a frame could not be opened");
        model_.frames.emplace_back();
    }

    // Sections end before the frame in which they began.
    void closeFrame()
    {
        const size_t newest = model_.frames.size() - 1;
        if (newest == 0)
            return;
        // leaveSection takes a section only if it belongs to the newest frame, so these must end
        // before the frame is dropped from the model.
        while (!sections_.empty() && sections_.back().second == newest)
            leaveSection();
        for (const auto& object : model_.frames[newest].objects)
            check(object, uint32_t(newest));
        // Closing lets go of all that was made since the frame was opened.
        const uint32_t before = test_.heap->protectedCount;
        HeapReleaseFrame(test_.heap);
        model_.frames.pop_back();
        // If the count fell, some protection has ended, and the model then takes it from all it
        // holds. It may so expect less than the heap still keeps, which the checks allow.
        if (test_.heap->protectedCount < before)
            unprotectAll();
    }

    void enterSection()
    {
        if (sections_.size() < 5)
            sections_.emplace_back(HeapEnterCritSect(test_.heap), model_.frames.size() - 1);
    }

    void leaveSection()
    {
        // Sections and frames must nest, so a section begun in an older frame stays open until the
        // newer frames are closed.
        if (sections_.empty() || sections_.back().second != model_.frames.size() - 1)
            return;
        HeapLeaveCritSect(test_.heap, sections_.back().first);
        sections_.pop_back();
        // What was made in an inner section stays protected until the outermost one is left.
        if (sections_.empty())
            unprotectAll();
    }

    void leaveAllSections()
    {
        VLHeapClearCritSect(test_.heap);
        sections_.clear();
        unprotectAll();
    }

    void unprotectAll()
    {
        for (auto& frame : model_.frames) {
            for (auto& object : frame.objects)
                object.isSafe = false;
            for (auto& reference : frame.references)
                reference.isSafe = false;
        }
    }

    // Marks a part of what could die. The rest must be gone afterwards, and what
    // was made in an open section must not.
    void sweep(uint32_t frame, uint32_t percentKept)
    {
        auto& [objects, references] = model_.frames[frame];
        std::vector<Model::Object> keptObjects;
        for (const auto& object : objects) {
            const bool isMarked = chance(percentKept);
            if (isMarked)
                HeapMarkFrame(test_.heap, HeapValueToPointer(test_.heap, object.value));
            // A safe object stays although it was not marked. One that is neither leaves the model
            // and is not looked at again.
            if (isMarked || object.isSafe)
                keptObjects.push_back(object);
        }
        std::vector<Model::Reference> keptReferences;
        for (const auto& reference : references) {
            const bool isMarked = chance(percentKept);
            if (isMarked)
                expect(HeapMarkCdbValue(test_.heap, reference.slot, uint16_t(frame)), "a reference is gone");
            if (isMarked || reference.isSafe)
                keptReferences.push_back(reference);
        }
        HeapSweepFrame(test_.heap, uint16_t(frame));
        objects = std::move(keptObjects);
        references = std::move(keptReferences);
        for (const auto& object : objects)
            check(object, frame);
        size_t held = 0, counted = 0;
        for (const auto& each : model_.frames)
            held += each.references.size();
        for (const auto& [reference, count] : counts)
            counted += size_t(count);
        // The store may count more than the model knows, because the model can forget protection
        // early. Fewer means that a reference still in use was let go.
        expect(held <= counted, "a reference was released too early");
    }

    TestHeap test_;
    Model model_;
    std::vector<std::pair<uint32_t, size_t>> sections_;  // what the enter answered, and the frame
    std::mt19937 random_;
    const char* fault_ = nullptr;
};

}

TEST_CASE("a long random program finds every value as it left it, and no memory is lost")
{
    for (uint32_t seed = 1; seed <= 3; seed++) {
        CAPTURE(seed);
        RandomProgram(seed).run(350'000);
    }
}

TEST_CASE("65462 bytes are the largest value")
{
    TestHeap test;
    CHECK(test.make(0, 65462));
    // 65463 is one byte too many. 65536 is 0 in its lower 16 bits, and 0xFFFFFFFF wraps to a small
    // number as soon as a little is added, so both would slip through a check made after such a
    // step.
    for (const uint32_t size : {65463u, 65536u, 0xFFFFFFFFu}) {
        CAPTURE(size);
        // Cleared so that 8191 must come from this call and not from the size before.
        test.heap->lastError = ScriptError::None;
        CHECK_FALSE(test.make(0, size));
        CHECK(test.heap->lastError == 8191);
    }
}

TEST_CASE("a sweep keeps what an address points into, in the frame that was named")
{
    TestHeap test;
    HeapCreateFrame(test.heap, 0x10000, 0);
    test.make(1, 10);
    void* const data = test.make(1, 40);
    const VALUE kept = HeapPointerToValue(test.heap, data);
    // The address lies inside the object but is refused, because the object is in frame 1 and not
    // 0. Bytes 0 to 39 belong to it, so + 39 marks it and + 40 does not.
    CHECK_FALSE(HeapMarkPointer(test.heap, 0, AddrOf(data) + 20));
    CHECK_FALSE(HeapMarkPointer(test.heap, 1, AddrOf(data) + 40));
    CHECK(HeapMarkPointer(test.heap, 1, AddrOf(data) + 39));
    VALUE slot;
    CHECK(HeapFindCDBValue(test.heap, 1, makeValue(KindCdbBook, 8), &slot));
    CHECK_FALSE(HeapCdbFree(test.heap, slot));  // only the global frame's
    CHECK(HeapValidateCdbValue(test.heap, slot));
    // The slot was not marked, so the sweep drops it and gives its reference back, which leaves
    // counts empty.
    HeapSweepFrame(test.heap, 1);
    CHECK(test.isAlive(kept));
    CHECK_FALSE(HeapValidateCdbValue(test.heap, slot));
    CHECK(counts.empty());
}

TEST_CASE("1024 nested handlers have frames, one more is refused")
{
    TestHeap test;
    while (test.heap->frameCount < 1024) {
        REQUIRE(HeapCreateFrame(test.heap, 0x10000, 0));
        // The newest frame has the number frameCount - 1; a value made in it shows that the frame
        // can be used and is not just counted.
        REQUIRE(test.make(test.heap->frameCount - 1, 20));
    }
    CHECK_FALSE(HeapCreateFrame(test.heap, 0x10000, 0));
}

TEST_CASE("the client is asked to collect after 256 KB, and when 64 MB are full")
{
    // Static, because the callback is a lambda that captures nothing and could not reach local
    // variables.
    static int asked;
    static VALUEHEAP* full;
    asked = 0;
    full = nullptr;
    TestHeap test([](uint32_t message, ARG, ARG) -> ARG {
        asked += message == 0;
        // Nothing is marked, so this sweep frees what frame 0 holds. While full is null the
        // request is only counted and the heap gets no room back.
        if (full)
            HeapSweepFrame(full, 0);
        return 0;
    });
    int made = 0;
    for (; asked == 0; made++)
        REQUIRE(test.make(0, 60'000));
    // Four values make 240,000 bytes, still below the 262,144 of 256 KB; the fifth brings 300,000.
    CHECK(made == 5);

    while (test.heap->lastError == 0)
        test.make(0, 60'000);
    CHECK(test.heap->lastError == 8058);
    full = test.heap;
    // The callback now makes room when it is asked, so the size that just failed succeeds.
    CHECK(test.make(0, 60'000));
}

TEST_CASE("frames of a handler whose code moves run it at its new place")
{
    static std::vector<std::pair<ARG, ARG>> asked;
    asked.clear();
    TestHeap test([](uint32_t message, ARG which, ARG place) -> ARG {
        if (message != 1)
            return 0;
        asked.emplace_back(which, place);
        // The answer becomes the handler address of the frames that ran the old code.
        return place ? place + 29 : 0x50029;
    });
    // An entry: 29 bytes, its name's place in the word at 5.
    const uint16_t slot = SlotAlloc(1000);
    const Addr32 entry = Addr32(slot) << 16 | 100;
    storeNumber<uint16_t>(PtrOf(entry + 5), 40);
    std::strcpy(static_cast<char*>(PtrOf(entry + 40)), "name");
    // Frames 1 and 3 run the same entry, and frame 2 runs another handler, whose address must not
    // change.
    for (const Addr32 owner : {entry + 29, Addr32{0x70000}, entry + 29})
        HeapCreateFrame(test.heap, owner, 0);

    // The length counts from entry: 30 bytes include entry + 29, where the frames run, and 29 end
    // just before it.
    CHECK(HeapHandlerIsActive(entry, 30));
    CHECK_FALSE(HeapHandlerIsActive(entry, 29));
    CHECK(HeapScanHdlrSegs(slot, 0) == 1);
    CHECK(HeapScanHdlrSegs(slot, 1) == 0);
    // Two frames run the entry, but the callback is asked once. The upper half of the first number
    // is the length of the entry: the name begins at 40 and takes four letters and a closing zero,
    // which makes 45.
    CHECK(asked == std::vector<std::pair<ARG, ARG>>{{45 << 16 | 1, 0}});
    CHECK(HeapGetHandler(test.heap, 1) == 0x50029);
    CHECK(HeapGetHandler(test.heap, 2) == 0x70000);
    CHECK(HeapGetHandler(test.heap, 3) == 0x50029);
    // The frames have left the slot, so a further scan finds nothing to move.
    CHECK(HeapScanHdlrSegs(slot, 0) == 0);

    // The frames at 0x50029 lie within the 100 bytes from 0x50000 and follow to the new place.
    // This time the length comes from the caller, and the callback is told where the code has
    // gone.
    CHECK(HeapHandlerMoved(0x50000, 100, 0x60000) == 0x60000);
    CHECK(asked.back() == std::pair<ARG, ARG>{100 << 16 | 1, 0x60000});
    CHECK(HeapGetHandler(test.heap, 3) == 0x60000 + 29);
    SlotFree(slot);
}
