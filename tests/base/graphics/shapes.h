// Shapes to try things on.
#pragma once

#include "base/model/selection.h"
#include "base/model/shapes.h"
#include "base/model/undo.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "tests/base/book.h"
#include "tests/base/shapeclasses.h"
#include "tests/base/value/client.h"

// Each helper sends its request to the one book instance inherited from TestBook, so a shape made
// here is selected, grouped and measured in the same book.
struct ShapeBook : TestBook {
    Reference draw(ObjectClass kind, const std::vector<POINT>& points, const OBJATTRS& attributes = plainAttributes())
    {
        return object(kind,
                      must(ask(CdbNewObject, instance, kind, uint16_t(points.size()), points.data(), &attributes, 0)));
    }

    // About 60 pixels wide and high.
    Reference sample(ObjectClass kind, OBJATTRS attributes = plainAttributes())
    {
        // The attributes come by value, so the five set here replaces the caller's count without
        // touching the caller's copy.
        attributes.vertexCount = 5;
        if (kind == ObjectClass::Polygon)
            return draw(kind, {{1500, 1500}, {1500, 1050}}, attributes);
        // ManyPoints is asked before ThreePoints, so a class with both flags gets the five points.
        if (factsOf(kind).draw & ManyPoints)
            return draw(kind, {{1050, 1650}, {1200, 900}, {1500, 1350}, {1800, 1800}, {1950, 1050}}, attributes);
        if (factsOf(kind).draw & ThreePoints)
            return draw(kind, {{1500, 1200}, {1800, 1200}, {1950, 1500}}, attributes);
        // At 15 units to a pixel, x from 1050 to 1950 is 900 units, or 60 pixels.
        return draw(kind, {{1050, 1200}, {1950, 1800}}, attributes);
    }

    Reference group(std::initializer_list<Reference> members) const
    {
        // Group works on the selection, so whatever was selected before has to go first, or it
        // would join the group.
        must(ask(CdbSendSelect, instance, SelectCommand::SelectNone, 0, 0));
        for (const Reference& member : members)
            must(ask(CdbSendSelect, instance, SelectCommand::AddReference, toArg(*member), 0));
        must(ask(CdbSendSelect, instance, SelectCommand::Group, 0, 0));
        // The group is found as the parent of the first member, so the list must not be empty.
        return must(askReference(CdbParentVALUE, **members.begin()));
    }
    // For good, past selection and undo.
    void free(const Reference& object) const
    {
        // The selection is dropped and undo discarded while the object still exists, so neither is
        // left to refer to it afterwards.
        must(ask(CdbSendSelect, instance, SelectCommand::SelectNone, 0, 0));
        must(ask(CdbSendUndo, instance, UndoCommand::Discard));
        const OP record = CdbObjectOfVALUEex(*object);
        // The principal is told to remove the object by its offset before the memory at that
        // offset is freed.
        must(sendMessage(principalOf(record), StoreMessage::RemoveObject, nearOffsetOf(record)));
        must(ask(ObjFreeNear, record, nearOffsetOf(record)));
    }

    std::string boundsOf(const Reference& object) const
    {
        RECT bounds;
        get(*object, Property::Bounds, &bounds);
        return Format("%d,%d,%d,%d", bounds.left, bounds.top, bounds.right, bounds.bottom);
    }
    std::string verticesOf(const Reference& object)
    {
        // The vertices are read out of the shared packet, which is why this method can't be const.
        return values.text(valueIn(get(*object, Property::Vertices, &values.packet)));
    }
    void setBounds(const Reference& object, RECT to) const
    {
        set(*object, Property::Bounds, packPoint(to.left, to.top), packPoint(to.right, to.bottom));
    }
    // This and trySet hand back the status without requiring success, for calls that are expected
    // to be refused.
    Status trySend(const Reference& object, StoreMessage message, Argument first = {}, Argument second = {}) const
    {
        return sendMessage(instance, *object, message, first, second).status();
    }
    Status trySet(const Reference& object, Property property, Argument first = {}, Argument second = {}) const
    {
        return setProperty(instance, *object, property, first, second).status();
    }

    Client values;
};

// The cast is unchecked: R must be the record type of the object's class, and the reference must
// name an existing object.
template<class R> R& recordOf(const Reference& object) { return *static_cast<R*>(CdbObjectOfVALUE(*object)); }
