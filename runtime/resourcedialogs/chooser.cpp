// The dialogs "Choose Resource" and "Graphic": the resources of one type of one book. What their buttons
// do to the book is done at once, and Cancel is called Close from then on.

#include "runtime/resourcedialogs/resourcedialogs.h"

#include "base/display/resourceproperties.h"
#include "base/display/resourcerequests.h"
#include "base/model/loaded.h"
#include "base/store/objectvalues.h"
#include "base/text/selection.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/machine/routines.h"
#include "runtime/resourcedialogs/inner/resourcechooser.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/windowprocs.h"
#include "util/help.h"
#include "util/names.h"

namespace runtime {
namespace {

constexpr uint16_t chooseDialog = 747, graphicDialog = 756, chooserHelp = 12, resourceHelp = 1102;
constexpr int resourceList = 101, typeBox = 103, importButton = 104, editButton = 105, removeButton = 106,
              nameEdit = 107, idLabel = 108, newButton = 109, exportButton = 110, replaceButton = 111,
              duplicateButton = 112, usesLabel = 113;
constexpr WPARAM longestName = 32;

using Command = Status (*)(HWND dialog, RESREF& resource);
constexpr std::pair<int, Command> commands[] = {
    {importButton, ImportResource}, {removeButton, RemoveResource},       {replaceButton, ReplaceResource},
    {exportButton, ExportResource}, {duplicateButton, duplicateResource},
};

ResourceType lastType = ResourceType::Bitmap;

struct Chooser {
    const ChooserKind kind;
    const std::vector<ResourceType> types;
    RESREF choice;
    const HWND outer = state.resourceDialog;  // from which this one was opened
    HWND dialog = 0;

    LRESULT toList(uint32_t message, LRESULT line = 0, LPARAM argument = 0) const
    {
        return SendDlgItemMessage(dialog, resourceList, message, WPARAM(line), argument);
    }

    void begin();
    void fillList();
    void takeSelection();
    void rename();
    void run(Command command);
    void onCommand(int item, int notice);
};

void Chooser::begin()
{
    state.resourceDialog = dialog;
    for (const ResourceType type : types)
        SendDlgItemMessage(dialog, typeBox, CB_ADDSTRING, 0, toArg(ResourceTypeName(type).c_str()));
    SendDlgItemMessage(dialog, typeBox, CB_SETCURSEL, WPARAM(std::ranges::find(types, choice.type) - types.begin()), 0);
    SendDlgItemMessage(dialog, nameEdit, EM_LIMITTEXT, longestName, 0);
    // They are for shared scripts, which are no graphics.
    for (const int item : {editButton, newButton})
        enableItem(dialog, item, false);
    if (kind == ChooserKind::OfOtherBook)
        for (const int item : {importButton, replaceButton, removeButton})
            ShowWindow(GetDlgItem(dialog, item), SW_HIDE);
    fillList();
    SetFocus(GetDlgItem(dialog, kind == ChooserKind::Graphic ? typeBox : resourceList));
}

void Chooser::fillList()
{
    std::vector<uint16_t> ids = listedResources(choice.type, choice.book);
    if (kind == ChooserKind::Graphic)
        ids.insert(ids.begin(), 0);
    toList(WM_SETREDRAW, false);
    toList(LB_RESETCONTENT);
    for (const uint16_t id : ids)
        if (const LRESULT line = toList(LB_ADDSTRING, 0, MAKELONG(id, choice.book)); id == choice.id)
            toList(LB_SETCURSEL, line);
    toList(WM_SETREDRAW, true);
    InvalidateRect(GetDlgItem(dialog, resourceList), nullptr, true);

    char type[64] = "";
    SymLookupName(SYM_RESOURCES, uint16_t(choice.type), type, sizeof type);
    type[0] = CharUpper(type[0]);
    SetWindowText(dialog,
                  kind == ChooserKind::Graphic ? runtimeText(RuntimeText::GraphicTitle).c_str()
                                               : runtimeText(RuntimeText::ChooseOfType, {+type}).c_str());
    takeSelection();
}

void Chooser::takeSelection()
{
    const LRESULT line = toList(LB_GETCURSEL);
    choice.id = line == LB_ERR ? 0 : LOWORD(toList(LB_GETITEMDATA, line));
    ResourceTypeQuery filter;
    const bool hasFilter = ask(ResMgrQueryInfo, choice.type, &filter) && filter.hasFilter;
    const bool isResource = hasFilter && choice.id != 0;
    const Result<uint32_t> uses = ask(ResMgrGetRefCnt, choice.type, choice.id, choice.book);
    enableItem(dialog, replaceButton, isResource);
    enableItem(dialog, removeButton, isResource && uses && *uses == 0);
    if (kind != ChooserKind::Graphic)
        return;
    for (const int item : {exportButton, duplicateButton, nameEdit})
        enableItem(dialog, item, isResource);
    enableItem(dialog, IDOK, hasFilter && line != LB_ERR);
    SetDlgItemText(dialog, nameEdit, isResource ? nameOfResource(choice).c_str() : "");
    SetDlgItemText(dialog, idLabel, isResource ? std::to_string(choice.id).c_str() : "");
    SetDlgItemText(dialog, usesLabel, isResource && uses ? std::to_string(*uses).c_str() : "");
}

void Chooser::rename()
{
    const std::string name = GetDlgItemText(dialog, nameEdit), before = nameOfResource(choice);
    if (kind != ChooserKind::Graphic || choice.id == 0 || name == before)
        return;
    if (const Result<void> named = ask(ResMgrSetName, name.c_str(), choice.type, choice.id, choice.book); !named) {
        SetDlgItemText(dialog, nameEdit, before.c_str());
        complain(named.status());
    }
    InvalidateRect(GetDlgItem(dialog, resourceList), nullptr, true);
}

void Chooser::run(Command command)
{
    rename();
    const LRESULT line = toList(LB_GETCURSEL);
    RESREF subject = choice;
    if (const Status done = command(dialog, subject); done != Status::Ok)
        return done == Status::Cancelled ? void() : complain(done);
    choice.id = subject.id;
    fillList();
    if (command == RemoveResource) {
        toList(LB_SETCURSEL, std::min(line, toList(LB_GETCOUNT) - 1));
        SetFocus(GetDlgItem(dialog, resourceList));
        takeSelection();
    }
    SetDlgItemText(dialog, IDCANCEL, runtimeText(RuntimeText::Close).c_str());
    if (outer)
        SendMessage(outer, ShellResourceChanged, WPARAM(choice.type), choice.id);
    showChanges();
}

void Chooser::onCommand(int item, int notice)
{
    if (item == IDOK || item == IDCANCEL || (item == resourceList && notice == LBN_DBLCLK)) {
        if (item != IDCANCEL)
            rename();
        EndDialog(dialog, item != IDCANCEL);
    } else if (item == resourceList && (notice == LBN_SELCHANGE || notice == LBN_SELCANCEL)) {
        takeSelection();
        // These are imported and replaced only until the user begins to choose among them.
        if (choice.type == ResourceType::Clip || choice.type == ResourceType::Font)
            for (const int button : {importButton, replaceButton})
                enableItem(dialog, button, false);
    } else if (item == typeBox && notice == CBN_SELCHANGE) {
        choice = {types.at(size_t(SendDlgItemMessage(dialog, typeBox, CB_GETCURSEL, 0, 0))), 0, choice.book};
        enableItem(dialog, importButton, true);
        fillList();
    } else if (item == nameEdit && notice == EN_KILLFOCUS && IsWindowVisible(dialog)) {
        rename();
    }
    for (const auto& [button, command] : commands)
        if (item == button)
            run(command);
}

uint16_t numberOfBook(VALUE book)
{
    const BookEntry* const entry = bookEntryOf(storeReference(book));
    if (!entry)
        raiseError(SeverityValue, ScriptError::NotABook, book);
    return entry ? entry->number : 0;
}

// None after a script error.
std::vector<ResourceType> typesIn(VALUE list)
{
    std::vector<ResourceType> types;
    const auto add = [&](VALUE item) {
        const auto type = ResourceType(SymLookupNumber(SYM_RESOURCES, textOfValue(item).c_str()));
        types.push_back(type);
        return !ResourceTypeName(type).empty();
    };
    if (ForEachListItem(list, add) && !types.empty())
        return types;
    raiseError(SeverityValue, ScriptError::NotAResourceType, list);
    return {};
}

bool isGraphic(const RESREF& resource) { return resource.type <= ResourceType::Icon && resource.id != 0; }

}

std::optional<RESREF> runChooser(HWND owner, ChooserKind kind, const RESREF& first, std::vector<ResourceType> types)
{
    Chooser chooser{kind, std::move(types), first};
    const Replaced listener(state.resourceDialog, HWND{0});
    const HelpContextKept help;
    CxtHelpSetContext(chooserHelp, resourceHelp);
    const uint16_t result =
        runDialog(owner, ResChooseDlgProc, kind == ChooserKind::Graphic ? graphicDialog : chooseDialog, &chooser);
    if (chooser.choice.type != ResourceType::Clip)
        lastType = chooser.choice.type;
    return result == 1 ? std::optional(chooser.choice) : std::nullopt;
}

bool chooseGraphicOfFocus(HWND owner, VALUE book)
{
    using enum ResourceType;
    const CDBID instance = currentViewer().instance;
    const uint16_t number = numberOfBook(book);
    RESREF present;
    const auto found = ask(ZaCdbGetFocusProp, instance, Property::Graphic, toArg(&present), selectedCharacter);
    if (!number || !succeeded(found.status()))
        return false;
    const RESREF first = isGraphic(present) ? RESREF{present.type, present.id, number}
                                            : RESREF{lastType <= Icon ? lastType : Bitmap, 0, number};
    std::optional<RESREF> chosen = runChooser(owner, ChooserKind::Graphic, first, {Cursor, Bitmap, Icon});
    if (!chosen)
        return false;
    const bool isSame = chosen->type == present.type && chosen->id == present.id && chosen->book == present.book;
    if (isSame || (!isGraphic(*chosen) && !isGraphic(present)))
        return true;
    if (!isGraphic(present))
        return succeeded(
            ask(ZaCdbSendFocus, instance, FocusCommand::InsertGraphic, toArg(&*chosen), ARG{selectedRange}).status());
    // A picture is a character of its text, and what it has replaced is not known any more.
    if (!isGraphic(*chosen))
        chosen = RESREF{plainCharacter, ' '};
    return succeeded(ask(ZaCdbSetFocusProp, instance, Property::Graphic, toArg(&*chosen), selectedCharacter).status());
}

VALUE ChooseResource(HWND owner, VALUE book, VALUE types)
{
    const uint16_t number = numberOfBook(book);
    const std::vector<ResourceType> offered = number ? typesIn(types) : std::vector<ResourceType>();
    const std::optional<RESREF> chosen =
        offered.empty() ? std::nullopt : runChooser(owner, ChooserKind::Plain, {offered.front(), 0, number}, offered);
    VALUE result;
    return chosen && chosen->id != 0
            && VALUEnewRESOURCE(&environment, &result, book, chosen->type, ResourceBy::Id, chosen->id)
        ? result
        : emptyValue;
}

intptr_t ResChooseDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Chooser* const chooser = dataOf<Chooser>(dialog, message, lParam);
    if (!chooser)
        return 0;
    switch (message) {
    case WM_INITDIALOG:
        chooser->dialog = dialog;
        chooser->begin();
        return 0;
    case WM_COMMAND:
        chooser->onCommand(LOWORD(wParam), HIWORD(wParam));
        return 1;
    case ShellResourceChanged:
        chooser->fillList();
        return 1;
    case WM_MEASUREITEM:
        pointerIn<MEASUREITEMSTRUCT>(lParam)->itemHeight = itemHeightOf(chooser->choice.type);
        return 1;
    case WM_DRAWITEM: {
        const DRAWITEMSTRUCT& item = *pointerIn<const DRAWITEMSTRUCT>(lParam);
        DrawResourceItem(item, {chooser->choice.type, LOWORD(item.itemData), HIWORD(item.itemData)});
        return 1;
    }
    default:
        return 0;
    }
}

}
