// The object whose property a script reads or sets, and the few ways in which it can be asked.
#pragma once

#include "base/model/store.h"
#include "base/store/keywords.h"
#include "base/store/objectvalues.h"
#include "base/value/typecodes.h"
#include "runtime/machine/fontstyles.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/machine/properties.h"
#include "runtime/shared/environment.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/windowprocs.h"

#include <optional>

namespace runtime {

struct Subject {
    explicit Subject(VALUE object);

    VALUE given;      // as the script has it
    VALUE reference;  // as the store has it

    bool isBar() const { return given.word >> 16 == (uint32_t{KindKeyword} << 10 | TypeCode::SystemWindow); }
    uint16_t bar() const { return uint16_t(given.word); }
    bool isResource() const { return kindOf(given) == KindResource; }
    bool isInStore() const { return kindOf(reference) >= KindCdbBook && kindOf(reference) <= KindCdbGraphic; }
    ObjectClass objectClass() const { return isInStore() ? classOfReference(reference) : ObjectClass(); }
    bool isViewer() const;
    bool isBook() const { return kindOf(reference) == KindCdbBook; }
    bool isLayer() const { return kindOf(reference) == KindCdbLayer; }

    // Each answers nothing, or false, with a script error. Bars and resources are refused.
    std::optional<ARG> get(Property property, Argument first = &environment, Argument second = {}) const;
    bool set(Property property, Argument first, Argument second = &environment) const;
    // What only the window of a viewer knows. Other objects are refused.
    std::optional<ARG> getOfWindow(Property property, RECT* rectangle = nullptr) const;
    bool setOfWindow(Property property, Argument value, Argument more = {}) const;
    // Null, with a script error, for one that isn't open, and for other objects.
    VIEWER* openViewer() const;

    // "Property not supported by object". Answers nothing.
    std::nullopt_t refuse() const;
};

constexpr uint16_t statusBarWord = 29;

inline VALUE valueOr(std::optional<ARG> answer, VALUE otherwise = emptyValue)
{
    return answer && *answer ? valueIn(*answer) : otherwise;
}

// Around the store (related.cpp)
VALUE objectsOf(const Subject& container);
VALUE viewersOf(const Subject& book);
VALUE viewersShowing(const Subject& page);
// SelectedText, SelectedTextState or SelectedHotwords.
VALUE textSelectionOf(const Subject& viewer, Property property);
void setSelectedText(const Subject& viewer, const char* text);

// Resources (resources.cpp). Whatever a property's type, its value is one of scripts here.
VALUE getOfResource(const Subject& resource, Property property);
void setOfResource(const Subject& resource, Property property, VALUE value);
// Whether an object's property has one as its value.
bool holdsResource(Property property);
// Into the book, unless it has an equal one without a name. A file that holds no bitmap is tried as an icon and as a
// cursor.
bool importPicture(RESREF* out, VALUE book, ResourceType type, const char* path);

// Places and sizes (geometry.cpp)
void setBounds(const Subject& object, VALUE rectangle);
void setVertices(const Subject& object, VALUE list);
// 1: no size that a page or an object can have, in page units.
int SizeValueInvalid(int32_t width, int32_t height);
void setSize(const Subject& object, POINT size);
// For those properties of a viewer that hold a pair of numbers or a word.
bool isPairOrWord(Property property);
VALUE getPairOrWord(const Subject& viewer, Property property);
void setPairOrWord(const Subject& viewer, Property property, VALUE value);

// By the type that the store tells (byname.cpp)
VALUE getOfType(uint16_t type, Property property, VALUE object);
void setOfType(uint16_t type, Property property, VALUE value, VALUE object);
// What such a property converts its values to; nothing when it takes any.
std::optional<TypeCode> typeOfValues(uint16_t type);
// Any property, by the name that a script has in a string (information.cpp).
VALUE getByText(VALUE name, VALUE object);

// One repaint for all objects of a list: the current viewer's display is held while this lives.
DisplayHold holdDisplayFor(VALUE list);

// "Invalid parameter", with its text.
void refuseArgument(VALUE value);

// The store has refused a style: the script error says so in better words.
void blameFontStyle(VALUE list);

// Checks the length of a name or caption.
bool isShortEnough(const char* text, size_t longest);
constexpr size_t longestFace = 30;
bool isGoodName(const char* name, VALUE object);

}
