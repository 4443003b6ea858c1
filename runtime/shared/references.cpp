// References that the runtime makes, with what the current viewer shows filled in.

#include "runtime/shared/references.h"

#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {

// Goes through referenceToName, not storeReference, so naming a page or background of another book
// raises no error for a guest's script.
int MakeLayerRefVALUE(VALUE* out, VALUE book, ObjectClass layerClass, PageBy by, Argument key)
{
    return CDBValueNewLayerRef(&environment, out, book == noValue ? environment.currentBook : referenceToName(book),
                               layerClass, by, key.word);
}

int MakeGraphicRefVALUE(VALUE* out, VALUE layer, ObjectClass objectClass, ObjectBy by, Argument key)
{
    if (layer == noValue)
        layer = currentViewer().onPage ? currentViewer().pageRef : currentViewer().bkgndRef;
    return CDBValueNewGraphicRef(&environment, out, referenceToName(layer), objectClass, by, key.word);
}

Reference findPage(VALUE book, PageBy by, Argument key)
{
    VALUE page;
    // The variable has no value until the call fills it, so it may be read only after a nonzero
    // answer.
    return MakeLayerRefVALUE(&page, book, ObjectClass::Page, by, key) ? Reference(page) : Reference();
}

Reference findGraphic(VALUE layer, ObjectClass objectClass, ObjectBy by, Argument key)
{
    VALUE object;
    return MakeGraphicRefVALUE(&object, layer, objectClass, by, key) ? Reference(object) : Reference();
}

VALUE ViewerFocusVALUE(VIEWER& viewer)
{
    // While the flag is set, viewer.focus isn't looked at. Whoever changes the focus must clear
    // focusCached, or the old object is returned.
    if (viewer.focusCached)
        return viewer.focusRef;
    // The member becomes noValue before anything can fail below, so it never keeps a reference
    // that has been given back.
    CdbDerefVALUE(std::exchange(viewer.focusRef, noValue));
    const FocusInfo& focus = viewer.focus;
    // A record field lies on the background, but stands for the text of the page.
    const bool onPage = focus.objectClass == ObjectClass::RecordField || focus.layerClass == ObjectClass::Page;
    VALUE object;
    // A memory block gets no reference here, so the answer for it is noValue.
    if (focus.objectClass != ObjectClass::MemoryBlock
        && MakeGraphicRefVALUE(&object, onPage ? viewer.pageRef : viewer.bkgndRef, focus.objectClass, ObjectBy::Id,
                               focus.id))
        viewer.focusRef = object;
    // Set after a failure too: noValue is then the remembered answer, and the store isn't asked
    // again.
    viewer.focusCached = true;
    return viewer.focusRef;
}

std::string bookPathOf(VALUE reference)
{
    char path[bookPathSize] = "";
    return ask(CdbQueryFilePath, reference, path) ? path : "";
}

}
