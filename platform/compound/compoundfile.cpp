// Compound files, read into a storage and written from one by libgsf.

#include "platform/compoundfile.h"

#include "platform/hosting.h"
#include "platform/inner/path.h"
#include "platform/inner/wide.h"

#include <gsf/gsf.h>
#include <memory>

namespace platform {
namespace {

// Turns the bytes of a compound file into a tree of storages and streams and back, with libgsf
// handling the format. Reading goes through readCompoundFile, which makes an empty storage in
// memory and has readStorage fill it by recursion; only a complete tree is given out. Writing goes
// through writeStorage, which walks a storage in the same way. Both recursions share one limit of
// depth, and reading also draws on one budget of bytes for the whole tree. The holder here drops
// the reference to a libgsf object at the end of its scope.
template<class T> using Held = std::unique_ptr<T, decltype([](T* object) { g_object_unref(object); })>;
using ClassBytes = std::array<guint8, sizeof(GUID)>;

// The root is level 0. A storage at level 64 may exist, but only an empty one.
constexpr int deepestStorage = 64;

// What libgsf has to say about a damaged file is in our answer.
class Silence {
public:
    Silence()
    {
        for (size_t i = 0; i < handlers_.size(); ++i)
            handlers_[i] = g_log_set_handler(
                domains[i], G_LOG_LEVEL_MASK, [](auto, auto, auto, auto) {}, nullptr);
    }
    ~Silence()
    {
        for (size_t i = 0; i < handlers_.size(); ++i)
            g_log_remove_handler(domains[i], handlers_[i]);
    }
    // A copy would remove the same handlers a second time.
    Silence(const Silence&) = delete;
    Silence& operator=(const Silence&) = delete;

private:
    static constexpr const char* domains[] = {"", "libgsf", "libgsf:msole"};
    std::array<guint, std::size(domains)> handlers_;
};

// The streams together can't hold more than the file does: `room` is what is left of that.
bool readStream(GsfInput* from, IStream& to, uint64_t& room)
{
    const auto size = uint64_t(gsf_input_size(from));
    // Compared before the buffer is made, so a false size in a damaged file can't ask for more
    // memory than the file is long. With a room of 1000, a stream of 600 leaves 400, and a
    // following one of 500 is refused.
    if (size > room)
        return false;
    room -= size;
    std::vector<guint8> bytes(size);
    return size == 0
        || (gsf_input_read(from, size, bytes.data()) && SUCCEEDED(to.Write(bytes.data(), uint32_t(size), nullptr)));
}

bool readStorage(GsfInfile* from, IStorage& to, uint64_t& room, int depth)
{
    ClassBytes classId = {};
    gsf_infile_msole_get_class_id(GSF_INFILE_MSOLE(from), classId.data());
    to.SetClass(std::bit_cast<GUID>(classId));
    for (int i = 0; i < gsf_infile_num_children(from); ++i) {
        const Held<GsfInput> child(gsf_infile_child_by_index(from, i));
        if (!child || !gsf_input_name(child.get()) || depth == deepestStorage)
            return false;
        const std::string name = FromUtf8(gsf_input_name(child.get()));
        ComPtr<IStream> stream;
        ComPtr<IStorage> storage;
        // The number of children is negative for a stream. An empty storage answers 0 and so
        // remains a storage.
        const bool isRead = gsf_infile_num_children(GSF_INFILE(child.get())) < 0
            ? SUCCEEDED(to.CreateStream(name, 0, stream.put())) && readStream(child.get(), *stream, room)
            : SUCCEEDED(to.CreateStorage(name, 0, storage.put()))
                && readStorage(GSF_INFILE(child.get()), *storage, room, depth + 1);
        if (!isRead)
            return false;
    }
    return true;
}

HRESULT readCompoundFile(GsfInput* input, IStorage** storage)
{
    const Held<GsfInfile> file(gsf_infile_msole_new(input, nullptr));
    ComPtr<IStorage> made;
    StgCreateOnMemory(made.put());
    auto room = uint64_t(gsf_input_size(input));
    // A half-filled storage is released with `made`; the caller gets either the whole tree or an
    // error.
    return file && readStorage(file.get(), *made, room, 0) ? GiveOut(made.get(), storage) : STG_E_DOCFILECORRUPT;
}

bool writeStream(IStream& from, GsfOutput* to)
{
    std::vector<std::byte> bytes;
    return SUCCEEDED(ReadWholeStream(&from, &bytes))
        && (bytes.empty() || gsf_output_write(to, bytes.size(), reinterpret_cast<const guint8*>(bytes.data())));
}

// What is too deep to be read again isn't written.
bool writeStorage(IStorage& from, GsfOutfile* to, int depth)
{
    STATSTG own;
    std::vector<STATSTG> elements;
    if (FAILED(from.Stat(&own)) || FAILED(from.EnumElements(&elements))
        || (depth == deepestStorage && !elements.empty()))
        return false;
    gsf_outfile_msole_set_class_id(GSF_OUTFILE_MSOLE(to), std::bit_cast<ClassBytes>(own.clsid).data());
    return std::ranges::all_of(elements, [&](const STATSTG& element) {
        const bool isStorage = element.type == STGTY_STORAGE;
        const Held<GsfOutput> child(gsf_outfile_new_child(to, Utf8(element.name).c_str(), isStorage));
        if (!child)
            return false;
        ComPtr<IStream> stream;
        ComPtr<IStorage> storage;
        const bool isWritten = isStorage
            ? SUCCEEDED(from.OpenStorage(element.name, storage.put()))
                && writeStorage(*storage, GSF_OUTFILE(child.get()), depth + 1)
            : SUCCEEDED(from.OpenStream(element.name, stream.put())) && writeStream(*stream, child.get());
        // The close stands first so that a failed write can't skip it. Each child is closed before
        // the next one is begun.
        return gsf_output_close(child.get()) && isWritten;
    });
}

}

HRESULT StgOpenOnMemory(std::span<const std::byte> bytes, IStorage** storage)
{
    *storage = nullptr;
    const Silence silence;
    // With false, libgsf neither copies nor frees the bytes, so they must stay in place until the
    // reading is done.
    const Held<GsfInput> input(
        gsf_input_memory_new(reinterpret_cast<const guint8*>(bytes.data()), gsf_off_t(bytes.size()), false));
    return readCompoundFile(input.get(), storage);
}

HRESULT StgBytes(IStorage* storage, std::vector<std::byte>* bytes)
{
    const Held<GsfOutput> output(gsf_output_memory_new());
    const Held<GsfOutfile> file(gsf_outfile_msole_new(output.get()));
    const bool isWritten = writeStorage(*storage, file.get(), 0);
    // Closing makes libgsf finish the file in `output`, so it has to come before the bytes are
    // fetched. It also happens after a failed write, and then `bytes` stays as it was.
    if (!gsf_output_close(GSF_OUTPUT(file.get())) || !isWritten)
        return STG_E_MEDIUMFULL;
    const auto* const first =
        reinterpret_cast<const std::byte*>(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(output.get())));
    // The memory belongs to `output`, which goes at the end of this function, hence the copy.
    bytes->assign(first, first + gsf_output_size(output.get()));
    return S_OK;
}

HRESULT OleCreateFromFile(const char* file, IOleClientSite* site, IStorage* storage, IUnknown** object)
{
    *object = nullptr;
    const Silence silence;
    const Held<GsfInput> input(gsf_input_stdio_new(NativePath(file).c_str(), nullptr));
    ComPtr<IStorage> source;
    const HRESULT result = input ? readCompoundFile(input.get(), source.put()) : STG_E_FILENOTFOUND;
    return FAILED(result) ? result : OleCreateFromStorage(source.get(), site, storage, object);
}

}
