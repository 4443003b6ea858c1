// The controls of a caller's template, made anew of Qt's. The template's own stay hidden behind them: the hook finds
// these by their numbers, and both are kept alike.

#include "platform/inner/callerspane.h"

#include "platform/inner/filechooser.h"
#include "platform/inner/wide.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

namespace platform {
namespace {

// Shows the controls of a hidden dialog, made from a caller's template, as Qt widgets in a file
// chooser. The constructor creates the dialog, makes a widget for each child control and lets
// follow() copy the controls' state. What the user does to a widget is queued on the chooser, sent
// to the control as messages, and followed by another follow(), so the control's state decides
// what is shown. tell() passes a notice to the hook and then reads the controls again. The dialog
// is destroyed with the pane.
constexpr const char* emptyTemplate = "dialog 0 0 10 10 \"\" style=0x80000000";

// A property: the dialog's slots are the hook's.
constexpr const char* record = "VellumiaCallersPane";

// The hook hears nothing before WM_INITDIALOG.
intptr_t procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // The property is set before the hook is called, so the hook gets this first message too.
    // Until then GetProp finds nothing and the answer is 0.
    if (message == WM_INITDIALOG)
        SetProp(window, record, lParam);
    const auto* const request = reinterpret_cast<OPENFILENAME*>(GetProp(window, record));
    return request && request->Flags & OFN_ENABLEHOOK ? request->lpfnHook(window, message, wParam, lParam) : 0;
}

uint32_t styleOf(HWND control) { return uint32_t(GetWindowLong(control, GWL_STYLE)); }

QAbstractButton* buttonOf(uint32_t kind)
{
    if (kind == BS_CHECKBOX || kind == BS_AUTOCHECKBOX)
        return new QCheckBox;
    if (kind == BS_RADIOBUTTON || kind == BS_AUTORADIOBUTTON)
        return new QRadioButton;
    return new QPushButton;
}

QStringList linesOf(HWND comboBox)
{
    QStringList lines;
    for (int i = 0, count = int(SendMessage(comboBox, CB_GETCOUNT, 0, 0)); i < count; i++) {
        // The length leaves out the closing zero. For a line of three letters the string has size
        // 3, and the zero that CB_GETLBTEXT writes lands on the string's own.
        std::string text(size_t(SendMessage(comboBox, CB_GETLBTEXTLEN, WPARAM(i), 0)), 0);
        SendMessage(comboBox, CB_GETLBTEXT, WPARAM(i), reinterpret_cast<LPARAM>(text.data()));
        lines += qtText(text.c_str());
    }
    return lines;
}

}

// Without a template the empty dialog is made, so the hook still has a window to work with. The
// request travels in lParam because WM_INITDIALOG arrives during creation, before dialog_ has its
// value.
CallersPane::CallersPane(FileChooser& chooser, OPENFILENAME& request, const void* text)
    : chooser_(chooser),
      request_(request),
      dialog_(CreateDialogIndirectParam(request.hInstance, text ? text : emptyTemplate, request.hwndOwner, procedure,
                                        reinterpret_cast<LPARAM>(&request)))
{
    chooser.setProperty(addedControls, dialog_);
    showControls();
    follow();
}

CallersPane::~CallersPane() { DestroyWindow(dialog_); }

// Side by side where the template has them so.
void CallersPane::showControls()
{
    auto* const rows = new QVBoxLayout(this);
    rows->setContentsMargins(0, 0, 0, 0);
    QHBoxLayout* row = nullptr;
    RECT before;
    QLabel* label = nullptr;
    for (HWND control = GetWindow(dialog_, GW_CHILD); control; control = GetWindow(control, GW_HWNDNEXT)) {
        RECT place;
        GetWindowRect(control, &place);
        // A control joins the row when its height overlaps that of the one before it. After one
        // from 10 to 24, one from 12 to 20 stays beside it, while one that starts at 24 opens a
        // new row. The test of row comes first, as before has no value yet for the first control.
        if (!row || place.top >= before.bottom || place.bottom <= before.top) {
            row = new QHBoxLayout;
            rows->addLayout(row);
            row->addStretch();
        }
        before = place;
        QWidget* const widget = widgetFor(control);
        // The stretch stays the last item, so the widgets are packed to the left in the order of
        // the controls.
        row->insertWidget(row->count() - 1, widget);
        // A label serves the widget straight after it. For anything but a label the cast below
        // gives null, and the next widget gets no buddy.
        if (label)
            label->setBuddy(widget);
        label = qobject_cast<QLabel*>(widget);
        shown_.push_back({control, widget});
    }
}

void CallersPane::act(HWND control, std::function<void()> what)
{
    // The act runs from the chooser's queue and not inside Qt's signal. An earlier act may have
    // destroyed the control by then, so it is looked up again. The queued function holds this, so
    // the pane must still exist when it runs.
    chooser_.later([=, this] {
        if (IsWindow(control))
            what();
        follow();
    });
}

QWidget* CallersPane::widgetFor(HWND control)
{
    const std::string kind = GetClassName(control);
    if (kind == "Button") {
        QAbstractButton* const button = buttonOf(styleOf(control) & BS_TYPEMASK);
        // Qt would otherwise uncheck neighbouring radio buttons by itself; here follow() takes
        // each check mark from its control.
        button->setAutoExclusive(false);
        connect(button, &QAbstractButton::clicked, this,
                [=, this] { act(control, [=] { SendMessage(control, BM_CLICK, 0, 0); }); });
        return button;
    }
    if (kind == "Edit") {
        auto* const edit = new QLineEdit;
        // textEdited comes from typing and not from a text set by the program, so follow() can't
        // set off another act.
        connect(edit, &QLineEdit::textEdited, this, [=, this](const QString& text) {
            act(control, [=] { SetWindowText(control, Bytes(text.toStdU16String()).c_str()); });
        });
        return edit;
    }
    if (kind == "ComboBox") {
        auto* const list = new QComboBox;
        connect(list, &QComboBox::activated, this, [=, this](int line) {
            act(control, [=, this] {
                // CB_SETCURSEL sends no notice of its own, so the dialog is told of the new
                // selection by the message after it.
                SendMessage(control, CB_SETCURSEL, WPARAM(line), 0);
                SendMessage(dialog_, WM_COMMAND, MAKELONG(GetDlgCtrlID(control), CBN_SELCHANGE), control);
            });
        });
        return list;
    }
    return new QLabel;
}

// The hook may have changed anything.
void CallersPane::follow()
{
    for (const auto& [control, widget] : shown_) {
        if (auto* const list = qobject_cast<QComboBox*>(widget)) {
            // The hook may have changed the lines as well as the selection. Where nothing is
            // selected, the index -1 leaves the Qt list without a selection too.
            list->clear();
            list->addItems(linesOf(control));
            list->setCurrentIndex(int(SendMessage(control, CB_GETCURSEL, 0, 0)));
        } else if (const QString text = qtText(GetWindowText(control).c_str()); widget->property("text") != text) {
            // Text that is already the same isn't set again: that would move the cursor in a line
            // edit to the end while the user types.
            widget->setProperty("text", text);
        }
        if (qobject_cast<QAbstractButton*>(widget)) {
            // This must come before the check mark, which Qt ignores on a button that isn't
            // checkable.
            widget->setProperty("checkable", !qobject_cast<QPushButton*>(widget));
            widget->setProperty("checked", SendMessage(control, BM_GETCHECK, 0, 0) != 0);
        }
        widget->setEnabled(IsWindowEnabled(control));
        // The control's own style bit is read because the dialog around it is hidden, and
        // IsWindowVisible would be false for that reason alone.
        widget->setVisible(styleOf(control) & WS_VISIBLE);
    }
}

intptr_t CallersPane::tell(int notice)
{
    // The hook gets the notice by a direct call, and its return value is the answer; without a
    // hook that is 0.
    const OFNOTIFY told{{dialog_, 0, notice}, &request_};
    const intptr_t answer = procedure(dialog_, WM_NOTIFY, 0, reinterpret_cast<LPARAM>(&told));
    follow();
    return answer;
}

}
