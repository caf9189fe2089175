/// Status codes and their texts.

#include <pj/status.h>

#include <cerrno>
#include <string>

#include <gtest/gtest.h>

namespace {

// Checks how status codes become texts, how system errors become status codes, how other modules
// register texts for their own ranges, and how failed checks are counted. Registered ranges and
// the counter's state belong to the process, so they outlive the test that sets them. text_of()
// fills its buffer with '#' first, so a missing zero after the text is noticed.
std::string text_of(pj_status_t status, size_t size = 80)
{
    std::string buffer(size, '#');
    const pj_str_t text = pj_strerror(status, buffer.data(), size);
    EXPECT_EQ(text.ptr[text.slen], 0) << "status " << status;
    return std::string(pj_str_view(text));
}

TEST(Status, EveryStatusHasAText)
{
    const std::pair<pj_status_t, const char*> cases[] = {
        {PJ_SUCCESS, "Success"},
        {-5, "Unknown error -5"},
        {69999, "Unknown error 69999"},
        {PJ_EINVAL, "Invalid value or argument (PJ_EINVAL)"},
        {70025, "Unknown pjlib error 70025"},
        {PJ_ERRNO_START_SYS + ENOENT, "No such file or directory"},
        {PJ_STATUS_CONNECTION_RESET, "Connection reset by peer (WSAECONNRESET)"},
        {PJ_ERRNO_START_SYS + 11004, "No host data of that type was found (WSANO_DATA)"},
        {180000, "Unknown error 180000"},
    };
    for (const auto& [status, text] : cases)
        EXPECT_EQ(text_of(status), text);

    // The size includes the closing zero: 10 leaves 9 characters, and 1 leaves none.
    EXPECT_EQ(text_of(PJ_EINVAL, 10), "Invalid v");
    EXPECT_EQ(text_of(PJ_STATUS_CONNECTION_RESET, 10), "Connectio");
    EXPECT_EQ(text_of(PJ_EINVAL, 1), "");
}

TEST(Status, SocketErrorsKeepTheirNumbersOnThisPlatform)
{
    // Socket errors change to numbers of another scheme, as EPIPE does to 10058, while ENOENT
    // keeps its own errno value. An errno of 0 gives -1, because a call that failed must not look
    // like a success.
    const std::pair<int, pj_status_t> cases[] = {
        {EAGAIN, PJ_STATUS_WOULD_BLOCK},
        {EINPROGRESS, PJ_STATUS_IN_PROGRESS},
        {EMSGSIZE, PJ_STATUS_MESSAGE_TOO_LONG},
        {ECONNRESET, PJ_STATUS_CONNECTION_RESET},
        {ECONNREFUSED, PJ_STATUS_CONNECTION_REFUSED},
        {EPIPE, PJ_ERRNO_START_SYS + 10058},
        {ENOENT, PJ_ERRNO_START_SYS + ENOENT},
        {0, -1},
    };
    for (const auto& [os_errno, status] : cases)
        EXPECT_EQ(pj_status_from_os(os_errno), status) << "errno " << os_errno;

    errno = 0;
    // Here, unlike in the table above, an errno of 0 means that there was no error.
    EXPECT_EQ(pj_get_netos_error(), PJ_SUCCESS);
}

pj_str_t space_text(pj_status_t status, char* buffer, size_t size)
{
    return {buffer, std::snprintf(buffer, size, "space %d", status)};
}

// Its address is what matters: it differs from space_text, so a range that is already taken must
// be refused to it.
pj_str_t other_text(pj_status_t, char* buffer, size_t)
{
    return {buffer, 0};
}

TEST(Status, ErrorSpacesDoNotOverlap)
{
    EXPECT_EQ(pj_register_strerror(320000, PJ_ERRNO_SPACE_SIZE, space_text), PJ_SUCCESS);
    // The same function may register the same range again.
    EXPECT_EQ(pj_register_strerror(320000, PJ_ERRNO_SPACE_SIZE, space_text), PJ_SUCCESS);
    EXPECT_EQ(pj_register_strerror(320000, PJ_ERRNO_SPACE_SIZE, other_text), PJ_EEXISTS);
    EXPECT_EQ(pj_register_strerror(330000, 10, other_text), PJ_EEXISTS);
    // The two codes are 319999 and 320000, so the ranges share a single code.
    EXPECT_EQ(pj_register_strerror(319999, 2, other_text), PJ_EEXISTS);
    EXPECT_EQ(pj_register_strerror(169999, 10, other_text), PJ_EEXISTS);
    EXPECT_EQ(pj_register_strerror(400000, 10, nullptr), PJ_EINVAL);
    EXPECT_EQ(text_of(369999), "space 369999");
    EXPECT_EQ(text_of(370000), "Unknown error 370000");

    pj_status_t status = PJ_SUCCESS;
    // The ranges of one code each lie side by side without overlapping, so the refusal can only
    // come from a full table.
    for (int i = 0; i < 10 && status == PJ_SUCCESS; ++i)
        status = pj_register_strerror(1'000'000 + i, 1, space_text);
    EXPECT_EQ(status, PJ_ETOOMANY);
}

TEST(Status, FailedChecksAreCountedWhileCountingIsOn)
{
    uint32_t counts[PJ_COUNTER_COUNT] = {};
    pj_error_counter_enable(false);
    // This failure falls in the time when counting is off, and the count of 1 below shows that it
    // is left out.
    pj_invalid_arg();
    EXPECT_EQ(pj_error_counter_take(counts), PJ_ENOTSUP);

    std::string told;
    pj_error_counter_enable(true);
    pj_error_counter_set_callback(
        [](void* user_data, const pj_error_counter_record* record) {
            *static_cast<std::string*>(user_data) += record->text + std::to_string(record->value);
        },
        &told);
    EXPECT_EQ(pj_invalid_arg(), PJ_EINVAL);
    pj_error_counter_hit(PJ_COUNTER_MEDIA_CONTROL, "short", 7);
    // The long text is counted, but the callback does not hear of it: told stays at "short7" while
    // the count reaches 2.
    pj_error_counter_hit(PJ_COUNTER_MEDIA_CONTROL, std::string(100, 'x').c_str(), 8);
    EXPECT_EQ(told, "short7");

    EXPECT_EQ(pj_error_counter_take(counts), PJ_SUCCESS);
    EXPECT_EQ(counts[PJ_COUNTER_ASSERTIONS], 1u);
    EXPECT_EQ(counts[PJ_COUNTER_MEDIA_CONTROL], 2u);
    // Taking the counts sets them back to zero, so the second take finds nothing.
    EXPECT_EQ(pj_error_counter_take(counts), PJ_SUCCESS);
    EXPECT_EQ(counts[PJ_COUNTER_MEDIA_CONTROL], 0u);
    pj_error_counter_enable(false);
}

}  // namespace
