// A second process that does what a test tells it (tests/programs/partner.cpp).
#pragma once

#include "platform/inner/path.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <string>

// Commands go as lines to the standard input of the process, and answers come back as lines from
// its standard output. Answers are read in the order they were written, so one that is not fetched
// would be taken for the next command's.
class Partner {
public:
    Partner()
    {
        int commands[2], answers[2];
        // The child keeps only the two ends copied to 0 and 1, as copies lose the flag. If it held
        // the writing end of its own input, it would never see that input end.
        if (pipe2(commands, O_CLOEXEC) != 0 || pipe2(answers, O_CLOEXEC) != 0)
            return;
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, commands[0], 0);
        posix_spawn_file_actions_adddup2(&actions, answers[1], 1);
        const std::string program = platform::FolderPath(platform::Folder::Program) + "/partner";
        char* argv[] = {const_cast<char*>(program.c_str()), nullptr};
        posix_spawn(&process_, program.c_str(), &actions, nullptr, argv, environ);
        posix_spawn_file_actions_destroy(&actions);
        // With answers[1] still open here, answer() would wait forever for a dead partner instead
        // of returning "gone".
        close(commands[0]);
        close(answers[1]);
        commands_ = fdopen(commands[1], "w");
        answers_ = fdopen(answers[0], "r");
    }
    ~Partner()
    {
        std::fclose(commands_);  // it ends when there is nothing more to do
        std::fclose(answers_);
        if (process_)
            waitpid(process_, nullptr, 0);
    }
    Partner(const Partner&) = delete;
    Partner& operator=(const Partner&) = delete;

    std::string ask(const std::string& command)
    {
        tell(command);
        return answer();
    }
    void tell(const std::string& command)
    {
        std::fprintf(commands_, "%s\n", command.c_str());
        std::fflush(commands_);
    }
    std::string answer()
    {
        char line[1000] = {};
        if (!std::fgets(line, sizeof line, answers_))
            return "gone";
        return std::string(line).substr(0, std::string(line).find('\n'));
    }
    uint32_t number() const { return uint32_t(process_); }
    void die()
    {
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
        // Keeps the destructor from waiting again; number() is 0 from now on.
        process_ = 0;
    }

private:
    pid_t process_ = 0;
    FILE *commands_ = nullptr, *answers_ = nullptr;
};
