// What the number of a class tells by itself, made from classes.def. All else is in the class's row
// (base/model/classes.h), which needs a book.
#pragma once

#include "base/tables/objectclass.h"

#include <array>
#include <cstddef>

namespace base {

enum class ClassKind : uint8_t {
    Record,  // known only to the store
    Book,
    Background,
    Page,
    Viewer,
    Hotword,
    RecordHotword,
    // From here on: lies on a layer and has bounds.
    Shape,  // is filled
    Line,   // has line ends
    PaintObject,
    Picture,
    Stage,
    Embedded,  // an object of another program, from old books
    Group,
    Button,
    Field,
    RecordField,
    ComboBox,
    Extension,  // not built in
};

// From how many points `draw` makes an object.
enum PointsToDraw : uint8_t { NoPoints = 0, TwoPoints = 1, ThreePoints = 2, ManyPoints = 4 };

// Where the pen of its outline lies.
struct PenPlace {
    enum : uint8_t {
        None = 0,
        OnPoints = 1,    // on points that are its own: half of a wide pen is outside the bounds
        InBounds = 2,    // a drag leaves room for it inside the bounds
        WithRoom = 4,    // a new object is larger by its width
        WithMargin = 8,  // a bitmap made of the object has half of its width more on each side

        Frame = InBounds,
        Box = InBounds | WithRoom,
        Round = Box | WithMargin,
        Path = OnPoints | WithMargin,
        Sweep = Path | InBounds,
    };
};

struct ClassFacts {
    ClassKind kind = ClassKind::Record;
    uint8_t draw = NoPoints, pen = PenPlace::None;
};

inline constexpr auto builtInClasses = [] {
    std::array<ClassFacts, size_t(ObjectClass::LastBuiltIn) + 1> all;
#define CLASS(number, name, word, kind, draw, pen, ...) all[number] = {ClassKind::kind, draw, PenPlace::pen};
#define RECORD(...)
#define WORD(...)
#include "base/tables/classes.def"
    return all;
}();

constexpr bool isBuiltIn(ObjectClass one) { return one <= ObjectClass::LastBuiltIn; }

constexpr ClassFacts factsOf(ObjectClass one)
{
    return isBuiltIn(one) ? builtInClasses[size_t(one)] : ClassFacts{ClassKind::Extension, TwoPoints, PenPlace::Box};
}

constexpr ClassKind kindOfClass(ObjectClass one) { return factsOf(one).kind; }

constexpr bool isLayer(ObjectClass one) { return one == ObjectClass::Page || one == ObjectClass::Background; }

constexpr bool isDrawn(ObjectClass one) { return kindOfClass(one) >= ClassKind::Shape; }

constexpr bool isPicture(ObjectClass one) { return one == ObjectClass::PaintObject || one == ObjectClass::Picture; }

// Part of an ellipse.
constexpr bool isSweep(ObjectClass one) { return one == ObjectClass::Arc || one == ObjectClass::Pie; }

// Scripts know only one kind.
constexpr bool isHotword(ObjectClass one) { return one == ObjectClass::Hotword || one == ObjectClass::RecordHotword; }

constexpr bool isField(ObjectClass one) { return one == ObjectClass::Field || one == ObjectClass::RecordField; }

// Has a text that readers can type into.
constexpr bool isTextClass(ObjectClass one) { return isField(one) || one == ObjectClass::ComboBox; }

// Can have the focus without saying so in its row.
constexpr bool isControlClass(ObjectClass one) { return one == ObjectClass::Button || isTextClass(one); }

// Its objects are those of another program or of an extension: only that knows what a set or a message does to them.
constexpr bool isForeign(ObjectClass one) { return !isBuiltIn(one) || one == ObjectClass::Ole; }

}
