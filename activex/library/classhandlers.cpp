// What needs a live control is swallowed; the rest gets the default handling.

#include "activex/classhandlers.h"

#include "activex/inner/host.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

namespace activex {

ARG VLXOleSite::SendProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    using enum StoreMessage;
    constexpr StoreMessage swallowed[] = {Free,
                                          Initialise,
                                          MoveBy,
                                          Prepare,
                                          Release,
                                          EndResize,
                                          FocusChange,
                                          MouseDown,
                                          DoubleClick,
                                          ReadExtraData,
                                          WriteExtraData,
                                          Draw,
                                          AddClipboardFormats,
                                          AuthorModeChanged,
                                          EnterView,
                                          LeaveView,
                                          MappingChanged,
                                          CanEnterEditMode,
                                          EnterEditMode,
                                          LeaveEditMode,
                                          AboutToSave,
                                          InitialisePasted,
                                          SetControlParameter,
                                          DeactivateOleServer,
                                          OleAction,
                                          TranslateOleAccelerator,
                                          ForwardOleFocus,
                                          ResizeOleBorder,
                                          ActivateOleApplication};
    if (!record)
        return 1;
    return std::ranges::count(swallowed, message) ? 0 : host::VLOLEDefSend(status, record, message, first, second, 0);
}

ARG VLXOleSite::GetProc(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    const bool isSwallowed = property == Property::Enabled || property == Property::TabEnabled;
    return isSwallowed ? 0 : host::VLOLEDefGet(status, record, property, first, second, 0);
}

ARG VLXOleSite::SetProc(STATUS* status, OP record, Property property, ARG first, ARG second)
{
    using enum Property;
    constexpr Property swallowed[] = {Bounds, Position, Size, Visible, ReaderVisible, SiteActive};
    return std::ranges::count(swallowed, property) ? 0 : host::VLOLEDefSet(status, record, property, first, second, 0);
}

ARG VLXOCXSite::SendProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    using enum StoreMessage;
    // The first two ask a control about its mnemonics.
    constexpr StoreMessage swallowed[] = {InsertGraphic,      GetResourceUses,    HasMethod,         CallMethod,
                                          AmbientChanged,     InitialiseControl,  ShowControlDialog, HasIndexedProperty,
                                          SetIndexedProperty, GetIndexedProperty, LoadControlPicture};
    return record && std::ranges::count(swallowed, message)
        ? 0
        : VLXOleSite::SendProc(status, record, message, first, second);
}

}
