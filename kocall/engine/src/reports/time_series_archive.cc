/// Packs the sample files of a call.
///
/// The archive is one gzip stream. For each file that exists it holds, in little-endian order:
///
///     +----------------+----------------+-- - - --+
///     | index, 8 bytes | length, 8      | content |
///     +----------------+----------------+-- - - --+
///
/// The index is the file's place in pjmedia/sample_files.def.

#include "reports/time_series_archive.h"

#include <bit>
#include <fstream>
#include <iterator>
#include <string>

#include <pj/disk.h>
#include <pj/file.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/sample_file.h>
#include <zlib.h>

#include "state/engine_state.h"

namespace {

// Closes the call's sample files, packs those that exist into one gzip archive in the same
// directory, and deletes them. The work on the disk runs as a task with a limited wait and without
// the engine's mutexes. A missing file is skipped, while a failed write ends the packing and makes
// the status an error.
constexpr char SENDER[] = "ko_field_stats";
constexpr char ARCHIVE[] = "ko_call_time_series.mtar.gz";
constexpr uint32_t LONGEST_WAIT_MS = 1000;  ///< for the disk

struct member_header {
    uint64_t index;
    int64_t length;
};
// The header goes into the archive as raw memory, so padding or another byte order would change
// the format.
static_assert(sizeof(member_header) == 16 && std::endian::native == std::endian::little);

bool write(gzFile archive, const void* data, size_t size)
{
    return size == 0 || gzwrite(archive, data, static_cast<unsigned>(size)) == static_cast<int>(size);
}

/// A file that can't be read is left out.
bool add_member(gzFile archive, uint64_t index, const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        return true;
    // Read as a whole, because the length has to be written before the content.
    const std::string content(std::istreambuf_iterator<char>(file), {});
    const member_header header = {index, static_cast<int64_t>(content.size())};
    return file.bad() || (write(archive, &header, sizeof header) && write(archive, content.data(), content.size()));
}

pj_status_t write_archive(const std::string& directory)
{
    const gzFile archive = gzopen((directory + "/" + ARCHIVE).c_str(), "w");
    if (!archive)
        return PJ_EUNKNOWN;
    bool is_written = true;
    for (size_t i = 0; i < std::size(PJMEDIA_SAMPLE_FILE_NAMES) && is_written; i++)
        is_written = add_member(archive, i, directory + "/" + PJMEDIA_SAMPLE_FILE_NAMES[i]);
    // gzclose stands first so that it runs after a failed write too: it flushes what is left and
    // frees the handle.
    return gzclose(archive) == Z_OK && is_written ? PJ_SUCCESS : PJ_EUNKNOWN;
}

}  // namespace

pj_status_t pack_call_time_series(ko_call_ctx* ctx)
{
    const std::string directory = ctx->app_settings.media_log_directory;
    if (directory.empty())
        return PJ_EINVAL;
    // Has to come before the packing, which reads the files from the disk.
    close_sample_files(&ctx->context);

    const ko_engine_mutexes_release released;
    PJ_LOG(4, SENDER, "time_series: Creating mini-tar");
    // Captures the directory by value, so the task doesn't depend on this function's variables or
    // on the call.
    const pj_status_t status = pj_disk_run(LONGEST_WAIT_MS, [=] {
        const pj_status_t written = write_archive(directory);
        for (const char* name : PJMEDIA_SAMPLE_FILE_NAMES)
            pj_file_delete((directory + "/" + name).c_str());
        return written;
    });
    if (status != PJ_SUCCESS)
        PJ_LOG(2, SENDER, "time_series: the archive could not be written: %d", status);
    return status;
}
