// The text editing inside edit controls: a widget of Qt's that is
// never shown. It gets its keys and mouse from messages and draws where it is
// told to. No program code runs inside it.
//
// Places are bytes from the text's beginning, whose lines end with \r\n.
#pragma once

#include "platform/types.h"

#include <QFont>
#include <QPointF>

#include <functional>
#include <memory>
#include <utility>
#include <vector>

class QAbstractScrollArea;
class QLineEdit;
class QPainter;
class QPlainTextEdit;
class QScrollBar;
class QStyle;
class QWidget;

namespace platform {

class Editor {
public:
    enum class Lines { One, Many, ManyWrapped };
    struct Selection {
        int anchor = 0, caret = 0;
    };
    struct Colours {
        COLORREF text, selected, selectedText;
        bool showSelection;
    };

    // Outdated is called when it wants to be drawn again; it must run no program.
    Editor(Lines lines, Qt::Alignment align, std::function<void()> outdated);
    ~Editor();
    Editor(const Editor&) = delete;
    Editor& operator=(const Editor&) = delete;

    std::string text() const;
    void setText(std::string_view text);  // nothing of before can be undone
    // In place of what is selected.
    void insert(std::string_view text);
    Selection selection() const;
    void select(Selection wanted);
    std::string selectedText() const;

    bool canUndo() const;
    void undo();
    void emptyUndo();
    // Changes since the last call.
    bool takeChange() { return std::exchange(changed_, false); }

    void setReadOnly(bool readOnly);
    void setPasswordCharacter(char character);  // 0: readable
    void setFont(const QFont& font);
    // On the screen: a selection that is dragged out of it scrolls by the pointer's
    // place there.
    void place(RECT screen);
    void setFocus(bool gained);

    // A key that moves or deletes; qtKey is Qt::Key.
    void key(int qtKey, Qt::KeyboardModifiers modifiers);
    enum class Mouse { Press, Move, Release, DoubleClick };
    void mouse(Mouse what, POINT at, Qt::KeyboardModifiers modifiers);
    void draw(QPainter& painter, POINT at, const Colours& colours);

    // Where each line on the screen begins, from the first on.
    std::vector<int> lineStarts() const;
    QScrollBar* bar(bool down) const;  // null for one line
    void showCaret();

private:
    QWidget& widget() const;
    QWidget& target() const;  // that takes the mouse
    int byteAt(int position) const;
    int positionAt(int byte) const;

    std::unique_ptr<QStyle> style_;  // lives longer than the widget
    std::unique_ptr<QLineEdit> line_;
    std::unique_ptr<QPlainTextEdit> page_;  // one of the two
    bool changed_ = false;
};

}
