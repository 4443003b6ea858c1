// What a caller adds to the dialog for files.
#pragma once

#include "platform/commondialogs.h"

#include <QWidget>

#include <vector>

namespace platform {

class FileChooser;

// His template is a dialog of its own that never shows, and his hook is its procedure: both work as anywhere else. What
// shows are widgets that look as its controls do, and what the user does there is done to them.
class CallersPane final : public QWidget {
public:
    CallersPane(FileChooser& chooser, OPENFILENAME& request, const void* text);
    ~CallersPane() override;

    bool isEmpty() const { return shown_.empty(); }
    // What his hook answers.
    intptr_t tell(int notice);

private:
    struct Shown {
        HWND control;
        QWidget* widget;
    };

    QWidget* widgetFor(HWND control);
    void act(HWND control, std::function<void()> what);
    void showControls();
    void follow();

    FileChooser& chooser_;
    OPENFILENAME& request_;
    const HWND dialog_;
    std::vector<Shown> shown_;
};

}
