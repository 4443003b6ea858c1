// The analysis file: UTF-8, a line for each element, no indentation, no attributes. Each line is in the
// file at once. One that can't be written throws WorkerFailure.
#pragma once

#include "common/types.h"

#include <string>

namespace capture {

class AnalysisWriter {
public:
    // Refuses to replace one of the files that it is made from.
    AnalysisWriter(std::string path, std::initializer_list<std::string> sources);
    ~AnalysisWriter();
    AnalysisWriter(const AnalysisWriter&) = delete;
    AnalysisWriter& operator=(const AnalysisWriter&) = delete;

    void declaration() { rawLine(R"(<?xml version="1.0" encoding="UTF-8" ?>)"); }
    void open(const std::string& name) { rawLine("<" + name + ">"); }
    void close(const std::string& name) { rawLine("</" + name + ">"); }
    void element(const std::string& name, std::string_view text);
    void flag(const std::string& name, bool isSet) { element(name, textOf(isSet)); }
    void WriteProperty(std::string_view name, std::string_view value);
    // Its line ends become CR LF.
    void rawLine(std::string_view text);

    static const char* textOf(bool isSet) { return isSet ? "true" : "false"; }

private:
    [[noreturn]] void fail() const;

    std::string path_;
    HANDLE file_ = INVALID_HANDLE_VALUE;
};

}
