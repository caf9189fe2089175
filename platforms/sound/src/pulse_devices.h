#pragma once

/// The sound server's microphones and speakers.

#include <array>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include <ko/device_list.h>
#include <pj/sync.h>

#include "pulse_connection.h"

/// The server only tells that something has changed, also at each change of a volume. So all is asked for anew then,
/// and what differs from the last time is reported.
class pulse_devices : public platform_device_list {
public:
    explicit pulse_devices(std::shared_ptr<pulse_connection> connection);
    ~pulse_devices() override;

    device_error start_watching(device_list_callbacks callbacks) override;
    void stop_watching() override;
    device_error get_device_info(const std::string& id, device_type type, device_info* out) override;
    std::string get_default_device(device_type type) override;

private:
    struct kind_of_device {
        std::map<std::string, device_info> devices;  ///< by id
        std::string default_id;
    };
    /// Microphones and speakers, by device_type.
    using device_lists = std::array<kind_of_device, 2>;

    // On the library's thread. Each query starts the next one.
    void on_connection(pa_context* context);
    void query(pa_context* context);
    void on_server(pa_context* context, const pa_server_info* server);
    void on_sink(pa_context* context, const pa_sink_info* sink);
    void on_source(pa_context* context, const pa_source_info* source);
    void keep_operation(pa_operation* operation);
    void publish(device_lists lists);

    void run();
    void report_changes();
    void report_changes(device_type type, const kind_of_device& now) PJ_UNDER(report_mutex_);
    device_lists latest();

    const std::shared_ptr<pulse_connection> connection_;
    // Guarded by the library's lock.
    pa_operation* operation_ = nullptr;  ///< the query that runs
    bool is_querying_ = false;
    bool is_outdated_ = false;  ///< something has changed since it began
    device_lists answers_;

    const pj_time_limit first_list_limit_;
    std::mutex mutex_;
    std::condition_variable changed_;
    device_lists latest_ PJ_GUARDED_BY(mutex_);
    bool is_known_ PJ_GUARDED_BY(mutex_) = false;  ///< what there is, or that there is no server
    bool has_news_ PJ_GUARDED_BY(mutex_) = false;
    bool is_over_ PJ_GUARDED_BY(mutex_) = false;

    std::mutex report_mutex_;  ///< held while a callback runs
    device_list_callbacks callbacks_ PJ_GUARDED_BY(report_mutex_);
    device_lists reported_ PJ_GUARDED_BY(report_mutex_);

    std::thread thread_;  ///< reports changes, and connects anew
};
