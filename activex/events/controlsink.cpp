// The events of a control on a page. Those of mouse and keys may become the book's own messages.

#include "activex/inner/sinks.h"

#include "activex/inner/host.h"
#include "common/guards.h"
#include "platform/hosting.h"
#include "platform/text.h"

namespace activex {
namespace {

constexpr int32_t leftButton = 1, shiftBit = 1, controlBit = 2;

// Counted from the first; by value or by reference.
int32_t numberAt(const DISPPARAMS& parameters, uint32_t position)
{
    VARIANT number;
    // rgvarg holds the last argument first; DispGetParam turns the position round and converts to
    // VT_I4. So 0 is the button or key, and 1 the state of shift and control.
    DispGetParam(&parameters, position, VT_I4, &number, nullptr);
    return number.lVal;
}

// For the events that all controls have alike.
std::optional<uint32_t> argumentCountOf(DISPID event)
{
    // Mouse events bring button, shift state, x and y; key events bring key and shift state. No
    // value means that the count isn't checked.
    switch (event) {
    case DISPID_MOUSEDOWN:
    case DISPID_MOUSEUP:
        return 4;
    case DISPID_KEYDOWN:
    case DISPID_KEYUP:
        return 2;
    case DISPID_KEYPRESS:
        return 1;
    default:
        return {};
    }
}

}

// Lets a handler change an argument that the control passed by reference, for as long as its event
// is being delivered.
bool ControlEventSink::WriteBackArgument(int position, const VARIANT& value)
{
    // Outside a delivery, or when the site has another view by now, there is nothing to write to,
    // and that counts as success.
    const DISPPARAMS* const parameters = innermost_.parameters;
    if (!parameters || innermost_.view != site_.viewId())
        return true;
    // Position 0 of three arguments is rgvarg[2]. A negative position becomes a huge unsigned
    // number and fails the comparison.
    return uint32_t(position) < parameters->cArgs
        && SUCCEEDED(VariantStoreInd(&parameters->rgvarg[parameters->cArgs - 1 - uint32_t(position)], &value));
}

const CMemberTable* ControlEventSink::eventTable() const
{
    const CControlTypeDescriptor* const type = site_.typeDescriptor();
    return type && type->eventTable ? &*type->eventTable : nullptr;
}

HRESULT ControlEventSink::deliver(DISPID event, const DISPPARAMS& parameters, uint32_t* badArgument)
{
    // An event fired while a handler runs is dropped with S_OK. As this is tested first, it
    // doesn't overwrite the stock_ values of the event being handled.
    if (site_.isSendingEvent || site_.dropsEvents() || !recordStockEvent(event, parameters))
        return S_OK;
    const std::optional<BookMessage> message = site_.sendsBookMessages() ? bookMessageOf(event) : std::nullopt;
    const auto number = message && eventTable() ? site_.typeDescriptor()->messageOf(*message) : std::nullopt;
    // Whatever has no number as a book message goes on as the control's own event, also when the
    // site wants book messages.
    if (!number)
        return sendOwnEvent(event, parameters, badArgument);
    // Notes the arguments for WriteBackArgument; the former delivery is put back on leaving.
    const Replaced delivery(innermost_, Delivery{&parameters, site_.viewId()});
    sendBookMessage(*message, *number);
    return S_OK;
}

// False: it hasn't the arguments that it should.
bool ControlEventSink::recordStockEvent(DISPID event, const DISPPARAMS& parameters)
{
    // For other events value_or supplies the count itself, so the comparison holds. The lines
    // below rely on this test when they read arguments by position.
    if (argumentCountOf(event).value_or(parameters.cArgs) != parameters.cArgs)
        return false;
    const bool isButton = event == DISPID_MOUSEDOWN || event == DISPID_MOUSEUP;
    const bool isKey = event == DISPID_KEYDOWN || event == DISPID_KEYUP;
    if (isButton || isKey) {
        // The two are bits of one argument: 3 means that both keys are down.
        stock_.shift = numberAt(parameters, 1) & shiftBit;
        stock_.control = numberAt(parameters, 1) & controlBit;
    }
    if (isButton)
        stock_.button = numberAt(parameters, 0);
    // Click and double click bring no position, so the cursor is asked for. Their button is the
    // one left in stock_ by the last mouse event.
    if (isButton || event == DISPID_CLICK || event == DISPID_DBLCLICK)
        stock_.cursor = site_.cursorOnPage();
    if (isKey)
        stock_.key = uint16_t(numberAt(parameters, 0));
    // Reading rgvarg[0] needs the one argument that the count test has assured. A character given
    // by value leaves the former one in place.
    if (event == DISPID_KEYPRESS && parameters.rgvarg[0].vt & VT_BYREF)
        stock_.character = uint16_t(numberAt(parameters, 0));
    return true;
}

std::optional<BookMessage> ControlEventSink::bookMessageOf(DISPID event)
{
    using enum BookMessage;
    // Whichever button isn't the left one counts as the right one below, the middle one included.
    const bool isLeft = stock_.button == leftButton;
    switch (event) {
    case DISPID_MOUSEDOWN:
        return isLeft ? ButtonDown : RightButtonDown;
    case DISPID_MOUSEUP:
        return isLeft ? ButtonUp : RightButtonUp;
    case DISPID_DBLCLICK:
        return isLeft ? ButtonDoubleClick : RightButtonDoubleClick;
    case DISPID_CLICK:
        // A click with another button, or outside the object, is no book message; deliver then
        // tries it as the control's own event.
        return isLeft && site_.liesInObject(stock_.cursor) ? std::optional(ButtonClick) : std::nullopt;
    case DISPID_KEYDOWN:
        return KeyDown;
    case DISPID_KEYUP:
        return KeyUp;
    case DISPID_KEYPRESS:
        return KeyChar;
    default:
        return {};
    }
}

void ControlEventSink::sendBookMessage(BookMessage message, uint16_t number)
{
    constexpr uint16_t firstIsPoint = 256;
    // Relies on the order of BookMessage: those of the mouse must stand before KeyChar.
    const bool isOfMouse = message < BookMessage::KeyChar;
    VariantList arguments(3);
    // The mouse gives its point as one text, such as "12,34"; keys give a number, the character
    // for KeyChar and the key code otherwise.
    arguments[0] = isOfMouse ? VariantOfText(Format("%d,%d", stock_.cursor.x, stock_.cursor.y))
                             : VariantOfNumber(VT_UI2, message == BookMessage::KeyChar ? stock_.character : stock_.key);
    arguments[1] = VariantOfBool(stock_.shift);
    arguments[2] = VariantOfBool(stock_.control);
    const Replaced sending(site_.isSendingEvent, true);
    const auto send = isOfMouse ? host::VLExecScriptVariantSpcl : host::VLExecScriptVariant;
    STATUS status = 0;
    // Mouse messages add 256 to the count of arguments, so three are sent as 259; for keys it
    // stays 3.
    send(&status, site_.bookObject(), site_.viewId(), number,
         uint16_t(arguments.size() + (isOfMouse ? firstIsPoint : 0)), arguments.data(), site_.viewId());
}

HRESULT ControlEventSink::sendOwnEvent(DISPID event, const DISPPARAMS& parameters, uint32_t* badArgument)
{
    const FUNCDESC* const described = eventTable() ? eventTable()->FindFunction(event) : nullptr;
    // An event without a description is an error to the control, while one that is described but
    // has no message number is passed over with S_OK.
    if (!described)
        return DISP_E_MEMBERNOTFOUND;
    const std::optional<uint16_t> number = site_.typeDescriptor()->messageOf(event);
    if (!number)
        return S_OK;
    VariantList arguments(parameters.cArgs);
    // The handler gets copies. Changes reach the control through WriteBackArgument, which needs
    // the original parameters noted below.
    if (const HRESULT copied = copyArguments(parameters, Named::Placed, arguments, badArgument); FAILED(copied))
        return copied;
    const Replaced delivery(innermost_, Delivery{&parameters, site_.viewId()});
    const Replaced sending(site_.isSendingEvent, true);
    STATUS status = 0;
    host::VLExecScriptVariant(&status, site_.bookObject(), site_.viewId(), *number, uint16_t(arguments.size()),
                              arguments.data(), site_.viewId());
    return status ? E_FAIL : S_OK;
}

}
