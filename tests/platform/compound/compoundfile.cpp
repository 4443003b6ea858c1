// Storages as the bytes of compound files.

#include "platform/compoundfile.h"

#include <doctest/doctest.h>

#include <fstream>
#include <map>
#include <random>

using namespace platform;

namespace {

using Bytes = std::vector<std::byte>;

// Every stream by its path, and the class of every storage.
void collect(IStorage& storage, const std::string& path, std::map<std::string, Bytes>& all)
{
    STATSTG own;
    std::vector<STATSTG> elements;
    storage.Stat(&own);
    storage.EnumElements(&elements);
    // The class is part of the key, and the entry stays empty. Two storages with different classes
    // therefore give different maps.
    all[path + StringFromCLSID(own.clsid)];
    for (const STATSTG& element : elements) {
        ComPtr<IStream> stream;
        // An element is tried as a storage first and as a stream only if that fails.
        if (ComPtr<IStorage> inner; storage.OpenStorage(element.name, inner.put()) == S_OK)
            collect(*inner, path + element.name + "/", all);
        else if (storage.OpenStream(element.name, stream.put()) == S_OK)
            ReadWholeStream(stream.get(), &all[path + element.name]);
    }
}

auto contentsOf(IStorage& storage)
{
    std::map<std::string, Bytes> all;
    collect(storage, "", all);
    return all;
}

ComPtr<IStorage> threeLevels()
{
    ComPtr<IStorage> root;
    StgCreateOnMemory(root.put());
    // level walks down while root keeps the top for the caller.
    ComPtr<IStorage> level = root;
    for (uint32_t depth = 1; depth <= 3; ++depth) {
        level->SetClass(StandardGuid(depth));
        // Compound files keep streams below 4096 bytes in small sectors, so 4095 and 4096 lie on
        // both sides of that limit.
        for (const uint32_t size : {0u, 100u, 4096u, depth == 2 ? 70000u : 4095u}) {
            Bytes bytes(size);
            // The pattern starts at size + depth, so that streams differ: 100 bytes at depth 2
            // begin with 102. It repeats after 251 bytes, which fits no sector size, so exchanged
            // sectors show.
            std::ranges::generate(bytes, [n = size + depth]() mutable { return std::byte(n++ % 251); });
            ComPtr<IStream> stream;
            REQUIRE(level->CreateStream("caf\xe9 " + std::to_string(size), 0, stream.put()) == S_OK);
            stream->Write(bytes.data(), size, nullptr);
        }
        // The temporary copy keeps the parent alive while put() overwrites level with the child.
        ComPtr(level)->CreateStorage("inner", 0, level.put());
    }
    return root;
}

}

TEST_CASE("a storage comes back from its bytes, also after a change and through a copy")
{
    const ComPtr<IStorage> original = threeLevels();
    Bytes bytes;
    ComPtr<IStorage> read, copy;
    REQUIRE(StgBytes(original.get(), &bytes) == S_OK);
    REQUIRE(StgOpenOnMemory(bytes, read.put()) == S_OK);
    CHECK(contentsOf(*read) == contentsOf(*original));
    // Three levels with four streams and a class each make 15, and the empty storage inside the
    // last adds its class.
    CHECK(contentsOf(*read).size() == 16);

    const std::string file = std::string(std::getenv("VELLUMIA_HOME")) + "/storage.doc";
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is read.
    std::ofstream(file).write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    GUID id;
    CHECK(GetClassFile(("C:" + file).c_str(), &id) == S_OK);
    CHECK(id == StandardGuid(1));

    // The root holds "caf\xe9 0", and names that differ only in case are the same, accented
    // letters included.
    CHECK(read->RenameElement("INNER", "CAF\xc9 0") == STG_E_FILEALREADYEXISTS);
    CHECK(read->RenameElement("INNER", "outer") == S_OK);
    StgCreateOnMemory(copy.put());
    REQUIRE(read->CopyTo(copy.get()) == S_OK);
    // bytes is overwritten although read was opened from it and is compared again below.
    REQUIRE(StgBytes(copy.get(), &bytes) == S_OK);
    REQUIRE(StgOpenOnMemory(bytes, copy.put()) == S_OK);
    CHECK(contentsOf(*copy) == contentsOf(*read));
    CHECK(contentsOf(*copy).at("outer/caf\xe9 70000").size() == 70000);
}

TEST_CASE("a storage is written only as deep as it is read")
{
    ComPtr<IStorage> root, read;
    StgCreateOnMemory(root.put());
    ComPtr<IStorage> innermost = root;
    int depth = 0;
    for (Bytes bytes; StgBytes(root.get(), &bytes) == S_OK; ++depth) {
        REQUIRE(StgOpenOnMemory(bytes, read.put()) == S_OK);
        REQUIRE(ComPtr(innermost)->CreateStorage("inner", 0, innermost.put()) == S_OK);
    }
    // Rounds 0 to 64 wrote a root with that many storages inside one another; with 65 it is
    // refused.
    CHECK(depth == 65);
}

TEST_CASE("damaged compound files are refused or read, and nothing else happens")
{
    Bytes good;
    REQUIRE(StgBytes(threeLevels().get(), &good) == S_OK);
    // The fixed seed gives the same damage in every run.
    std::mt19937 random(1);
    int refused = 0;
    for (int i = 0; i < 500; ++i) {
        // The tables lie in the header and at the end.
        Bytes bytes = good;
        for (int changes = 0; changes < 3; ++changes)
            bytes[i % 4 == 0 ? random() % 80 : bytes.size() - 1 - random() % 3500] =
                std::byte(random() % 3 ? random() : 0xFF);
        // Every tenth file is also cut at a random length, which may be zero.
        bytes.resize(i % 10 == 0 ? random() % bytes.size() : bytes.size());
        ComPtr<IStorage> storage;
        // Damage may miss what matters, so a file that still opens is fine too.
        refused += StgOpenOnMemory(bytes, storage.put()) == STG_E_DOCFILECORRUPT;
    }
    CHECK(refused > 100);
}
