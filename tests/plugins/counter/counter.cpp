/*
 * An automation server with one class, whose members are declared in a type library text and
 * carried out in callMember. A client gets a factory from DllGetClassObject; the calls to its
 * objects then arrive with a member's number, kind and arguments. Plain properties live in a list
 * indexed by that number, and the other members have cases of their own. Count ties several of
 * them together: Add and Fail change it, Announce tells whether it is even, and it is all that
 * Load and Save carry. The number of living objects decides whether the library may be unloaded.
 */
#include "tests/plugins/counter/counter.h"

#include "platform/automationobject.h"
#include "platform/storage.h"

#include <stdexcept>

using namespace platform;

namespace {

// The numbers must agree with the enumeration below. The declared types matter too, since
// callMember reads most arguments as short, long or string without looking at their type.
constexpr char types[] = R"(
library Counters {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0000} 1.0
enum Direction
    value Up 1
    value Down -1
interface ICounter {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0002}
    variable 1 Count long
    variable 2 Caption string
    variable 3 Anything variant
    variable 4 Tint color
    variable 5 Way Direction
    variable 6 Living long readonly                      # how many counters there are
    get 7 Cell string (row short, column short)
    put 7 Cell void (row short, column short, text string)
    putref 8 Partner void (partner object)
    get 8 Partner object
    method 9 Add long (amount long, times variant optional)
    method 10 Join string (first string, second string)
    method 11 Announce long (text string)                # raises Announced, and answers its last argument
    method 12 Fail void (how short)                      # counts, then fails: 1 with an exception record, 2 by throwing
    method 13 Sum long (numbers variant)                 # of an array
    method 14 Secret void restricted
    variable 15 Day date
    variable 16 Big int64
interface CounterEvents {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0003}
    method 1 Announced void (text string, isEven bool, source object, answer long*)
    method -600 Click void
    method -603 KeyPress void (character short*)
    method -605 MouseDown void (button short, shift short, x long, y long)
class Counter {5C0D7E10-63A1-4B52-9F0E-7A41C0DE0001}
    implements ICounter default
    implements CounterEvents default source
)";
constexpr IID members = GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0002}");
constexpr IID events = GuidOfText("{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0003}");
// Counts on from 1 to Sum, which is 13. Number 14 has no name here, so Day starts again at 15 and
// Big is 16.
enum : DISPID {
    Count = 1,
    Caption,
    Anything,
    Tint,
    Way,
    Living,
    Cell,
    Partner,
    Add,
    Join,
    Announce,
    Fail,
    Sum,
    Day = 15,
    Big
};

int living = 0;

class Counter : public AutomationObject<IConnectionPointContainer, IPersistStreamInit> {
public:
    Counter() : AutomationObject(TypeInfoOfText(types, members))
    {
        ++living;
        // These start as VT_I4 so that count() has a number to refer to from the beginning.
        plain_[Count] = plain_[Tint] = plain_[Way] = VariantOfNumber(VT_I4, 0);
        plain_[Partner] = VariantOfPointer(VT_DISPATCH, nullptr);
    }
    ~Counter() override { --living; }

    HRESULT FindConnectionPoint(const IID& wanted, IConnectionPoint** point) override
    {
        return events_.find(wanted, point);
    }

    HRESULT GetClassID(GUID* id) override { return *id = counterClass, S_OK; }
    HRESULT InitNew() override { return S_OK; }
    // Reads the four bytes straight into the property Count. The other properties are not kept.
    HRESULT Load(IStream* stream) override { return stream->Read(&count(), sizeof count(), nullptr); }
    HRESULT Save(IStream* stream, bool) override { return stream->Write(&count(), sizeof count(), nullptr); }
    HRESULT GetSizeMax(uint64_t* bytes) override { return *bytes = sizeof count(), S_OK; }

private:
    // Gives the number inside the variant itself, so a change shows in the property at once. It
    // holds as long as that slot contains a VT_I4.
    int32_t& count() { return plain_[Count].lVal; }

    HRESULT callMember(const MemberCall& call) override
    {
        const std::span<VARIANT> given = call.arguments;
        switch (call.id) {
        case Living:
            return call.result = VariantOfNumber(VT_I4, living), S_OK;
        case Cell:
            // Rows go from 1 to 2 and columns from 1 to 3. As an unsigned number, 0 - 1 becomes
            // 65535, so one comparison refuses what is too small and too large.
            if (uint16_t(given[0].iVal - 1) > 1 || uint16_t(given[1].iVal - 1) > 2)
                return DISP_E_BADINDEX;
            // Row 2, column 3 gives 1 * 3 + 3 - 1 = 5, the last of the six cells.
            return access(call, cells_[size_t((given[0].iVal - 1) * 3 + given[1].iVal - 1)]);
        case Add:
            // An optional argument that was left out arrives as VT_ERROR and counts as 1: Add(5)
            // adds 5, Add(5, 3) adds 15.
            if (given[1].vt != VT_ERROR && FAILED(VariantChangeType(&given[1], &given[1], VT_I4)))
                return DISP_E_TYPEMISMATCH;
            count() += given[0].lVal * (given[1].vt == VT_ERROR ? 1 : given[1].lVal);
            return call.result = plain_[Count], S_OK;
        case Join:
            return call.result =
                       VariantOfText(SysStringBytes(given[0].bstrVal) + "+" + SysStringBytes(given[1].bstrVal)),
                   S_OK;
        case Announce:
            // Must be a VT_I4 before the event is raised, because the handler gets a pointer to
            // this very number and writes its answer there.
            call.result = VariantOfNumber(VT_I4, 0);
            return events_.raise(1,
                                 std::array{given[0], VariantOfBool(count() % 2 == 0),
                                            VariantOfPointer(VT_DISPATCH, static_cast<IDispatch*>(this)),
                                            VariantOfPointer(VARTYPE(VT_BYREF) | VT_I4, &call.result.lVal)});
        case Fail:
            return fail(given[0].iVal, call.exception);
        case Sum:
            return sum(given[0], call.result);
        default:
            // Plain properties go to the slot of their number. What remains is 14, which succeeds
            // without doing anything.
            return call.id <= Partner || call.id >= Day ? access(call, plain_[size_t(call.id)]) : S_OK;
        }
    }

    static HRESULT access(const MemberCall& call, VARIANT& kept)
    {
        // The new value is the last argument, behind any indices: for Cell they are row, column
        // and text. Whatever isn't a get is stored, putref included.
        return call.kind == DISPATCH_PROPERTYGET ? VariantCopy(&call.result, &kept)
                                                 : VariantCopy(&kept, &call.arguments.back());
    }

    HRESULT fail(int how, EXCEPINFO& exception)
    {
        // Comes before either failure, so Count shows afterwards that the call arrived.
        ++count();
        if (how == 2)
            throw std::runtime_error("thrown");
        exception.bstrSource = SysAllocString("Counter");
        exception.bstrDescription = SysAllocString("out of order");
        return DISP_E_EXCEPTION;
    }

    static HRESULT sum(const VARIANT& numbers, VARIANT& result)
    {
        if (!(numbers.vt & VT_ARRAY))
            return DISP_E_TYPEMISMATCH;
        // Each counts as often as its place says, so that the order shows.
        result = VariantOfNumber(VT_I4, 0);
        // The upper bound is itself a valid index, hence <=. The numbers 5 and 7 give 5 * 1 + 7 *
        // 2 = 19.
        for (int i = 0; i <= SafeArrayGetUBound(numbers.parray); ++i) {
            OwnedVariant element;
            SafeArrayGetElement(numbers.parray, i, &element);
            if (FAILED(VariantChangeType(&element, &element, VT_I4)))
                return DISP_E_TYPEMISMATCH;
            result.lVal += element.lVal * (i + 1);
        }
        return S_OK;
    }

    // One slot more than the highest number, so that numbers serve as indices without a shift.
    // Slot 0 and those of members with their own case stay unused.
    VariantList plain_{Big + 1}, cells_{6};
    EventSource events_{*unknown(), events};
};

}

HRESULT DllRegisterServer()
{
    registerControl(counterClass, "Test.Counter", "COUNTER", "{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0000}");
    return S_OK;
}

HRESULT DllGetClassObject(const GUID& classId, const IID& wanted, void** factory)
{
    if (classId != counterClass)
        return CLASS_E_CLASSNOTAVAILABLE;
    // The ComPtr holds the factory for this statement. If the wanted interface is found, the
    // client's own reference keeps it alive; if not, it is deleted here.
    return ComPtr<IClassFactory>(new ClassFactory<Counter>)->QueryInterface(wanted, factory);
}

HRESULT DllCanUnloadNow() { return living == 0 ? S_OK : S_FALSE; }

const char* DllGetTypeLibText() { return types; }
