// A record field is a field whose text belongs to the page. While its background is shown
// alone it has none: what concerns the text then does nothing, and reads as empty.

#include "base/model/controls.h"

#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/field.h"
#include "base/value/value.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// Messages that work on characters, caret or lines. RecordFieldMsgProc answers these with 0 for a
// record field without its page; the others reach FieldMsgProc even then.
bool needsText(StoreMessage message)
{
    using enum StoreMessage;
    constexpr StoreMessage ofText[] = {
        MouseDown,    MouseMove,    MouseUp,         MouseTick,   DoubleClick,      Character,         KeyDown,
        CutText,      CopyText,     ClearText,       PasteText,   FieldPrintLayout, FieldPrintEnd,     FieldPrintDraw,
        SearchField,  ReplaceMatch, FieldInsertItem, SetDateText, SetTimeText,      SetPageNumberText, FreeTextUndo,
        PlayTextUndo, DeleteRange,  InsertGraphic,   EnumObjects, UsesResource};
    return std::ranges::count(ofText, message) != 0;
}

}

ARG RecordFieldMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    // UsesResource is in the list too, so the sync below runs only for a record field that has its
    // page.
    if (needsText(message) && lacksPage(record))
        return 0;
    if (message == StoreMessage::UsesResource)
        LayerSyncRecordFields();
    return FieldMsgProc(status, record, message, first, second);
}

ARG RecordFieldGetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    // With its page a record field answers like an ordinary field; the cases below are about a
    // background without one.
    if (!lacksPage(record))
        return FieldGetProp(status, record, property, first, second);

    using enum Property;
    switch (property) {
    // These three answer a VALUE, so the lack of text is the empty value, not the plain 0 of the
    // group below.
    case Text:
    case TextRange:
    case RangeFontFace:
        return toArg(emptyValue);
    case Scroll:
    case TextLength:
    case SelectedHotword:
    case CaretAndAnchor:
    case SelectionFormat:
    case CaretFormat:
        return 0;
    default:
        // No result means that the property isn't a field setting, and the graphic's handler gets
        // it. A setting that failed is still a result, and its failure goes out through status.
        if (const std::optional<Result<ARG>> setting = getFieldSetting(record, property, first, second))
            return answer(status, [&] { return *setting; });
        return GraphicGetProp(status, record, property, first, second);
    }
}

ARG RecordFieldSetProp(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    if (!setsContents(property) || !lacksPage(record))
        return FieldSetProp(status, record, property, first, second);

    using enum Property;
    constexpr Property ignored[] = {Text,           TextRange,         RangeFontFace,   Scroll,     SelectedHotword,
                                    CaretAndAnchor, SelectedTextlines, SelectionFormat, CaretFormat};
    // An ignored property answers 0 and leaves status alone. The other contents properties pass by
    // FieldSetProp and go straight to the graphic's handler.
    return std::ranges::count(ignored, property) ? 0 : GraphicSetProp(status, record, property, first, second);
}

}
