// What the clipboard's commands and those of scripts share (copying/newcomers.cpp).
#pragma once

#include "base/model/objectstreams.h"

namespace base {

class ClipData;
struct LAYERENTRY;
struct OBJATTRS;

// Objects that were read into a layer. They are freed again, also from its lists, unless they are kept.
class [[nodiscard]] Newcomers {
public:
    explicit Newcomers(LAYERENTRY& layer) : layer_(layer) {}
    ~Newcomers();
    Newcomers(const Newcomers&) = delete;
    Newcomers& operator=(const Newcomers&) = delete;

    Status read(HGLOBAL block, Arrival arrival);
    void add(OP object) { objects_.push_back(object); }
    // In front of all, or in the group that the current thread has entered; moved by the offset both ways.
    Status place(int offset);
    std::span<const OP> objects() const { return objects_; }
    std::vector<OP> keep() { return std::exchange(objects_, {}); }

private:
    LAYERENTRY& layer_;
    std::vector<OP> objects_;
    bool areFromStream_ = false;
};

// An object of data that are no transfer stream, with an id (copying/foreigndata.cpp).
enum class Attempt : bool { First, Second };
Status makeForeignObject(Newcomers& made, OP layer, ClipData& data, const PASTEINFO& request, const OBJATTRS& defaults,
                         Attempt attempt);

// As far as its layer is.
Status prepareIn(LAYERENTRY& layer, OP object);
// Whether the group round it has two members left when that many go.
bool groupCanSpare(OP object, size_t count);
bool PageInAnyView(const LAYERENTRY* page);

// What a failed write is reported as, unless the object is of a kind that can't be copied.
Result<GlobalBlock> failingAs(Status reason, Result<GlobalBlock> block);

}
