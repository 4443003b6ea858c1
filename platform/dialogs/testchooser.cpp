// How tests work Qt's dialog for files, without a desktop as well.

#include "platform/inner/filechooser.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/native.h"
#include "platform/inner/wide.h"
#include "platform/test.h"

#include <QLineEdit>
#include <QListView>
#include <QPushButton>

// As Qt's own tests press keys.
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow* window, QEvent::Type type, int key, Qt::KeyboardModifiers with,
                                    const QString& text, bool isRepeated, ushort count);

namespace platform {

// Answers true only when the input has gone to Qt's dialog. It answers false without an open
// dialog, while that is busy, when desktopFrames() holds, and for messages outside WM_KEYDOWN to
// WM_CHAR. That range is 0x100 to 0x102: key down, key up and character.
bool typeIntoChooser(const Input& input)
{
    const FileChooser* const chooser = openChooser();
    if (!chooser || chooser->isBusy() || desktopFrames() || input.message < WM_KEYDOWN || input.message > WM_CHAR)
        return false;
    const Qt::KeyboardModifiers with = (keyIsDown(VK_SHIFT) ? Qt::ShiftModifier : Qt::NoModifier)
        | (keyIsDown(VK_CONTROL) ? Qt::ControlModifier : Qt::NoModifier)
        | (keyIsDown(VK_MENU) ? Qt::AltModifier : Qt::NoModifier);
    // A character counts as a press, just as WM_KEYDOWN does; only WM_KEYUP is a release.
    qt_handleKeyEvent(chooser->windowHandle(), input.message == WM_KEYUP ? QEvent::KeyRelease : QEvent::KeyPress,
                      qtKeyOf(input.key), with, qtText(input.characters.c_str()), false, 1);
    return true;
}

// A button that is pressed by its letter comes up a moment later, and acts only then.
bool isChooserAtWork()
{
    // Without a dialog the list is empty, and any_of answers false for it.
    const QList<QPushButton*> buttons =
        openChooser() ? openChooser()->findChildren<QPushButton*>() : QList<QPushButton*>();
    return std::ranges::any_of(buttons, &QPushButton::isDown);
}

std::optional<TestFileDialog> TestLookAtFiles()
{
    const FileChooser* const chooser = openChooser();
    if (!chooser || chooser->isBusy())
        return std::nullopt;
    // The empty braces are the files, which the loop below adds. Without the property
    // addedControls the number is 0, which makes a null window.
    TestFileDialog shown{chooser->windowTitle().toStdString(),
                         chooser->findChild<QLineEdit*>("fileNameEdit")->text().toStdString(),
                         chooser->selectedNameFilter().toStdString(),
                         {},
                         HWND(chooser->property(addedControls).toUInt())};
    // Qt's own dialog gives its parts these object names; under another name findChild would
    // answer null.
    const auto* const list = chooser->findChild<QListView*>("listView");
    // Rows are counted below the root index, which is the folder on show, not the top of the
    // model.
    for (int row = 0; row < list->model()->rowCount(list->rootIndex()); row++)
        shown.files.push_back(list->model()->index(row, 0, list->rootIndex()).data().toString().toStdString());
    return shown;
}

}
