// Real servers on the loopback address (servers.py), for as long as the object lives.
#pragma once

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

// Runs a Python script as a child process with a temporary folder of its own, and gives tests its
// ports and files. The constructor returns once the child has printed pairs of name and port and
// then a blank line, so withPorts can be used at once. The child's standard input stays open as
// long as the object lives; the destructor closes it, waits for the child and deletes the folder.
class Servers {
public:
    explicit Servers(const std::string& script)
    {
        std::string name = std::filesystem::temp_directory_path() / "vellumia-servers-XXXXXX";
        folder = mkdtemp(name.data());
        std::filesystem::create_directory(folder / "served");
        setenv("SSL_CERT_FILE", (folder / "trusted.pem").c_str(), 1);
        setenv("no_proxy", "127.0.0.1", 1);

        int input[2], output[2];
        // Close-on-exec keeps these descriptors out of Python; the copies that dup2 makes lack the
        // flag and stay open.
        if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0)
            std::abort();
        if ((process_ = fork()) == 0) {
            dup2(input[0], STDIN_FILENO);
            dup2(output[1], STDOUT_FILENO);
            execl("/usr/bin/python3", "/usr/bin/python3", script.c_str(), folder.c_str(), nullptr);
            _exit(1);
        }
        close(input[0]);
        close(output[1]);
        keepsAlive_ = input[1];
        std::string printed;
        // Reads byte by byte, so that nothing past the blank line is waited for. A child that ends
        // early ends the loop too.
        for (char c; !printed.ends_with("\n\n") && read(output[0], &c, 1) == 1;)
            printed += c;
        close(output[0]);
        std::istringstream lines(printed);
        for (std::string server, port; lines >> server >> port;)
            ports[server] = port;
    }
    ~Servers()
    {
        // Must come before waitpid: the end of its input is the only sign to stop that the child
        // gets.
        close(keepsAlive_);
        waitpid(process_, nullptr, 0);
        std::filesystem::remove_all(folder);
    }

    // "{http}" and the like become that server's port.
    std::string withPorts(std::string text) const
    {
        for (const auto& [server, port] : ports)
            for (size_t at; (at = text.find("{" + server + "}")) != text.npos;)
                text.replace(at, server.size() + 2, port);
        return text;
    }
    // Names count from the folder, of which "served/" is what the servers show.
    void write(const std::string& name, const std::string& bytes) const { std::ofstream(folder / name) << bytes; }
    std::string contents(const std::string& name) const
    {
        std::ifstream in(folder / name);
        return in ? (std::ostringstream() << in.rdbuf()).str() : "no file";
    }

    std::filesystem::path folder;
    std::map<std::string, std::string> ports;

private:
    pid_t process_;
    int keepsAlive_;
};
