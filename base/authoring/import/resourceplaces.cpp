// Every field of a record that holds the stored id of a resource.

#include "base/authoring/inner/resourceplaces.h"

#include "base/model/book.h"
#include "base/model/button.h"
#include "base/model/layer.h"
#include "base/model/stored.h"
#include "base/model/viewer.h"
#include "base/tables/objectclass.h"

namespace base {
namespace {

// Collects pointers to the stored-id fields of a record, so that a caller can compare the ids or
// change them in place. Each resourcesOf function starts an empty list, and every field passes
// through here, where an id of 0 is dropped. Blocks that hang off a record are looked up first and
// give nothing when the lookup fails. An object's list takes in those of its texts, which are
// found by textsOfObject and walked run by run through runsOfText.
void add(ResourcePlaces& places, ResourceType type, Stored<uint16_t>& storedId)
{
    if (storedId != 0)
        places.push_back({type, &storedId});
}

void addSharedScript(ResourcePlaces& places, OP record, uint16_t nearOffset)
{
    // The block names its own type next to the id, so the type isn't fixed here as it is for a
    // palette or an icon.
    if (const auto script = storedNear<StoredResourceRef>(record, nearOffset))
        add(places, (*script)->type, (*script)->storedId);
}

void addRareData(ResourcePlaces& places, OP object)
{
    auto* const rare = static_cast<RareData*>(ObjNearHandleToOP(object, scriptedOf(object).rareData));
    const uint32_t size = storedBytesFrom(rare);
    // A block that ends before sharedScriptType is left alone altogether, since the image fields
    // may not be whole.
    if (size < offsetof(RareData, sharedScriptType))
        return;
    add(places, ResourceType(rare->dragImageType.get()), rare->dragImageId);
    add(places, ResourceType(rare->noDropImageType.get()), rare->noDropImageId);
    // The shared script needs both the version and the full size. An older or shorter block still
    // gives its two images.
    if (rare->version >= RareData::currentVersion && size >= sizeof(RareData))
        add(places, ResourceType(rare->sharedScriptType.get()), rare->sharedScriptId);
}

}

ResourcePlaces resourcesOfLayer(OP layer)
{
    ResourcePlaces places;
    addSharedScript(places, layer, layerOf(layer).sharedScript);
    const auto extra = storedNear<LayerExtra>(layer, layerOf(layer).extra);
    // The version must match exactly here, while rare data also takes later ones. A page never
    // gives a backdrop, even if it has the extra block.
    if (classOf(layer) == ObjectClass::Background && extra && (*extra)->version == LayerExtra::currentVersion)
        add(places, ResourceType((*extra)->backdropType.get()), (*extra)->backdropId);
    return places;
}

ResourcePlaces resourcesOfObject(OP object)
{
    ResourcePlaces places;
    addRareData(places, object);
    if (classOf(object) == ObjectClass::Button)
        if (const auto pictures = storedNear<ButtonPictures>(object, buttonOf(object).pictures))
            for (RESSLOT& slot : (*pictures)->slots)
                add(places, slot.type, slot.storedId);
    for (const OP text : textsOfObject(object))
        std::ranges::copy(resourcesOfText(text), std::back_inserter(places));
    return places;
}

ResourcePlaces resourcesOfText(OP block)
{
    ResourcePlaces places;
    // In a graphic run the low word is the near offset of a slot: 0x00010234 leads to 0x0234.
    // Other runs pass 0, so that a colour is never taken for an offset.
    for (const TextRun& run : runsOfText(block))
        if (const auto slot = storedNear<RESSLOT>(block, run.isGraphic ? LOWORD(run.colorOrGraphic.get()) : 0))
            add(places, (*slot)->type, (*slot)->storedId);
    return places;
}

ResourcePlaces resourcesOfViewer(OP viewer)
{
    ResourcePlaces places;
    ViewerRecord& record = viewerOf(viewer);
    add(places, ResourceType::Icon, record.icon);
    add(places, ResourceType::Menu, record.menuBar);
    addSharedScript(places, viewer, record.sharedScript);
    return places;
}

ResourcePlaces resourcesOfBook(OP book)
{
    ResourcePlaces places;
    add(places, ResourceType::Palette, bookOf(book).palette);
    addSharedScript(places, book, bookOf(book).sharedScript);
    return places;
}

std::vector<OP> textsOfObject(OP object)
{
    std::vector<OP> texts;
    const bool isComboBox = classOf(object) == ObjectClass::ComboBox;
    // A combo box keeps its text where a field does, and has its items as a second text. A plain
    // field puts null in that place, which the erase below takes out again.
    if (isComboBox || classOf(object) == ObjectClass::Field)
        texts = {ObjNearToOP(object, fieldOf(object).text),
                 isComboBox ? ObjNearToOP(object, comboBoxOf(object).items) : nullptr};
    std::erase(texts, nullptr);
    return texts;
}

std::span<TextRun> runsOfText(OP block)
{
    // Each step runs only if the one before succeeded, and otherwise hands on its status.
    // Whichever fails, the caller gets an empty span and its loop does nothing.
    const auto text = storedAt<TEXTBLOCK>(block);
    const auto head = text ? storedByHandle<TEXTRUNS>(block, (*text)->runs) : text.status();
    const auto runs = head ? storedBehind<TextRun>(*head, (*head)->count) : head.status();
    return runs ? *runs : std::span<TextRun>();
}

}
