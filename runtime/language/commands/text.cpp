// Commands for text: its styles, its hotwords, and the pictures in it.

#include "runtime/viewers/characterformat.h"

#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "runtime/language/inner/editing.h"
#include "runtime/machine/bridge.h"
#include "runtime/resourcedialogs/resourcedialogs.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"

namespace runtime {
namespace {

// One of a font's styles, set without touching the rest: a selection may be in many fonts.
enum class StylePart : uint16_t {
    // The order counts: setStyle takes everything from Superscript on for a position of the
    // script, where one choice replaces another.
    Bold = 1,
    Italic = 2,
    Strikeout = 3,
    Underline = 4,
    Superscript = 7,
    Subscript = 8,
    NormalScript = 9,
};

// Nothing: there is neither a text nor a selection. Else whether it took them.
std::optional<bool> setFormat(Argument first, Argument second)
{
    // Text that is being edited comes before selected objects; these are asked about only when
    // there is no such text.
    if (IsScriptCommandContext())
        return succeededOr(setOfFocus(Property::SelectionFormat, first, second).status(),
                           ScriptError::CannotSetProperty);
    if (!hasSelectedObjects())
        return std::nullopt;
    const auto set =
        ask(ZaCdbSetSelectProp, currentViewer().instance, Property::FontDescriptor, first.word, second.word);
    return succeededOr(set.status(), ScriptError::CannotSetProperty);
}

bool setStyle(StylePart part, uint8_t bit, bool on)
{
    // No font in the first argument; the second has the part in its low word and the switch in its
    // high one. Italic on is 0x00010002. Whether it worked or failed, the defaults below are left
    // alone once there was something to set.
    if (const std::optional<bool> done = setFormat(nullptr, MAKELONG(uint16_t(part), on)))
        return *done;
    // Nothing is selected, so the style goes to objects yet to be made.
    uint8_t& style = state.newObjectDefaults.font.style;
    // For a position all of ScriptPosition is cleared, not just the bit: subscript after
    // superscript must not leave both. NormalScript has the bit 0, so for it the clearing is all
    // that happens.
    style &= uint8_t(~(part >= StylePart::Superscript ? uint8_t{FDESC::ScriptPosition} : bit));
    style |= on ? bit : 0;
    return true;
}

template<StylePart part, uint8_t bit> uint32_t TextStyleCommand(const CommandCall&)
{
    // ScriptRequestFocusProps puts the defaults in here before it asks, and a failed question is
    // no reason to stop: its error is cleared and the style is set all the same.
    CharFormat format;
    // Of several objects the store tells nothing.
    if (!ScriptRequestFocusProps(&format, emptyValue))
        ResetScriptError();
    // The opposite of what is there now. With the bit 0 of NormalScript this is true every time,
    // so that command doesn't switch back and forth.
    return setStyle(part, bit, !(format.font.style & bit));
}

uint32_t RegularCommand(const CommandCall&)
{
    // Remembered, so that the group is closed in the viewer where it was opened, whichever is
    // current by then.
    const CDBID viewer = currentViewer().instance;
    (void)ask(CdbSendUndo, viewer, UndoCommand::BeginGroup);
    // Five changes, but one step for the user to undo. The guard closes the group also when one of
    // them fails and the rest are skipped; those made before it remain.
    const AtExit endStep([viewer] { (void)ask(CdbSendUndo, viewer, UndoCommand::EndGroup); });
    return setStyle(StylePart::Bold, FDESC::Bold, false) && setStyle(StylePart::Italic, FDESC::Italic, false)
        && setStyle(StylePart::Underline, FDESC::Underline, false)
        && setStyle(StylePart::Strikeout, FDESC::Strikeout, false) && setStyle(StylePart::NormalScript, 0, false);
}

// The store makes a hotword of a text that is selected, and takes away one that is.
bool switchHotword(bool wantsOne)
{
    constexpr uint16_t oneHotword = 3;
    const bool isOne = currentViewer().focus.hotwordState == oneHotword;
    // Making and removing are the same call, with 0 both times. So the state has to be compared
    // first: asked to create where a hotword is selected, the store would remove it.
    const Status done = isOne == wantsOne ? Status::NothingSelected : setOfFocus(Property::SelectedHotword, 0).status();
    // The text of a combo box has none.
    return succeeded(done == Status::NotSupported ? Status::NothingSelected : done);
}

uint32_t CreateHotwordCommand(const CommandCall&)
{
    if (!switchHotword(true))
        return 0;
    // The store gives the new hotword's id, but a message needs a reference, so it is looked up by
    // that id from the viewer's focus. If either step fails, Make isn't sent.
    const Result<ARG> id = getOfFocus(Property::SelectedHotword);
    const Reference hotword = succeeded(id.status())
        ? findGraphic(ViewerFocusVALUE(currentViewer()), ObjectClass::Hotword, ObjectBy::Id, *id)
        : Reference();
    if (!hotword)
        return 0;
    sendScriptMessage(*hotword, ScriptMessage::Make);
    // The scripts that handle Make may have raised an error. The command then returns 0, though
    // the hotword is there.
    return !environment.severity;
}

uint32_t RemoveHotwordCommand(const CommandCall&) { return switchHotword(false); }

uint32_t GraphicCommand(const CommandCall& call)
{
    const VIEWER& viewer = currentViewer();
    // A picture goes into text, so there must be text being edited, and it must not be locked.
    if (!IsScriptCommandContext() || viewer.focus.textLocked)
        return 0;
    return chooseGraphicOfFocus(viewer.hwndFrame,
                                call.arguments.empty() ? viewer.bookRef : storeReference(call.argument(0)));
}

}

COMMAND(Bold, (TextStyleCommand<StylePart::Bold, FDESC::Bold>))
COMMAND(Italic, (TextStyleCommand<StylePart::Italic, FDESC::Italic>))
COMMAND(StrikeOut, (TextStyleCommand<StylePart::Strikeout, FDESC::Strikeout>))
COMMAND(Underline, (TextStyleCommand<StylePart::Underline, FDESC::Underline>))
COMMAND(CreateHotword, CreateHotwordCommand)
COMMAND(RemoveHotword, RemoveHotwordCommand)
COMMAND(Regular, RegularCommand)
COMMAND(NormalScript, (TextStyleCommand<StylePart::NormalScript, 0>))
COMMAND(SubScript, (TextStyleCommand<StylePart::Subscript, FDESC::Subscript>))
COMMAND(SuperScript, (TextStyleCommand<StylePart::Superscript, FDESC::Superscript>))
COMMAND(Graphic, GraphicCommand)

bool ScriptRequestFocusProps(CharFormat* out, VALUE object)
{
    *out = {state.newObjectDefaults.font, state.newObjectDefaults.strokeColor};
    // A given object is the only one asked; neither the focus nor the selection plays a part, and
    // emptyValue stands for no object.
    if (object != emptyValue)
        return storeGet(object, Property::FontDescriptor, &out->font, &out->color).has_value();
    if (IsScriptCommandContext())
        return succeeded(getOfFocus(Property::SelectionFormat, &out->font, &out->color).status());
    // With nothing selected it is a success too: out then holds the defaults entered at the top.
    // So true doesn't mean that there is a selection.
    return !hasSelectedObjects()
        || succeeded(ask(ZaCdbGetSelectProp, currentViewer().instance, Property::FontDescriptor, toArg(&out->font),
                         toArg(&out->color))
                         .status());
}

// Looks for its target in the order of ScriptRequestFocusProps: the object, the text being edited,
// the selected objects, the defaults. Keep the two alike, or a format read from one place would be
// written to another.
bool WriteCharFormat(const CharFormat& format, VALUE object)
{
    // A null pointer, not the old color, when colors are to stay: a selection may have several.
    const COLORREF* const color = format.keepsColors ? nullptr : &format.color;
    if (object != emptyValue)
        return storeSet(object, Property::FontDescriptor, &format.font, color).has_value();
    if (const std::optional<bool> done = setFormat(&format.font, color))
        return *done;
    state.newObjectDefaults.font = format.font;
    return true;
}

}
