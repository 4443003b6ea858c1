// What the files of the dialogs that choose a resource share.
#pragma once

#include "base/model/resources.h"
#include "platform/control.h"

#include <optional>
#include <string>
#include <vector>

namespace runtime {

enum class ChooserKind {
    Plain,
    OfOtherBook,  // without the buttons that change the book
    Graphic,      // with "<None>", the name, and more buttons
};

// The id 0 is none. Nothing: the user has cancelled (resourcedialogs/chooser.cpp).
std::optional<RESREF> runChooser(HWND owner, ChooserKind kind, const RESREF& first, std::vector<ResourceType> types);

// The lines of the list (resourcedialogs/items.cpp).

// "" for a type that can't be chosen.
std::string ResourceTypeName(ResourceType type);
std::string nameOfResource(const RESREF& resource);
// Without the clips that are hidden.
std::vector<uint16_t> listedResources(ResourceType type, uint16_t book);
uint32_t itemHeightOf(ResourceType type);
void DrawResourceItem(const DRAWITEMSTRUCT& item, const RESREF& resource);

// What the buttons do (resourcedialogs/resourcecommands.cpp). Cancelled: the user has given up.

// The reference names the new one afterwards.
Status ImportResource(HWND dialog, RESREF& resource);
Status duplicateResource(HWND dialog, RESREF& resource);
Status ReplaceResource(HWND dialog, RESREF& resource);
Status ExportResource(HWND dialog, RESREF& resource);
Status RemoveResource(HWND dialog, RESREF& resource);

}
