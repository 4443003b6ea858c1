// Properties of the system that lie in its settings, where the next start finds them.

#include "runtime/language/inner/systemproperty.h"

#include "base/value/convert.h"
#include "runtime/shared/state.h"
#include "util/config.h"
#include "util/startupbook.h"

namespace runtime {
namespace {

using enum SystemProperty;
using S = SystemProperty;

// A setting is called like its property.
const char* keyOf(S property)
{
    // The names are part of the stored settings: changing one here would lose what users have
    // saved under it. StartupBook is absent because it has its own functions.
    constexpr std::pair<S, const char*> keys[] = {
        {StartupHeight, "startupHeight"},
        {StartupWidth, "startupWidth"},
        {StartupUnits, "startupUnits"},
        {StartupSysBooks, "startupSysBooks"},
        {StartupDrawDirect, "startupDrawDirect"},
        {StartupGifInterlaced, "startupGifInterlaced"},
        {StartupReaderRightClick, "startupReaderRightClick"},
        {StartupAuthorRightClick, "startupAuthorRightClick"},
        {StartupToolTips, "StartupToolTips"},
        {StartupIdleDelay, "StartupIdleDelay"},
    };
    // The property must be in the table, since the result of the search is used unchecked. A new
    // property that is read or written through this function needs its entry here.
    return std::ranges::find(keys, property, &std::pair<S, const char*>::first)->second;
}

// No book that isn't trusted needs to know what the user starts with.
bool mayKnowSettings() { return !environment.isGuests; }

ARG getText(S property)
{
    // The text stays empty when the settings may not be known, so a guest's script can't tell a
    // refusal from a setting that isn't there.
    char text[2048] = "";
    if (mayKnowSettings())
        GetVlkIniProfileString(productSection, keyOf(property), "", text, sizeof text);
    return textValue(text).word;
}

// The leading :: picks the function; without it the name would mean the property, which "using
// enum" brings into scope.
ARG getStartupBook(S) { return textValue(mayKnowSettings() ? ::StartupBook() : "").word; }

// The default applies only to an empty setting. A text that can't be converted gives the number of
// a default CDatum, even where the default for the property is 1.
template<TypeCode::Name type, ARG otherwise> ARG getNumber(S property)
{
    const VALUE text = valueIn(getText(property));
    return text == emptyValue ? otherwise : datumOf(type, text).value_or(CDatum()).number;
}

ARG getList(S property)
{
    // The setting is stored as text and becomes a list here. Both an empty setting and one that
    // can't be converted answer 0.
    VALUE list = valueIn(getText(property));
    return list != emptyValue && VALUEas(&environment, KindStack, &list, list) ? list.word : 0;
}

bool write(S property, const std::string& text)
{
    return WriteVlkIniProfileString(productSection, keyOf(property), text.c_str());
}

// For setters that must tell the script when the setting can't be stored. setList calls write
// directly and ignores a failure.
void writeOrRefuse(S property, const std::string& text)
{
    if (!write(property, text))
        raiseError(SeverityNumber, ScriptError::CannotSetSystemProperty);
}

void setExtent(S property, ARG units)
{
    // A size outside 0 to 31680 is dropped without an error, and the stored one stays.
    if (isWithin(units, 0, 31680))
        writeOrRefuse(property, std::to_string(units));
}

void setUnits(S property, ARG english)
{
    // The number is stored as the word for the unit, which getNumber turns back into a number.
    // Anything but 0 and 1 is ignored.
    if (isWithin(english, 0, 1))
        writeOrRefuse(property, asText(makeKeyword(TypeCode::Units, uint16_t(english))).value_or(""));
}

// Only 1 counts as true; any other number, such as 2, is stored as FALSE.
void setLogical(S property, ARG on) { writeOrRefuse(property, on == 1 ? "TRUE" : "FALSE"); }

void setList(S property, ARG list)
{
    // A value that has no text form leaves the setting as it was.
    if (const auto text = asText(valueIn(list)))
        write(property, *text);
}

// The second template argument is what a script reads while nothing is stored. The last four
// entries can be read, but setting them raises the error named there.
constexpr SystemAccess properties[] = {
    {StartupHeight, getNumber<TypeCode::Word, 0>, setExtent},
    {StartupWidth, getNumber<TypeCode::Word, 0>, setExtent},
    {StartupUnits, getNumber<TypeCode::Units, 1>, setUnits},
    {StartupBook, getStartupBook, [](S, ARG path) { SetStartupBook(textIn(path)); }},
    {StartupSysBooks, getList, setList},
    {StartupDrawDirect, getNumber<TypeCode::Logical, 1>, setLogical},
    {StartupGifInterlaced, getNumber<TypeCode::Logical, 0>, setLogical},
    {StartupReaderRightClick, getNumber<TypeCode::Logical, 0>, refuseToSet<ScriptError::OnlyForAuthors>},
    {StartupAuthorRightClick, getNumber<TypeCode::Logical, 1>, refuseToSet<ScriptError::OnlyForAuthors>},
    {StartupToolTips, getNumber<TypeCode::Logical, 0>, refuseToSet<ScriptError::Internal>},
    {StartupIdleDelay, getNumber<TypeCode::Int, 1>, refuseToSet<ScriptError::CannotSetSystemProperty>},
};

}

std::span<const SystemAccess> startupProperties() { return properties; }

}
