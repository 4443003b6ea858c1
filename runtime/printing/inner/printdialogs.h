// The dialogs of printing, and the preview behind them. They work on the print settings.
#pragma once

#include "runtime/dialogs/procedures.h"
#include "runtime/printing/printreport.h"
#include "runtime/viewers/modaldialogs.h"

namespace runtime {

// The buttons that end Print Pages and Print Report.
enum class PrintChoice : uint16_t { Cancel = 0, Print = IDOK, Preview = 2611 };

PrintChoice runPrintPagesDialog(HWND owner);
PrintChoice runPrintReportDialog(HWND owner);
// These answer whether they ended with OK.
bool PrintSetupDialog(HWND owner);
bool runPrintOptionsDialog(HWND owner, bool forPages);
// Writes the condition into that edit control.
bool DefineWhereDialog(HWND owner, std::span<const ReportField> fields, HWND whereField);
void EditHeaderFooter(HWND owner, Band band);
// In the main viewer's window, until the user closes it.
void RunPreview();
// A preview that is open follows settings that a script has changed.
void refreshPreview();

// A dialog as an object that lives while it is open.
class Dialog {
public:
    virtual ~Dialog() = default;

    uint16_t run(HWND owner, uint16_t templateId);

protected:
    // False: it has put the focus somewhere.
    virtual bool open() = 0;
    virtual void command(int id, int notice) = 0;
    // Other messages, as a dialog procedure.
    virtual intptr_t handle(uint32_t, WPARAM, LPARAM) { return 0; }

    HWND item(int id) const { return GetDlgItem(window, id); }
    LRESULT send(int id, uint32_t message, ARG first = 0, Argument second = {}) const;
    void enable(std::initializer_list<int> ids, bool enabled) const;
    // With all its text selected.
    void focusOn(int id) const;
    int selectedLine(int list) const { return int(send(list, LB_GETCURSEL)); }
    void addLine(int list, const std::string& text) const { send(list, LB_ADDSTRING, 0, text.c_str()); }

    HWND window = 0;

    friend intptr_t PrintingDialogProc(HWND, uint32_t, WPARAM, LPARAM);
};

// What Print Pages and Print Report have in common.
class RangeDialog : public Dialog {
protected:
    static constexpr int whereField = 2613;

    RangeDialog(bool forPages, int deviceLabel) : forPages_(forPages), deviceLabel_(deviceLabel) {}

    bool openWith(PageRange stored);
    void command(int id, int notice) override;
    // Checks its button, and puts the focus where the user goes on.
    virtual void choose(PageRange wanted);
    // Into the settings. False: the dialog stays.
    virtual bool accept() = 0;
    // After the options or the printer have been changed.
    virtual void followSettings() {}

    void checkRange(PageRange wanted);
    // False: the user has been told what is wrong with it.
    bool takeCondition();

    PageRange range = PageRange::Background;

private:
    void showDevice() const;

    const bool forPages_;
    const int deviceLabel_;
};

}
