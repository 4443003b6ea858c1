// What the files of the field classes share. Every message and set that concerns the text is a piece of work
// on it; what is due afterwards (lines, caret, damage, the focus) is done in one place.
#pragma once

#include "base/model/arguments.h"
#include "base/model/engine.h"
#include "base/text/fieldtype.h"
#include "base/text/inner/caret.h"

#include <functional>
#include <optional>

namespace base {

class Walk;
struct OBJATTRS;

// What a piece of work has done.
struct Outcome {
    enum Repaint : uint8_t { Nothing, TextArea, WholeField };

    ARG answer = 0;
    Repaint repaint = Nothing;
    unsigned damageOptions = 0;  // of WholeField
    bool textChanged = false;    // which repaints the text area too
    bool keepsCaret = false;     // the work has placed it
};
using TextWork = std::function<Result<Outcome>(CurrentText&)>;

// The cause is the number of the message or property; the views in which the field has the focus are told it.
Result<ARG> workOnText(OP field, WithLayout layout, uint16_t cause, const TextWork& work);
// Round whatever may move the field or change its size. A size in which the text can't be laid out is taken back.
ARG followingBounds(STATUS* status, OP field, const std::function<ARG(STATUS*)>& change);

// A record field has no text while its background is shown alone.
bool lacksPage(OP field);
// The properties that need no text; nothing for any other.
std::optional<Result<ARG>> getFieldSetting(OP field, Property property, ARG first, ARG second);
// Whether the set changes characters, runs or the selection, and not how the field shows them.
bool setsContents(Property property);
// Another number changes no trait.
void setFieldType(CurrentText& text, FieldType type);

// The most that the check of a book accepts of indents and tab spacing.
constexpr int16_t longestDistance = 32000;
bool hasSoundDistances(const FieldRecord& field);

// Its life.
Result<ARG> initialiseField(OP field, const OBJATTRS& attributes, const POINT* corners);
void freeField(OP field);
Status upgradeFieldText(OP field);
Status prepareField(OP field, uint16_t options);
Status releaseField(OP field);
Status walkField(const Walk& walk);

}
