// The finished handlers of a script, and the block that they become
// (pcode/block.h tells how it looks).
#pragma once

#include "common/types.h"
#include "compiler/inner/emit.h"
#include "pcode/block.h"

namespace compiler {

class HandlerArea {
public:
    // In any case of letters.
    bool HandlerDefined(std::string_view name, uint8_t kind) const;
    // Code with its literals; without any the handler only counts. Raises ScriptTooLarge.
    void AppendHandler(HandlerHeader header, std::span<const uint8_t> code, std::string_view name,
                       std::span<const DebugRecord> debug);

    uint16_t count() const { return uint16_t(index_.size()); }
    // Of the first handler, with its literals and its name.
    std::span<const uint8_t> code() const { return std::span(area_).subspan(handlerHeaderBytes); }
    bool hasDebugTable() const { return !debug_.empty(); }

    // The compiled script, movable. 0: no memory. Raises ScriptTooLarge.
    HGLOBAL makeBlock(bool withSource, uint16_t* size) const;
    // Groups of records, one for each handler: their number, the records. The word
    // 0xFFFF ends them.
    HGLOBAL makeDebugTable(uint16_t* size) const;

private:
    struct IndexEntry {
        uint16_t hash;
        uint16_t offset;
    };

    std::vector<IndexEntry> index_;
    std::vector<uint8_t> area_;
    std::vector<uint8_t> debug_;
    uint32_t messageMask_ = 0;
    bool notifies_ = false;
};

}
