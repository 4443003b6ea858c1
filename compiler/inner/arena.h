// Memory of one compilation: handed out in order, given back as a whole.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace compiler {

// Allocation only moves next_ forward within the newest chunk. Everything made here dies with the
// arena, so no pointer or text from it may be kept longer.
class Arena {
public:
    Arena() = default;
    // Up to 16 chunks of the standard size go back to the thread's store, 1,040,000 bytes at most;
    // the others are freed.
    ~Arena()
    {
        for (auto& chunk : chunks_)
            if (chunk.size == chunkBytes && spare().size() < mostSpare)
                spare().push_back(std::move(chunk));
    }
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;

    void* allocate(size_t bytes)
    {
        // Rounded up to a multiple of 16 to keep next_ aligned for the types that make() accepts:
        // 20 becomes 32.
        bytes = (bytes + 15) & ~size_t{15};
        if (bytes > size_t(end_ - next_))
            addChunk(bytes);
        return std::exchange(next_, next_ + bytes);
    }

    // Nothing is destroyed one by one.
    template<class T, class... Arguments> T* make(Arguments&&... arguments)
    {
        // The arena runs no destructors, so a type that needs one is refused at compile time.
        static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= 16);
        return new (allocate(sizeof(T))) T(std::forward<Arguments>(arguments)...);
    }

    template<class T> T* array(size_t count)
    {
        static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= 16);
        // The parentheses set numbers and pointers to zero.
        return new (allocate(count * sizeof(T))) T[count]();
    }

    // A copy with a NUL behind it.
    std::string_view keep(std::string_view text)
    {
        char* const copy = static_cast<char*>(allocate(text.size() + 1));
        std::copy(text.begin(), text.end(), copy);
        copy[text.size()] = 0;
        return {copy, text.size()};
    }

private:
    struct Chunk {
        std::unique_ptr<std::byte[]> bytes;
        size_t size;
    };
    static constexpr size_t chunkBytes = 65000, mostSpare = 16;

    // Kept for the next compilation: fresh memory costs more than filling it.
    static std::vector<Chunk>& spare()
    {
        thread_local std::vector<Chunk> chunks = [] {
            std::vector<Chunk> none;
            // Room for all spares is reserved at once, so the destructor's push_back needn't
            // allocate.
            none.reserve(mostSpare);
            return none;
        }();
        return chunks;
    }

    void addChunk(size_t bytes)
    {
        // A larger request gets a chunk of its own size. What was left in the previous chunk is
        // not used again.
        const size_t size = std::max(bytes, chunkBytes);
        if (size == chunkBytes && !spare().empty()) {
            chunks_.push_back(std::move(spare().back()));
            spare().pop_back();
        } else {
            chunks_.push_back({std::make_unique_for_overwrite<std::byte[]>(size), size});
        }
        next_ = chunks_.back().bytes.get();
        end_ = next_ + size;
    }

    std::vector<Chunk> chunks_;
    std::byte* next_ = nullptr;
    std::byte* end_ = nullptr;
};

}
