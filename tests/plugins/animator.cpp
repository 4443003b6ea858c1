// A library of cel animations for tests. Each function answers what it was given.

#include "base/value/value.h"

#include <sstream>

namespace {

using Text = const char*;

// Joins the function's name and its arguments with colons into a new string value: anxClear with
// "x" and "y" answers "clear:x:y". A test can thus see which function was reached and whether the
// arguments kept their order.
VALUE told(ENVPACKET* packet, Text function, auto... arguments)
{
    std::ostringstream text;
    text << function;
    ((text << ':' << arguments), ...);
    VALUE answer = emptyValue;
    newString(packet, &answer, text.str());
    return answer;
}

}

#pragma GCC visibility push(default)
extern "C" {

// The unnamed second value is not part of the answer. C linkage and default visibility let the
// function be found by its plain name.
VALUE anxInsert(ENVPACKET* p, VALUE, Text a, Text b, Text c, Text d, int m, int n)
{
    return told(p, "insert", a, b, c, d, m, n);
}
VALUE anxClear(ENVPACKET* p, VALUE, Text a, Text b) { return told(p, "clear", a, b); }
VALUE anxGetProperty(ENVPACKET* p, VALUE, Text a, Text b, Text c) { return told(p, "get", a, b, c); }
VALUE anxSetProperty(ENVPACKET* p, VALUE, Text a, Text b, Text c, Text d) { return told(p, "set", a, b, c, d); }
VALUE anxModifyActorCelSequence(ENVPACKET* p, VALUE, Text a, int l, int m, Text b, int n)
{
    return told(p, "cels", a, l, m, b, n);
}
VALUE anxModifyPathSource(ENVPACKET* p, VALUE, Text a, Text b, int m, int n, VALUE source)
{
    // The source comes as a value and not as C text, so it is converted first.
    return told(p, "path", a, b, m, n, textOf(p, source));
}
VALUE anxSizeAnimatorToScene(ENVPACKET* p, VALUE) { return told(p, "toScene"); }
VALUE anxSizeSceneToAnimator(ENVPACKET* p, VALUE) { return told(p, "toAnimator"); }
VALUE anxCenterScene(ENVPACKET* p, VALUE) { return told(p, "center"); }
VALUE anxSetActiveScene(ENVPACKET* p, VALUE, Text scene) { return told(p, "scene", scene); }
VALUE anxCelAnimRefCount(ENVPACKET* p, VALUE) { return told(p, "count"); }
// Hands back the value it was called on, where the others answer a text.
VALUE anxCelAnimRefList(ENVPACKET*, VALUE object) { return object; }
#ifdef COMPLETE
// Exists only in a build with COMPLETE defined, so the library can also be had without it.
VALUE anxErrorString(ENVPACKET* p, VALUE, int number) { return told(p, "error", number); }
#endif
}
#pragma GCC visibility pop
