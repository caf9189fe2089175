/*
 * Keeps one process-wide registry of audio drivers and their devices, and passes questions and
 * stream calls on to the driver concerned. Initialising comes first, as it stores the pool factory
 * whose presence the other calls check; registering a driver then creates it and gives its devices
 * consecutive global ids. Callers name devices by global or special ids, which are turned into a
 * factory and the driver's own number on the way in, and ids in parameters are turned back on the
 * way out. A stream carries the index of its driver, so that its parameters can be translated
 * later.
 */
#include <pjmedia/audiodev.h>

#include <algorithm>
#include <array>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

#include "pjmedia/utils/status_text.h"

namespace {

constexpr char SENDER[] = "audiodev";
// Marks a default that a driver does not have. As an id from a caller the same value is refused by
// find_device before any driver is asked.
constexpr int32_t NONE = PJMEDIA_AUD_INVALID_DEV;

/// In the order of their places.
constexpr std::array<pjmedia_aud_dev_factory_create_func, 0> BUILT_IN_DRIVERS = {};

// One place in the registry. Its devices have the global ids from start_index up to start_index +
// device_count - 1. A driver that fails during a refresh leaves its place empty rather than
// closing the gap, because factories, streams and the device table refer to drivers by index.
struct driver_entry {
    pjmedia_aud_dev_factory* factory = nullptr;  ///< none: the driver failed
    // Taken from the first device's info, so it stays empty for a driver without devices.
    char name[32] = {};
    uint32_t device_count = 0;       ///< those that have a global id
    uint32_t start_index = 0;        ///< global id of the first
    int32_t default_capture = NONE;  ///< numbers in the driver
    int32_t default_playback = NONE;
    int32_t default_duplex = NONE;
};

// The way back from a global id to a driver and the number that driver uses.
struct device {
    uint32_t driver = 0;
    uint32_t index = 0;  ///< in the driver
};

/// What an id leads to.
struct found_device {
    pjmedia_aud_dev_factory* factory = nullptr;
    int32_t index = NONE;  ///< in the driver
};

/// Lives as long as the process.
struct {
    uint32_t init_count = 0;
    pj_pool_factory* pool_factory = nullptr;  ///< none: not initialised
    uint32_t driver_count = 0;
    driver_entry drivers[PJMEDIA_AUD_DEV_MAX_DRIVERS];
    uint32_t device_count = 0;
    device devices[PJMEDIA_AUD_DEV_MAX_DEVS];  ///< by global id
} registry;

/// Names the driver and finds its default devices.
pj_status_t look_through_devices(driver_entry* driver, uint32_t count)
{
    // A refresh comes through here again with an entry already filled, so old defaults must not
    // survive.
    driver->default_capture = driver->default_playback = driver->default_duplex = NONE;
    // A device for both directions is, or comes after, the first one for each.
    for (uint32_t i = 0; i < count && driver->default_duplex == NONE; i++) {
        pjmedia_aud_dev_info info;
        // A device that cannot be described fails the whole driver; the caller then destroys it.
        if (const pj_status_t status = driver->factory->op->get_dev_info(driver->factory, i, &info))
            return status;
        if (!driver->name[0])
            pj_strncpy_status(driver->name, sizeof driver->name, info.driver);

        const auto index = static_cast<int32_t>(i);
        // The first match wins. With device 0 for output, 1 for input and 2 for both, playback is
        // 0, capture 1 and duplex 2.
        if (info.output_count > 0 && driver->default_playback == NONE)
            driver->default_playback = index;
        if (info.input_count > 0 && driver->default_capture == NONE)
            driver->default_capture = index;
        if (info.output_count > 0 && info.input_count > 0)
            driver->default_duplex = index;
    }
    return PJ_SUCCESS;
}

/// Gives a driver's devices their global ids, behind those of the drivers before it. A driver that fails is destroyed,
/// and its entry emptied.
pj_status_t list_devices(uint32_t driver_index)
{
    driver_entry& driver = registry.drivers[driver_index];
    uint32_t count = driver.factory->op->get_dev_count(driver.factory);
    const auto room = static_cast<uint32_t>(PJMEDIA_AUD_DEV_MAX_DEVS - registry.device_count);
    // The first devices are kept and the rest get no id: with room for 3 and a driver that has 5,
    // the last 2 are left out. The defaults are then searched among those 3 only, so a default is
    // a registered device.
    if (count > room) {
        PJ_LOG(4, SENDER, "%d device(s) cannot be registered because there are too many devices", count - room);
        count = room;
    }
    // Done before any id is given out, so a failure leaves the device table and its count as they
    // were.
    if (const pj_status_t status = look_through_devices(&driver, count)) {
        driver.factory->op->destroy(driver.factory);
        driver = {};
        return status;
    }

    // Streams copy this index from the factory when they are created.
    driver.factory->driver_index = static_cast<int32_t>(driver_index);
    // Has to be read before the loop below moves device_count on.
    driver.start_index = registry.device_count;
    driver.device_count = count;
    for (uint32_t i = 0; i < count; i++)
        registry.devices[registry.device_count++] = {driver_index, i};
    return PJ_SUCCESS;
}

/// A driver that fails takes no place.
pj_status_t add_driver(pjmedia_aud_dev_factory_create_func create)
{
    pjmedia_aud_dev_factory* factory = create(registry.pool_factory);
    if (!factory)
        return PJ_EUNKNOWN;
    // The factory already exists when its init fails, so it is destroyed here; nothing has been
    // put in the registry yet.
    if (const pj_status_t status = factory->op->init(factory)) {
        factory->op->destroy(factory);
        return status;
    }
    // The entry is filled in before driver_count covers it. If listing fails, the count stays and
    // the next driver reuses the place.
    registry.drivers[registry.driver_count] = {.factory = factory};
    // On failure list_devices has destroyed the factory itself, so it must not be destroyed again
    // here.
    const pj_status_t status = list_devices(registry.driver_count);
    if (status == PJ_SUCCESS)
        registry.driver_count++;
    return status;
}

/// One of the three defaults, by its special id.
int32_t default_device_of(const driver_entry& driver, int32_t id)
{
    switch (id) {
        case PJMEDIA_AUD_DEFAULT_CAPTURE_DEV:
            return driver.default_capture;
        case PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV:
            return driver.default_playback;
        // Takes the special id for both directions, and also other negative ids that find_device
        // lets through.
        default:
            return driver.default_duplex;
    }
}

pj_status_t find_device(int32_t id, found_device* out)
{
    // The count is made signed so that negative special ids pass this test instead of turning into
    // huge unsigned numbers.
    if (id == PJMEDIA_AUD_INVALID_DEV || id >= static_cast<int32_t>(registry.device_count))
        return PJMEDIA_EAUD_INVDEV;
    if (id >= 0) {
        const device& found = registry.devices[id];
        *out = {registry.drivers[found.driver].factory, static_cast<int32_t>(found.index)};
        return PJ_SUCCESS;
    }

    // Drivers are asked in the order of their places, and the first that has such a default wins:
    // if driver 0 only plays, the default for capture comes from driver 1. Emptied entries have
    // NONE for all three defaults and drop out by themselves.
    for (const driver_entry& driver : std::span(registry.drivers, registry.driver_count)) {
        const int32_t index = default_device_of(driver, id);
        if (index != NONE) {
            *out = {driver.factory, index};
            return PJ_SUCCESS;
        }
    }
    return PJMEDIA_EAUD_NODEFDEV;
}

/// Drivers name devices by their own numbers. Special ids stay.
pj_status_t make_id_global(int32_t driver_index, int32_t* id)
{
    if (*id < 0)
        return PJ_SUCCESS;
    if (driver_index < 0 || driver_index >= static_cast<int32_t>(registry.driver_count))
        return pj_invalid_arg(PJ_EBUG);
    const driver_entry& driver = registry.drivers[driver_index];
    // With start_index 3 and device_count 2, the driver's device 1 becomes 4, while 2 is refused
    // and stays as it is.
    if (*id >= static_cast<int32_t>(driver.device_count))
        return pj_invalid_arg(PJ_EBUG);
    *id += static_cast<int32_t>(driver.start_index);
    return PJ_SUCCESS;
}

void make_ids_global(int32_t driver_index, pjmedia_aud_param* param)
{
    // The two ids are translated independently, so one that is refused does not keep the other
    // from being translated.
    make_id_global(driver_index, &param->rec_id);
    make_id_global(driver_index, &param->play_id);
}

/// For the questions about one device: what is wrong with them before the device is looked up.
pj_status_t check_question(int32_t id, const void* out)
{
    if (!out || id == PJMEDIA_AUD_INVALID_DEV)
        return pj_invalid_arg();
    // The pool factory doubles as the mark that the registry is initialised.
    return registry.pool_factory ? PJ_SUCCESS : pj_invalid_arg(PJMEDIA_EAUD_INIT);
}

/// Calls an operation of a stream's driver.
template <class... Params, class... Args>
pj_status_t call(pjmedia_aud_stream* stream,
                 pj_status_t (*pjmedia_aud_stream_op::*operation)(pjmedia_aud_stream*, Params...), Args... args)
{
    // Drivers may leave operations out of their table; calling one of those gives PJ_EBUG instead
    // of a jump through null.
    if (!stream || !stream->op || !(stream->op->*operation))
        return pj_invalid_arg(PJ_EBUG);
    return (stream->op->*operation)(stream, args...);
}

}  // namespace

// ---- drivers and devices ----

pj_status_t pjmedia_aud_subsys_init(pj_pool_factory* factory)
{
    // Only the first call does the work, and later ones keep its pool factory. The count goes up
    // before anything can fail, so each call needs its own shutdown.
    if (registry.init_count++ > 0)
        return PJ_SUCCESS;

    pj_register_strerror(PJMEDIA_AUDIODEV_ERRNO_START, PJ_ERRNO_SPACE_SIZE, pjmedia_audiodev_strerror);
    // Has to be set before drivers are added, since add_driver hands it to their create functions.
    registry.pool_factory = factory;
    registry.device_count = 0;

    pj_status_t status = PJ_SUCCESS;
    for (const auto create : BUILT_IN_DRIVERS)
        status = add_driver(create);
    // One device is enough for success, even if some driver failed. Without devices the last
    // driver's status counts, which is PJ_SUCCESS when the list of drivers is empty.
    return registry.device_count > 0 ? PJ_SUCCESS : status;
}

pj_status_t pjmedia_aud_subsys_shutdown()
{
    // A shutdown without an init stops at the first test, so the unsigned count does not wrap
    // around.
    if (registry.init_count == 0 || --registry.init_count > 0)
        return PJ_SUCCESS;

    for (driver_entry& driver : std::span(registry.drivers, registry.driver_count)) {
        // A driver that failed in a refresh was destroyed then, and its entry holds no factory.
        if (driver.factory)
            driver.factory->op->destroy(driver.factory);
        driver = {};
    }
    registry.driver_count = registry.device_count = 0;
    // From here on the calls that check for the pool factory report PJMEDIA_EAUD_INIT again, until
    // the next init.
    registry.pool_factory = nullptr;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_aud_register_factory(pjmedia_aud_dev_factory_create_func create)
{
    if (!create)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EAUD_INIT);
    // Room is checked before the driver is created, so one that is refused needs no cleaning up.
    return registry.driver_count < PJMEDIA_AUD_DEV_MAX_DRIVERS ? add_driver(create) : PJ_ETOOMANY;
}

uint32_t pjmedia_aud_dev_count()
{
    return registry.device_count;
}

pj_status_t pjmedia_aud_dev_get_info(int32_t id, pjmedia_aud_dev_info* out)
{
    if (const pj_status_t status = check_question(id, out))
        return status;
    found_device found;
    if (const pj_status_t status = find_device(id, &found))
        return status;
    return found.factory->op->get_dev_info(found.factory, static_cast<uint32_t>(found.index), out);
}

pj_status_t pjmedia_aud_dev_default_param(int32_t id, pjmedia_aud_param* out)
{
    if (const pj_status_t status = check_question(id, out))
        return status;
    found_device found;
    if (const pj_status_t status = find_device(id, &found))
        return status;
    if (const pj_status_t status =
            found.factory->op->default_param(found.factory, static_cast<uint32_t>(found.index), out))
        return status;
    // The driver fills in ids by its own numbers; the caller has to get global ones.
    make_ids_global(found.factory->driver_index, out);
    return PJ_SUCCESS;
}

bool pjmedia_aud_dev_need_refresh()
{
    for (size_t i = 0; i < registry.driver_count; i++) {
        const driver_entry& driver = registry.drivers[i];
        // Drivers need not offer need_refresh, and one without it counts as up to date. The first
        // that says yes ends the search.
        if (driver.factory && driver.factory->op->need_refresh && driver.factory->op->need_refresh(driver.factory)) {
            PJ_LOG(3, SENDER, "pjmedia_aud_dev_need_refresh: driver %s(index %zu) needs to refresh device list.",
                   driver.name, i);
            return true;
        }
    }
    return false;
}

pj_status_t pjmedia_aud_dev_refresh()
{
    // Numbering starts again from 0, so global ids from before may now mean other devices. If
    // driver 0 goes from 3 devices to 2, the first device of driver 1 moves from id 3 to 2.
    registry.device_count = 0;
    for (uint32_t i = 0; i < registry.driver_count; i++) {
        const driver_entry& driver = registry.drivers[i];
        if (!driver.factory)
            continue;
        // A refresh that fails is only logged; the driver is still listed with the devices it
        // reports.
        if (driver.factory->op->refresh) {
            if (const pj_status_t status = driver.factory->op->refresh(driver.factory))
                PJ_PERROR(4, SENDER, status, "Unable to refresh device list for %s", driver.name);
        }
        // A driver that fails here is destroyed and its place emptied, while the others go on
        // being listed.
        list_devices(i);
    }
    return PJ_SUCCESS;
}

// ---- streams ----

pj_status_t pjmedia_aud_stream_create(const pjmedia_aud_param* param, pjmedia_aud_rec_cb rec_cb,
                                      pjmedia_aud_play_cb play_cb, void* user_data, pjmedia_aud_stream** out)
{
    if (!param || !out || param->dir == PJMEDIA_DIR_NONE)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EAUD_INIT);
    if (param->dir < PJMEDIA_DIR_CAPTURE || param->dir > PJMEDIA_DIR_BOTH)
        return pj_invalid_arg();

    // The driver needs its own numbers in the parameters, and the caller's copy must stay as it
    // is.
    pjmedia_aud_param local = *param;
    found_device microphone, speaker;
    if (param->dir & PJMEDIA_DIR_CAPTURE) {
        // Ids below the special one for capture are raised to it, so a request without a proper
        // choice still gets the default microphone.
        const int32_t id = std::max(param->rec_id, PJMEDIA_AUD_DEFAULT_CAPTURE_DEV);
        if (const pj_status_t status = find_device(id, &microphone))
            return status;
        local.rec_id = microphone.index;
    }
    if (param->dir & PJMEDIA_DIR_RENDER) {
        // Every negative id, even the invalid one, stands for the default speaker here.
        const int32_t id = param->play_id < 0 ? PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV : param->play_id;
        if (const pj_status_t status = find_device(id, &speaker))
            return status;
        local.play_id = speaker.index;
    }
    // One driver makes the whole stream, so both ends must be its devices. Two defaults can come
    // from different drivers, and then the request is refused.
    if (param->dir == PJMEDIA_DIR_BOTH && microphone.factory != speaker.factory)
        return PJMEDIA_EAUD_INVDEV;

    // For one direction only, the other found_device still has no factory; for both, the two are
    // the same by now.
    pjmedia_aud_dev_factory* factory = microphone.factory ? microphone.factory : speaker.factory;
    if (const pj_status_t status = factory->op->create_stream(factory, &local, rec_cb, play_cb, user_data, out))
        return status;
    (*out)->driver_index = factory->driver_index;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_aud_stream_get_param(pjmedia_aud_stream* stream, pjmedia_aud_param* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    if (!registry.pool_factory)
        return pj_invalid_arg(PJMEDIA_EAUD_INIT);
    const pj_status_t status = call(stream, &pjmedia_aud_stream_op::get_param, out);
    // Uses the index stored when the stream was created, and the driver's present start_index, so
    // the ids follow the latest refresh.
    if (status == PJ_SUCCESS)
        make_ids_global(stream->driver_index, out);
    return status;
}

pj_status_t pjmedia_aud_stream_get_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, void* value)
{
    // This call and those below down to destroy look only at the stream's own operations, not at
    // the registry.
    return call(stream, &pjmedia_aud_stream_op::get_cap, cap, value);
}

pj_status_t pjmedia_aud_stream_set_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, const void* value)
{
    return call(stream, &pjmedia_aud_stream_op::set_cap, cap, value);
}

pj_status_t pjmedia_aud_stream_start(pjmedia_aud_stream* stream)
{
    return call(stream, &pjmedia_aud_stream_op::start);
}

pj_status_t pjmedia_aud_stream_stop(pjmedia_aud_stream* stream)
{
    return call(stream, &pjmedia_aud_stream_op::stop);
}

pj_status_t pjmedia_aud_stream_destroy(pjmedia_aud_stream* stream)
{
    return call(stream, &pjmedia_aud_stream_op::destroy);
}

// ---- texts ----

pj_str_t pjmedia_audiodev_strerror(pj_status_t status, char* buffer, size_t size)
{
    // Each entry of the included list expands to a code and its text; the name in the middle is
    // dropped.
    static constexpr status_text TEXTS[] = {
#define PJMEDIA_STATUS(code, name, text) {code, text},
#include <pjmedia/audiodev_status_codes.def>
#undef PJMEDIA_STATUS
    };
    return write_status_text(TEXTS, "pjmedia-audiodev", status, buffer, size);
}
