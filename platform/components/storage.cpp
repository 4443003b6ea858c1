// Storages and streams in memory. The objects are only views: an element that was replaced stays with
// those who have it open.

#include "platform/storage.h"

#include "platform/text.h"

#include <cstring>
#include <memory>

namespace platform {
namespace {

// Keeps a tree of named elements in memory and hands out objects for reading and changing it. A
// Storage or Stream holds one shared Element and, apart from a stream's position, no data of its
// own, so two views of one element see each other's changes at once. Storage finds children by
// name and opens or creates views on them, while copyElements rebuilds a tree through the
// destination's interface. A child has no way back to its parent, so an open view can outlive the
// storage it came from.
constexpr size_t longestName = 31;
// SetSize and Seek refuse anything larger, so a position plus a uint32_t count can't wrap in 64
// bits.
constexpr uint64_t largestStream = INT32_MAX;

struct Element {
    std::string name;
    STGTY type = STGTY_STORAGE;
    GUID clsid = {};
    std::vector<std::byte> bytes = {};
    std::vector<std::shared_ptr<Element>> children = {};

    STATSTG facts() const { return {name, type, bytes.size(), clsid}; }
};
using ElementPtr = std::shared_ptr<Element>;

bool isName(std::string_view name)
{
    return !name.empty() && name.size() <= longestName && name.find_first_of("\\/:!") == name.npos;
}

class Stream final : public ComObject<IStream> {
public:
    explicit Stream(ElementPtr element) : element_(std::move(element)) {}

    HRESULT Read(void* buffer, uint32_t bytes, uint32_t* read) override
    {
        const std::vector<std::byte>& all = element_->bytes;
        // Past the end the count is 0, which also keeps the subtraction from wrapping. With 10
        // bytes and the position at 8, asking for 5 gives 2, still with S_OK.
        const auto count = uint32_t(position_ < all.size() ? std::min<uint64_t>(bytes, all.size() - position_) : 0);
        if (count)
            std::memcpy(buffer, all.data() + position_, count);
        return advance(count, read);
    }
    HRESULT Write(const void* data, uint32_t bytes, uint32_t* written) override
    {
        // A position beyond the end leaves a gap that resize fills with zeros: 4 bytes, position
        // 10 and a write of 2 make 12 bytes. Past the limit nothing is written and the position
        // stays.
        if (position_ + bytes > element_->bytes.size() && FAILED(SetSize(position_ + bytes))) {
            advance(0, written);
            return STG_E_MEDIUMFULL;
        }
        if (bytes)
            std::memcpy(element_->bytes.data() + position_, data, bytes);
        return advance(bytes, written);
    }
    HRESULT Seek(int64_t distance, STREAM_SEEK from, uint64_t* position) override
    {
        const uint64_t start = from == STREAM_SEEK_CUR ? position_
            : from == STREAM_SEEK_END                  ? element_->bytes.size()
                                                       : 0;
        // A negative distance becomes a huge unsigned number and the sum wraps to the right place:
        // 10 and -3 give 7. A sum below 0 stays huge and is refused here too. Places past the end
        // are allowed.
        if (start + uint64_t(distance) > largestStream)
            return STG_E_INVALIDFUNCTION;
        position_ = start + uint64_t(distance);
        if (position)
            *position = position_;
        return S_OK;
    }
    HRESULT SetSize(uint64_t bytes) override
    {
        if (bytes > largestStream)
            return STG_E_MEDIUMFULL;
        // Positions aren't touched, so after shrinking, any stream on this element may stand past
        // the end; Read then gives 0 bytes.
        element_->bytes.resize(bytes);
        return S_OK;
    }
    HRESULT Commit() override { return S_OK; }
    HRESULT Stat(STATSTG* facts) override
    {
        *facts = element_->facts();
        return S_OK;
    }

private:
    HRESULT advance(uint32_t count, uint32_t* done)
    {
        position_ += count;
        if (done)
            *done = count;
        return S_OK;
    }

    ElementPtr element_;
    uint64_t position_ = 0;
};

HRESULT copyElements(const Element& from, IStorage& to)
{
    // After the first failure the remaining steps are skipped, but what was already copied stays
    // in the destination.
    HRESULT result = to.SetClass(from.clsid);
    // A copy of the list: the destination may be this storage.
    for (const ElementPtr& child : std::vector(from.children)) {
        ComPtr<IStream> stream;
        ComPtr<IStorage> storage;
        if (SUCCEEDED(result))
            result = child->type == STGTY_STREAM ? to.CreateStream(child->name, STGM_CREATE, stream.put())
                                                 : to.CreateStorage(child->name, STGM_CREATE, storage.put());
        if (SUCCEEDED(result))
            result = stream ? stream->Write(child->bytes.data(), uint32_t(child->bytes.size()), nullptr)
                            : copyElements(*child, *storage);
    }
    return result;
}

class Storage final : public ComObject<IStorage> {
public:
    explicit Storage(ElementPtr element) : element_(std::move(element)) {}

    HRESULT CreateStream(std::string_view name, uint32_t mode, IStream** stream) override
    {
        return create<Stream>(name, STGTY_STREAM, mode, stream);
    }
    HRESULT OpenStream(std::string_view name, IStream** stream) override
    {
        return open<Stream>(name, STGTY_STREAM, stream);
    }
    HRESULT CreateStorage(std::string_view name, uint32_t mode, IStorage** storage) override
    {
        return create<Storage>(name, STGTY_STORAGE, mode, storage);
    }
    HRESULT OpenStorage(std::string_view name, IStorage** storage) override
    {
        return open<Storage>(name, STGTY_STORAGE, storage);
    }
    HRESULT EnumElements(std::vector<STATSTG>* elements) override
    {
        elements->clear();
        for (const ElementPtr& child : element_->children)
            elements->push_back(child->facts());
        return S_OK;
    }
    HRESULT RenameElement(std::string_view name, std::string_view newName) override
    {
        const ElementPtr child = find(name), other = find(newName);
        if (!child)
            return STG_E_FILENOTFOUND;
        if (!isName(newName))
            return STG_E_INVALIDNAME;
        // Finding the child itself is no clash: "notes" may become "Notes", which find treats as
        // the same name.
        if (other && other != child)
            return STG_E_FILEALREADYEXISTS;
        child->name = newName;
        return S_OK;
    }
    HRESULT CopyTo(IStorage* destination) override
    {
        return destination ? copyElements(*element_, *destination) : E_POINTER;
    }
    HRESULT SetClass(const GUID& id) override
    {
        element_->clsid = id;
        return S_OK;
    }
    HRESULT Commit() override { return S_OK; }
    HRESULT Stat(STATSTG* facts) override
    {
        *facts = element_->facts();
        return S_OK;
    }

private:
    ElementPtr find(std::string_view name) const
    {
        // Names match whatever their case. The returned pointer shares ownership, so the element
        // survives being erased from the list.
        for (const ElementPtr& child : element_->children)
            if (child->name.size() == name.size() && CharUpper(child->name) == CharUpper(name))
                return child;
        return nullptr;
    }

    template<class View, class I> HRESULT open(std::string_view name, STGTY type, I** view)
    {
        *view = nullptr;
        const ElementPtr child = find(name);
        return child && child->type == type ? GiveOut(new View(child), view) : STG_E_FILENOTFOUND;
    }

    template<class View, class I> HRESULT create(std::string_view name, STGTY type, uint32_t mode, I** view)
    {
        *view = nullptr;
        if (!isName(name))
            return STG_E_INVALIDNAME;
        // Looks at the name alone, so a new stream can replace a storage. The old element is held
        // by its own pointer while it is erased, and the new one goes to the end of the list.
        if (const ElementPtr old = find(name)) {
            if (!(mode & STGM_CREATE))
                return STG_E_FILEALREADYEXISTS;
            std::erase(element_->children, old);
        }
        element_->children.emplace_back(new Element{std::string(name), type});
        return GiveOut(new View(element_->children.back()), view);
    }

    ElementPtr element_;
};

}

HRESULT StgCreateOnMemory(IStorage** storage) { return GiveOut(new Storage(std::make_shared<Element>()), storage); }

HRESULT CreateStreamOnMemory(std::span<const std::byte> bytes, IStream** stream)
{
    return GiveOut(new Stream(ElementPtr(new Element{"", STGTY_STREAM, {}, {bytes.begin(), bytes.end()}})), stream);
}

HRESULT ReadWholeStream(IStream* stream, std::vector<std::byte>* bytes)
{
    uint64_t size = 0;
    uint32_t read = 0;
    // The first seek tells the size, the second goes back so that Read starts at the first byte.
    // The limit is checked before the size is cut to 32 bits.
    if (FAILED(stream->Seek(0, STREAM_SEEK_END, &size)) || size > largestStream
        || FAILED(stream->Seek(0, STREAM_SEEK_SET, nullptr)))
        return STG_E_INVALIDFUNCTION;
    bytes->resize(size);
    const HRESULT result = stream->Read(bytes->data(), uint32_t(size), &read);
    // Drops what Read didn't deliver; the count starts at 0, so a Read that sets none leaves the
    // vector empty.
    bytes->resize(read);
    return result;
}

}
