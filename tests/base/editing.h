// A book in which objects are drawn, selected and undone as an author does it. Objects
// are named by their ids, which count from 0 on each layer.
#pragma once

#include "base/model/containers.h"
#include "base/model/group.h"
#include "base/model/handlers.h"
#include "base/store/classfacts.h"
#include "base/tables/objectclass.h"
#include "common/result.h"
#include "pcode/property.h"
#include "tests/base/book.h"
#include "tests/base/walker.h"

struct EditedBook : TestBook {
    using TestBook::TestBook;

    OP layer() const { return enter().layer->record; }
    OP at(uint32_t id) const
    {
        const OP object = findObjectOfLayer(layer(), id);
        REQUIRE(object);
        return object;
    }
    uint16_t offset(uint32_t id) const { return nearOffsetOf(at(id)); }
    RECT16 bounds(uint32_t id) const { return graphicOf(at(id)).bounds; }

    uint32_t draw(ObjectClass objectClass, std::vector<POINT> points,
                  const OBJATTRS& attributes = plainAttributes()) const
    {
        return must(ask(CdbNewObject, instance, objectClass, uint16_t(points.size()), points.data(), &attributes, 0));
    }
    // Squares of 300 in a diagonal, 600 apart.
    void drawBoxes(int count) const
    {
        for (int i = 0; i < count; i++)
            draw(ObjectClass::Rectangle, {{600 * i, 600 * i}, {600 * i + 300, 600 * i + 300}});
    }

    // From now on the text classes of this book are plain boxes that are always enabled. What layers and the
    // focus do with them needs no text.
    void useBareFields(MessageHandler message = GraphicMsgProc) const
    {
        const PropertyHandler get = [](STATUS* status, OP field, Property property, ARG first, ARG second) -> ARG {
            return property == Property::Enabled ? 1 : GraphicGetProp(status, field, property, first, second);
        };
        for (const ObjectClass objectClass : {ObjectClass::Field, ObjectClass::RecordField, ObjectClass::ComboBox})
            enter().classes->rows[size_t(objectClass)].handlers = {message, get, GraphicSetProp};
    }
    uint32_t draw(ObjectClass objectClass) const { return draw(objectClass, {{0, 0}, {900, 300}}); }
    uint32_t recordsOf(ObjectClass objectClass) const { return must(countObjectsOfClass(layer(), objectClass)); }

    Result<ARG> command(SelectCommand what, Argument first = {}, Argument second = {}) const
    {
        return ask(CdbSendSelect, instance, what, first.word, second.word);
    }
    void select(const std::vector<uint32_t>& ids) const
    {
        must(command(SelectCommand::SelectNone));
        must(command(SelectCommand::EnterGroup, 0));
        for (const uint32_t id : ids)
            must(command(SelectCommand::Add, offset(id)));
    }
    std::vector<uint32_t> selected() const
    {
        std::vector<uint32_t> ids;
        for (const OP object : selectedObjects(&thread()))
            ids.push_back(scriptedOf(object).id);
        return ids;
    }
    uint32_t group(const std::vector<uint32_t>& ids) const
    {
        select(ids);
        must(command(SelectCommand::Group));
        return selected().front();
    }
    void setSelected(Property property, Argument first, Argument second = {}) const
    {
        must(ask(CdbSetSelectProp, instance, property, first.word, second.word));
    }
    void undo(UndoCommand what = UndoCommand::Undo) const { must(ask(CdbSendUndo, instance, what)); }

    // From the back to the front, with members behind their group: "0 5(1 3) 2".
    std::string order() const
    {
        return listed(layer(), [](OP) { return std::string(); });
    }
    // The same with all that an author can change of them, and what the ID table holds.
    std::string contents() const { return listed(layer(), looksOf) + " of " + std::to_string(IdTableCount(layer())); }
    std::string findings(uint32_t flags = 0) const { return checkBook(enter().file, flags); }

private:
    static std::string looksOf(OP object)
    {
        const GraphicRecord& record = graphicOf(object);
        char text[200], name[40] = "";
        must(getProperty(object, Property::Name, name, sizeof name));
        std::snprintf(text, sizeof text, "[%s %d,%d,%d,%d %06X %06X %d%d]", name, record.bounds->left,
                      record.bounds->top, record.bounds->right, record.bounds->bottom, record.stroke(), record.fill(),
                      record.visible, record.transparent);
        return text;
    }

    static std::string listed(OP container, std::string (*details)(OP))
    {
        std::string text;
        for (const OP object : must(objectsOfContainer(container))) {
            CHECK(ownerOf(object) == container);
            text += (text.empty() ? "" : " ") + std::to_string(scriptedOf(object).id) + details(object);
            if (isGroup(object))
                text += "(" + listed(object, details) + ")";
        }
        return text;
    }
};

using Ids = std::vector<uint32_t>;
