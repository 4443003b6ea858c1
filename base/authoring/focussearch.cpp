// Which object may have the focus: the next in the order of the Tab key, the one that
// is asked for, the one whose mnemonic a key is. Nothing changes here.
//
// The order is that of drawing, the background before the page, with the members of a
// group in its place.

#include "base/authoring/inner/authoring.h"

#include "base/display/view.h"
#include "base/model/button.h"
#include "base/model/textrecords.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <algorithm>

namespace base {
namespace {

// Objects that take no part stay in the list too, because the focus may lie on one and the search
// has to find its place in the order.
struct Candidate {
    OP object;
    bool onPage;
    bool takesPart;  // it and its groups show, to this user
};

// A property that can't be read counts as false, so such an object is passed over and the search
// goes on.
bool holds(OP object, Property property, ARG argument = 0)
{
    const auto value = getProperty(object, property, argument);
    return value && *value;
}

// Calls itself for a group and adds the members in the group's place; the group is no candidate.
// What is passed as shown goes down with it, so the members of a hidden group take no part
// whatever their own record says.
Status addCandidates(const CDBINSTANCE& instance, OP container, bool shown, std::vector<Candidate>& all)
{
    const GroupNesting nesting;
    TRY(nesting.status());
    TRY_SET(const auto members, objectsOfContainer(container));
    for (const OP object : members) {
        const GraphicRecord& record = graphicOf(object);
        // The mark that hides an object from readers has no effect in author mode.
        const bool takesPart = shown && record.visible && (!record.hiddenFromReaders || instance.view->authorMode);
        if (isGroup(object))
            TRY(addCandidates(instance, object, takesPart, all));
        else
            all.push_back({object, classOf(principalOf(object)) == ObjectClass::Page, takesPart});
    }
    return Status::Ok;
}

Result<std::vector<Candidate>> candidatesOf(const CDBINSTANCE& instance)
{
    const THREADREC& thread = *instance.thread;
    std::vector<Candidate> all;
    TRY(addCandidates(instance, thread.background->record, true, all));
    if (thread.shown == Shown::Page)
        TRY(addCandidates(instance, thread.page->record, true, all));
    return all;
}

bool isTabStop(const CDBINSTANCE& instance, const Candidate& candidate, FocusMode mode)
{
    const OP object = candidate.object;
    const ObjectClass objectClass = classOf(object);
    // Objects that aren't controls are judged by class and TabEnabled alone, whatever the mode;
    // Enabled isn't asked.
    if (!isControlClass(objectClass))
        return ClassRowOfObject(object).has(Behaviour::TakesFocus) && holds(object, Property::TabEnabled);
    if (!holds(object, Property::Enabled))
        return false;
    const bool forReader = mode == FocusMode::Next || mode == FocusMode::Previous;
    if (objectClass == ObjectClass::Button)
        return forReader && !holds(object, Property::ExcludeTab);
    if (mode == FocusMode::NextAnyField)
        return true;

    const bool pageShown = instance.thread->shown == Shown::Page,
               isRecordField = objectClass == ObjectClass::RecordField;
    // The modes that go by fields alone. With the page shown, stops are the fields on the page and
    // the record fields of the background; with the background alone, its fields other than record
    // fields.
    if (!forReader)
        return pageShown ? candidate.onPage || isRecordField : !isRecordField;
    // For a reader's Tab key a field is no stop while only the background is shown, nor once it is
    // activated.
    if (!pageShown || fieldOf(object).activated)
        return false;
    // A plain field of the background is a stop only if it selects lines, and not in author mode.
    return candidate.onPage || objectClass != ObjectClass::Field
        || (!instance.view->authorMode && fieldOf(object).selectsLines);
}

// "&&" stands for the sign itself.
bool hasMnemonic(OP button, char letter)
{
    const auto caption = storedText(ObjNearToOP(button, buttonOf(button).caption));
    const std::string_view text = caption ? *caption : "";
    // Going on two places further takes "&&" as a pair. In "A&&B&C" the sign at 1 is followed by
    // another, the search resumes at 3, finds the sign at 4 and compares C. A sign at the very end
    // marks nothing.
    for (size_t at = text.find('&'); at != text.npos && at + 1 < text.size(); at = text.find('&', at + 2))
        if (text[at + 1] != '&' && AltLetter(text[at + 1]) == AltLetter(letter))
            return true;
    return false;
}

bool answersTo(OP object, char letter)
{
    if (classOf(object) == ObjectClass::Button)
        return hasMnemonic(object, letter) && holds(object, Property::Enabled);
    const auto flags = getProperty(object, Property::InputFlags);
    if (!flags || !(*flags & takesInput) || !holds(object, Property::Enabled))
        return false;
    const auto isIts = sendMessage(object, StoreMessage::IsMnemonic, uint8_t(CharUpper(letter)));
    return isIts && *isIts;
}

}

// The place kept in the focus state may hold an object of another class by now, so the class kept
// with it must agree; otherwise there is no focus.
OP focusedObject(const CDBINSTANCE& instance)
{
    const FocusState& focus = instance.focus;
    const OP object = focus.object && focus.layer->record ? objectAt(focus.layer->record, focus.object) : nullptr;
    return object && classOf(object) == focus.objectClass ? object : nullptr;
}

// Doesn't go round: after the last stop the answer is NotFound. With A, B, C and the focus on B,
// Next gives C, and Previous, on the reversed list, gives A.
Result<OP> findNextFocus(const CDBINSTANCE& instance, FocusMode mode)
{
    TRY_SET(auto all, candidatesOf(instance));
    if (mode == FocusMode::Previous || mode == FocusMode::PreviousField)
        std::ranges::reverse(all);
    const OP current = focusedObject(instance);
    bool passed = !current;
    for (const Candidate& candidate : all) {
        // Tested before the current object is marked as passed, so that it is never its own
        // successor.
        if (passed && candidate.takesPart && isTabStop(instance, candidate, mode))
            return candidate.object;
        passed = passed || candidate.object == current;
    }
    return Status::NotFound;
}

// An id that isn't there, or a page that isn't shown, gives a null object and no error;
// CannotTakeFocus is kept for an object that exists but is refused.
Result<OP> findFocusById(const CDBINSTANCE& instance, FocusMode where, uint32_t id, bool forced)
{
    const THREADREC& thread = *instance.thread;
    if (where == FocusMode::OnPage && thread.shown != Shown::Page)
        return nullptr;
    const OP object = findObjectOfLayer((where == FocusMode::OnPage ? thread.page : thread.background)->record, id);
    if (!object)
        return nullptr;

    const View& view = *instance.view;
    const CLASSROW& row = ClassRowOfObject(object);
    // For a control, forced changes nothing: it must be visible unless the view lets invisible
    // ones have the focus, and enabled unless in author mode. For other objects, forced stands in
    // for TabEnabled but not for TakesFocus.
    const bool allowed = isControlClass(classOf(object)) ? (view.focusInvisible || holds(object, Property::Visible))
            && (view.authorMode || holds(object, Property::Enabled, 1))
                                                         : row.has(Behaviour::TakesFocus)
            && (forced || row.has(Behaviour::ForcesFocus) || holds(object, Property::TabEnabled));
    if (!allowed)
        return Status::CannotTakeFocus;
    return object;
}

Status findMnemonic(const CDBINSTANCE& instance, MnemonicSearch& search)
{
    search.result = search.fallback = {};
    TRY_SET(const auto all, candidatesOf(instance));
    const OP current = search.afterFocus ? focusedObject(instance) : nullptr;
    // While the focus is on the page, objects of the background don't answer.
    const bool onlyPage = current && classOf(principalOf(current)) == ObjectClass::Page;
    bool passed = !current;
    for (const auto& [object, onPage, takesPart] : all) {
        if (takesPart && (onPage || !onlyPage) && answersTo(object, char(search.character))) {
            const MnemonicSearch::Match match{true, onPage ? FocusMode::OnPage : FocusMode::OnBackground,
                                              classOf(object), scriptedOf(object).id};
            // The first match in the whole order, even one before the focus, the focused object
            // itself or a button kept out of the Tab order. The result must come after the focus
            // and be no such button; if none does, only the fallback is set and the status is
            // still Ok.
            if (!search.fallback.found)
                search.fallback = match;
            if (passed && !(classOf(object) == ObjectClass::Button && holds(object, Property::ExcludeTab))) {
                search.result = match;
                break;
            }
        }
        passed = passed || object == current;
    }
    return Status::Ok;
}

}
