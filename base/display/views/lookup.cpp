// Finding the view that shows something.

#include "base/display/view.h"

#include "base/display/inner/views.h"
#include "base/model/context.h"
#include "base/model/graphic.h"
#include "base/tables/objectclass.h"

namespace base {

// Finds views by handle, by object or by layer, and tells which layer and plane an object belongs
// to. The searches walk allInstances in order and take the first view that fits, or give null. An
// object is first traced to its principal, the layer that views are compared with.
std::vector<CDBID> handlesOfAllViews()
{
    std::vector<CDBID> handles;
    for (const CDBINSTANCE* view : allInstances()) {
        if (showsSomething(view))
            handles.push_back(view->handle);
    }
    return handles;
}

Result<CDBINSTANCE*> enterViewContext(CDBID handle)
{
    TRY(enterContext(handle));
    // Entering may succeed through a handle that isn't an instance's, or for a view that shows
    // nothing; neither will do here.
    if (!storeContext.throughInstance || !showsSomething(storeContext.instance))
        return Status::WrongState;
    return storeContext.instance;
}

CDBINSTANCE* ViewOfObject(OP object)
{
    const OP layer = principalOf(object);
    return layer ? ViewFindByLayerRef(fileOfRecord(layer), layer) : nullptr;
}

CDBINSTANCE* ViewFindByLayerRef(ObjFile file, OP layer)
{
    // Any object of the layer will do as the argument, since its principal is taken.
    const OH handle = handleOfRecord(principalOf(layer));
    for (CDBINSTANCE* view : allInstances()) {
        if (showsLayer(*view, file, handle))
            return view;
    }
    return nullptr;
}

ViewLayer ViewDefaultLayer(const CDBINSTANCE* view)
{
    // Without a view the answer is the page.
    return view && view->view->backgroundOnly() ? ViewLayer::Background : ViewLayer::Page;
}

ViewLayer ObjectLayerIndex(OP object)
{
    const OP layer = principalOf(object);
    // Anything that does not lead to a page counts as background, a missing principal included.
    return layer && classOf(layer) == ObjectClass::Page ? ViewLayer::Page : ViewLayer::Background;
}

Plane ObjectOnUpperLevel(OP object) { return graphicOf(object).drawDirect ? Plane::Direct : Plane::Image; }

}
