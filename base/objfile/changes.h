// Counts of the changes to all open books, for those who remember what they have read:
// it is true for as long as the count stays.
//
// Nobody has to think of this when he changes a record. Marking it for the next save counts,
// and so does all that lets a segment go or forgets such a mark. The store counts every set
// and nearly every message too, for what isn't saved.
#pragma once

#include <cstdint>

namespace base {

struct BookChanges {
    uint64_t all = 1;
    // Without mere changes of values. While this one stays, objects and pages keep their names,
    // order and owners, and what was marked as changed still is.
    uint64_t ofStructure = 1;
    // While this one stays, each record with a near handle lies where it did.
    uint64_t ofPlaces = 1;
    // Set by whoever knows that the work in hand changes only a value, such as a colour or a text.
    bool onlyValues = false;
};

#pragma GCC visibility push(default)
extern BookChanges bookChanges;
#pragma GCC visibility pop

inline void countChangeOfValue() { bookChanges.all++; }

inline void countChangeOfStructure()
{
    bookChanges.all++;
    bookChanges.ofStructure++;
    bookChanges.ofPlaces++;
}

inline void countChange() { bookChanges.onlyValues ? countChangeOfValue() : countChangeOfStructure(); }

}
