// The dialogs "Insert Object" and "Paste Special".

#include "runtime/dialogs/controldialogs.h"

#include "base/model/hostedcontrol.h"
#include "base/store/insertion.h"
#include "base/store/screen.h"
#include "generated/scriptmessage.h"
#include "ole/insertableclasses.h"
#include "ole/objectdescriptor.h"
#include "platform/clipboard.h"
#include "platform/listdialog.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/selection.h"
#include "util/classregistry.h"
#include "util/filedialogs.h"
#include "util/help.h"

namespace runtime {
namespace {

// Lets the user pick a class, a file or a clipboard format, and turns the first two into an object
// in a book. Both dialogs hand their lines to one helper that returns a line number, so their
// callers keep a second list in the same order to translate it back. Insertion by dialog and
// insertion by path meet in one function, which settles the class before it makes the object.
constexpr uint16_t insertHelp = 5002, pasteHelp = 5006;

// Without a modal scope no dialog opens, and the caller gets the same answer as when the user
// chooses nothing.
int choose(HWND owner, CHOOSELIST::Purpose purpose, std::span<const std::string> lines)
{
    const ModalScope modal(owner);
    const CHOOSELIST request = {modal.owner(), purpose, lines, DefHelpHook};
    return modal ? ChooseFromList(&request) : CL_NOTHING;
}

std::optional<std::string> askForFile()
{
    constexpr TextNumber allFiles{uint16_t{1121}};
    OPENFILENAME request;
    request.Flags = OFN_FILEMUSTEXIST;
    return runFileDialog(BRIS_GetOpenFileName, request, runtimeText(allFiles) + "|*.*|", "*.*");
}

// Without CreateNew it has a file, but no class yet.
std::optional<OLEUIINSERTOBJECT> askForObject(HWND owner)
{
    const HelpContextKept help;
    CxtHelpDialogDll(insertHelp);
    const std::vector<InsertableClass> classes = listInsertableClasses();
    std::vector<std::string> names;
    for (const InsertableClass& each : classes)
        names.push_back(each.name);
    // Leaving the file dialog without a file brings the list back; CL_NOTHING from the list ends
    // the loop without a choice.
    for (;;) {
        const int line = choose(owner, CHOOSELIST::Purpose::InsertObject, names);
        if (line == CL_NOTHING)
            return {};
        if (line != CL_FILE)
            return OLEUIINSERTOBJECT{OLEUIINSERTOBJECT::CreateNew, classes[size_t(line)].id};
        if (const std::optional<std::string> file = askForFile())
            return OLEUIINSERTOBJECT{.file = *file};
    }
}

// The object of another program goes by the name of its class.
std::string shownNameOf(const PasteOffer& offer)
{
    // The class is looked up for the object descriptor format alone. A step that fails leaves the
    // name empty, and then the offer's own name is shown.
    ComPtr<IDataObject> data;
    const bool isObject = offer.format == objectDescriptorFormat() && SUCCEEDED(OleGetClipboard(data.put())) && data;
    const std::optional<GUID> id = isObject ? describedClass(*data) : std::nullopt;
    const std::string name = id ? ClassKeyValue(*id, "") : "";
    return name.empty() ? offer.name : name;
}

// Returns false so that callers can report and leave in one statement.
bool refuse(Status reason)
{
    raiseError(SeverityNumber,
               reason == Status::TooManyExtensions ? ErrorCode(ScriptError::TooManyExtensions) : reason);
    return false;
}

// In the corner of what the viewer shows.
bool insert(VIEWER& viewer, OLEUIINSERTOBJECT chosen)
{
    // A chosen class comes with its id; for a file the id has to be found first, since the steps
    // below work on it.
    if (STATUS why; !(chosen.flags & OLEUIINSERTOBJECT::CreateNew)
        && !BRIS_GetOleClsidFromFile(chosen.file.c_str(), &chosen.classId, &why))
        return refuse(Status::CreateObjectFailed);
    BRIS_ConvertToTreatAs(&chosen.classId);
    if (isLayerSelected(viewer.selection) && !UnselectAll(viewer))
        return false;
    // The scroll position times the size of a pixel: with scrollX 40 and onePixelX 15 the corner
    // lies at 600.
    const POINT corner = {viewer.scrollX * storeScreen.onePixelX, viewer.scrollY * storeScreen.onePixelY};
    const OBJATTRS attributes = newObjectAttributes();
    const Result<uint32_t> made = insertOleObject(viewer.instance, &chosen, corner, &attributes);
    return made ? SendToSelection(ScriptMessage::Make) : refuse(made.status());
}

}

uint16_t runPasteSpecialDialog(HWND owner, std::span<const PasteOffer> offers)
{
    std::vector<uint16_t> formats;
    std::vector<std::string> names;
    for (const PasteOffer& offer : offers) {
        if (IsClipboardFormatAvailable(offer.format)) {
            formats.push_back(offer.format);
            names.push_back(shownNameOf(offer));
        }
    }
    const HelpContextKept help;
    CxtHelpDialogDll(pasteHelp);
    const int line = choose(owner, CHOOSELIST::Purpose::PasteSpecial, names);
    return line < 0 ? 0 : formats[size_t(line)];
}

bool runInsertObjectDialog(VIEWER& viewer)
{
    // Scripts may close the viewer while the dialog is open.
    const std::optional<OLEUIINSERTOBJECT> chosen = askForObject(viewer.hwndFrame);
    return chosen && insert(currentViewer(), *chosen);
}

bool InsertObjectFromFile(VIEWER& viewer, const char* path) { return insert(viewer, {.file = path}); }

}
