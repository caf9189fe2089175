#pragma once

/// A sound server for the test alone, without a sound card. What is played to the speaker "room" is what the microphone
/// "microphone" hears.

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>

#include <gtest/gtest.h>
#include <testing/happens.h>

class sound_server {
public:
    sound_server()
    {
        char folder[] = "/tmp/sound-server-XXXXXX";
        folder_ = mkdtemp(folder);
        unsetenv("PULSE_SERVER");
        setenv("XDG_RUNTIME_DIR", folder, true);
        setenv("HOME", folder, true);
        start();
    }

    ~sound_server()
    {
        end();
        // Clients may still look for the server, and leave files.
        EXPECT_TRUE(happens([this] {
            std::error_code error;
            std::filesystem::remove_all(folder_, error);
            return !error;
        }));
    }

    sound_server(const sound_server&) = delete;
    sound_server& operator=(const sound_server&) = delete;

    void start()
    {
        process_ = fork();
        if (process_ == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that crashes leaves none behind
            // Without "norewinds", a speaker that nobody uses lets the next one wait for seconds.
            execlp("pulseaudio", "pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no", "--exit-idle-time=-1",
                   "--log-level=error", "-L", "module-native-protocol-unix", "-L",
                   "module-null-sink sink_name=room norewinds=1", "-L",
                   "module-remap-source source_name=microphone master=room.monitor", nullptr);
            _exit(127);
        }
        EXPECT_TRUE(happens([this] { return control("info"); }));
    }

    void end()
    {
        kill(process_, SIGCONT);
        kill(process_, SIGTERM);
        waitpid(process_, nullptr, 0);
    }

    /// It says nothing any more, until it goes on.
    void block() { kill(process_, SIGSTOP); }
    void go_on() { kill(process_, SIGCONT); }

    bool control(const std::string& command)
    {
        return std::system(("pactl " + command + " >/dev/null 2>&1").c_str()) == 0;
    }

private:
    std::string folder_;
    pid_t process_ = -1;
};
