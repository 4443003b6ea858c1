// Records on their way from one open book into another, which is the current one.
#pragma once

#include "base/authoring/inner/resourceplaces.h"
#include "base/display/resourcetransfer.h"
#include "base/model/fonts.h"
#include "base/model/loaded.h"
#include "base/model/storedreferences.h"
#include "base/store/trust.h"
#include "common/stored.h"

#include <functional>
#include <map>

namespace base {

// All that it has put into the target goes again when it ends, unless it is kept.
class [[nodiscard]] Import {
public:
    Import(BookEntry& source, BookEntry& target);
    ~Import();
    Import(const Import&) = delete;
    Import& operator=(const Import&) = delete;

    void keep() { undo_.clear(); }
    // Steps are undone from the last to the first. They must not need a lock that has been given up.
    void onFailure(std::function<void()> step) { undo_.push_back(std::move(step)); }

    // A layer of the target with all that it holds and uses, in no list yet. A page gets that background.
    Result<OH> copyLayer(OH layer, OH background = 0);
    // Those with a name that no viewer of the target has. Never the main one.
    Status copyViewers();
    // What was copied, with its number in the target. References in it that lead to what was copied too stay
    // among the copies; others go on leading into the source.
    void noteCopy(ObjectClass objectClass, uint32_t number, uint32_t numberOfCopy);
    void settleReferences(OP layer);

    BookEntry& source;
    BookEntry& target;

private:
    Status copyResources(const ResourcePlaces& places);
    Status copyFont(Stored<uint16_t>& font);
    Status copyFontsOfText(OP block);
    Status copyScript(OP original, OP copy, Stored<uint16_t>& script, uint8_t form);
    Status copyWhatObjectUses(OP original, OP copy);
    Status copyViewer(OP original);

    void settle(OP owner, Stored<uint16_t>& userProperties, const BookEntry& holder) const;

    const bool leavesScripts_ = mustLeaveScripts(source, target);
    std::map<StoredReference::Part, uint32_t> copies_;
    std::vector<std::function<void()>> undo_;
    RESREMAP resources_;
};

}
