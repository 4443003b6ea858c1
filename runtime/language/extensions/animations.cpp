// The routines "anx...": cel animations are the work of an outside library, and each call is passed on to it.
// It is loaded with the first one, and must have all of its functions.

#include "pcode/routinecalls.h"
#include "platform/module.h"
#include "runtime/machine/extensions.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

constexpr char libraryFile[] = "VL90ANX.VLX";

// Indexes both names and functions, so a new one goes into the same place here and among the
// names, before FunctionCount. A name left out would leave a null pointer at the end of the table.
enum Function {
    Insert,
    Clear,
    GetProperty,
    SetProperty,
    ModifyActorCelSequence,
    ModifyPathSource,
    SizeAnimatorToScene,
    SizeSceneToAnimator,
    CenterScene,
    SetActiveScene,
    ErrorString,
    CelAnimRefCount,
    CelAnimRefList,
    FunctionCount
};
constexpr const char* names[FunctionCount] = {"anxInsert",
                                              "anxClear",
                                              "anxGetProperty",
                                              "anxSetProperty",
                                              "anxModifyActorCelSequence",
                                              "anxModifyPathSource",
                                              "anxSizeAnimatorToScene",
                                              "anxSizeSceneToAnimator",
                                              "anxCenterScene",
                                              "anxSetActiveScene",
                                              "anxErrorString",
                                              "anxCelAnimRefCount",
                                              "anxCelAnimRefList"};

// Not 0 means that the whole table below is filled in; AnimationExtensionLoad relies on that.
HMODULE library = 0;
// Good only while library is not 0. Unloading doesn't clear them, so go through passOn, which
// loads first.
void* functions[FunctionCount];

bool AnimationExtensionLoad()
{
    // Every call but the first ends here, as long as the library stays loaded.
    if (library)
        return true;
    library = LoadLibrary(libraryFile);
    if (!library)
        return raiseError(SeverityText, ScriptError::CannotLoadLibrary, libraryFile), false;
    // All or nothing. If anxErrorString were missing, the ten before it would be entered already,
    // and still the library is given up.
    for (int i = 0; i < FunctionCount; i++) {
        functions[i] = GetProcAddress(library, names[i]);
        if (!functions[i]) {
            raiseError(SeverityValue, ScriptError::AnyText,
                       CDBformatPLErr(&environment, ScriptError::NoFunctionNamed, {names[i], libraryFile}));
            // This also sets library back to 0. Otherwise the next call would take the half-filled
            // table for a complete one; as it is, it tries to load again.
            AnimationExtensionUnload();
            return false;
        }
    }
    return true;
}

// In the order of the script.
template<class... Arguments> VALUE passOn(Function function, VALUE object, Arguments... arguments)
{
    // The error has been raised by then, so the empty value needs no explanation of its own.
    if (!AnimationExtensionLoad())
        return emptyValue;
    // These two get the object just as the script gave it; for the others it is turned into a
    // reference of the store first.
    const bool wantsItAsGiven = function == CelAnimRefCount || function == CelAnimRefList;
    // The function's type is made up from the arguments that are passed, and the compiler can't
    // compare it with the library. A wrapper that passes another type or number of them would
    // compile and then call wrongly.
    return reinterpret_cast<VALUE (*)(ENVPACKET*, VALUE, Arguments...)>(functions[function])(
        &environment, wantsItAsGiven ? object : storeReference(object), arguments...);
}

using Text = const char*;

// The parameters of these wrappers arrive last one first, with the object at the end. Each wrapper
// turns them round again.
VALUE getProperty(Text third, Text second, Text first, VALUE object)
{
    return passOn(GetProperty, object, first, second, third);
}

VALUE setProperty(Text fourth, Text third, Text second, Text first, VALUE object)
{
    return passOn(SetProperty, object, first, second, third, fourth);
}

VALUE clear(Text second, Text first, VALUE object) { return passOn(Clear, object, first, second); }

VALUE insert(int16_t sixth, int16_t fifth, Text fourth, Text third, Text second, Text first, VALUE object)
{
    // The small numbers are widened by hand: without the int, passOn would deduce int16_t, and the
    // type of the function would be a different one.
    return passOn(Insert, object, first, second, third, fourth, int{fifth}, int{sixth});
}

VALUE modifyCelSequence(int16_t fifth, Text fourth, int16_t third, int16_t second, Text first, VALUE object)
{
    return passOn(ModifyActorCelSequence, object, first, int{second}, int{third}, fourth, int{fifth});
}

VALUE modifyPath(VALUE fifth, int16_t fourth, int16_t third, Text second, Text first, VALUE object)
{
    // The fifth goes on as the VALUE it is, unlike the object, which passOn converts.
    return passOn(ModifyPathSource, object, first, second, int{third}, int{fourth}, fifth);
}

VALUE setActiveScene(Text scene, VALUE object) { return passOn(SetActiveScene, object, scene); }

VALUE errorString(int16_t number, VALUE object) { return passOn(ErrorString, object, int{number}); }

// For functions that take the object and nothing more. The function is a template argument, so
// that each name in the table of routines gets an address of its own.
template<Function function> VALUE ofObject(VALUE object) { return passOn(function, object); }

}

// library is set to 0 before FreeLibrary runs. False when nothing was loaded, so a second call
// does no harm; the next routine that is called loads it anew.
bool AnimationExtensionUnload() { return library && FreeLibrary(std::exchange(library, 0)); }

BUILTIN(AnxGetProperty, getProperty)
BUILTIN(AnxSetProperty, setProperty)
BUILTIN(AnxClear, clear)
BUILTIN(AnxInsert, insert)
BUILTIN(AnxModifyCelSequence, modifyCelSequence)
BUILTIN(AnxModifyPath, modifyPath)
BUILTIN(AnxSetActiveScene, setActiveScene)
BUILTIN(AnxSizeAnimatorToScene, ofObject<SizeAnimatorToScene>)
BUILTIN(AnxSizeSceneToAnimator, ofObject<SizeSceneToAnimator>)
BUILTIN(AnxCenterScene, ofObject<CenterScene>)
BUILTIN(AnxCelAnimRefCount, ofObject<CelAnimRefCount>)
BUILTIN(AnxCelAnimRefList, ofObject<CelAnimRefList>)
BUILTIN(AnxErrorString, errorString)

}
