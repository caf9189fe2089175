#pragma once

/// Starts the test relay for a test in C++, as relay.js does for script, and tells it how the network is.
///
///     relay_process relay({"scrambled"});
///     relay.tell("in loss=0.1");
///
/// Who uses it links `relay_process`.

#include <cstdio>
#include <string>
#include <vector>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

/// What the relay has to know of a client. The keys are hexadecimal.
inline std::string relay_client_token(const std::string& call, const std::string& device, int pid,
                                      const std::string& key = "-", const std::string& tag_key = "-", int tag_size = 0,
                                      const std::string& report_key = "-")
{
    return call + " " + device + " " + std::to_string(pid) + " " + key + " " + tag_key + " " +
           std::to_string(tag_size) + " " + report_key;
}

class relay_process {
public:
    /// The options and commands are those that main.cc lists.
    explicit relay_process(std::vector<std::string> options = {})
    {
        int to_relay[2], from_relay[2];
        EXPECT_EQ(pipe2(to_relay, O_CLOEXEC) | pipe2(from_relay, O_CLOEXEC), 0);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, to_relay[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, from_relay[1], STDOUT_FILENO);
        options.insert(options.begin(), TEST_RELAY);
        std::vector<char*> arguments;
        for (std::string& option : options)
            arguments.push_back(option.data());
        arguments.push_back(nullptr);
        EXPECT_EQ(posix_spawn(&process_, TEST_RELAY, &actions, nullptr, arguments.data(), environ), 0);
        posix_spawn_file_actions_destroy(&actions);
        close(to_relay[0]);
        close(from_relay[1]);
        commands_ = fdopen(to_relay[1], "w");
        answers_ = fdopen(from_relay[0], "r");

        int udp = 0, tcp = 0;
        const std::string ports = next_line();
        EXPECT_EQ(sscanf(ports.c_str(), "{\"udp\":%d,\"tcp\":%d}", &udp, &tcp), 2) << ports;
        udp_port = static_cast<uint16_t>(udp);
        tcp_port = static_cast<uint16_t>(tcp);
    }
    ~relay_process()
    {
        fclose(commands_);
        fclose(answers_);
        waitpid(process_, nullptr, 0);
    }
    relay_process(const relay_process&) = delete;
    relay_process& operator=(const relay_process&) = delete;

    /// Returns its answer, a line of JSON.
    std::string tell(const std::string& command)
    {
        fputs((command + "\n").c_str(), commands_);
        fflush(commands_);
        return next_line();
    }

    uint16_t udp_port = 0;
    uint16_t tcp_port = 0;

private:
    std::string next_line()
    {
        char line[65536] = {};
        return fgets(line, sizeof line, answers_) ? line : "";
    }

    pid_t process_ = 0;
    FILE* commands_ = nullptr;
    FILE* answers_ = nullptr;
};
