// Where layers, objects and texts keep the resources that they use.
#pragma once

#include "base/model/resources.h"
#include "base/model/textrecords.h"

#include <vector>

namespace base {

// Good until a block of the segment is allocated or freed. The id is never 0.
struct ResourcePlace {
    ResourceType type;
    Stored<uint16_t>* storedId;
};
using ResourcePlaces = std::vector<ResourcePlace>;

// None of them has the resources that hold a long script. What is damaged is left out.
ResourcePlaces resourcesOfLayer(OP layer);
// With those of its own texts; a record field has none.
ResourcePlaces resourcesOfObject(OP object);
ResourcePlaces resourcesOfText(OP block);
ResourcePlaces resourcesOfViewer(OP viewer);
ResourcePlaces resourcesOfBook(OP book);

std::vector<OP> textsOfObject(OP object);
std::span<TextRun> runsOfText(OP block);

}
