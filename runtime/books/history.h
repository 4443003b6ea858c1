// The pages that the reader has visited, across books: at most 100, the oldest first.
// Entries name their page by book path and id, so they keep no book open; one whose page
// has gone is dropped when somebody wants to go there.
//
// References that are answered are counted. False means a script error.
#pragma once

#include "base/model/pagerequests.h"
#include "common/types.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// Only while sysHistoryRecord is on.
bool PageHistoryNoteVisit(VALUE page);
// The page before the last one gone to, and the folder that was the current one there. noValue when its book can't be
// opened now. Then the reader gets there, which counts as another visit, or he stays, and the next step back leads
// there again.
bool PageHistoryGoBack(VALUE* page, std::string* folder);
bool noteReturnInHistory(VALUE page);
void stayInHistory();
bool PageHistoryPop(VALUE* page);

// sysHistory: the newest first.
bool PageHistoryToStack(VALUE* stack);
bool PageHistoryFromStack(VALUE stack);

// One line for each different page. Answers the line of the main viewer's page, or -1.
int PageHistoryFillList(HWND listBox);
// Shows the page of that line in the main viewer.
bool PageHistoryChoose(int line);

// The main viewer's book goes without having been saved, or has got another file.
void PageHistoryDropBook();
void PageHistoryRefreshBookPath(const std::string& before);
void clearPageHistory();

#pragma GCC visibility pop

}
