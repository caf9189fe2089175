#pragma once

/// What the dynamic rules of sound and of pictures have in common: ranges with hysteresis, what a rule remembers, and
/// averages of its own.

#include <iterator>
#include <limits>

#include <ko/ids.h>
#include <ko/voip_param_registry.h>
#include <ko/voip_param_rules.h>
#include <pjmedia/utils/ema_filter.h>

/// Unset conditions have all their bits set.
template <class T>
bool dyn_is_set(const T& condition)
{
    return !ko_id_is_unset(&condition, sizeof condition);
}

/// What a rule remembers from one evaluation to the next. All zero: never evaluated.
struct dyn_rule_memory {
    int8_t last_result = 0;  ///< 1: it applied, -1: it didn't
    bool has_matched = false;
};

/// From `min` up to, but without, `max`. A bound that isn't set doesn't limit it.
struct dyn_range {
    double min = -std::numeric_limits<double>::infinity();
    double max = std::numeric_limits<double>::infinity();

    template <class T>
    explicit dyn_range(const T (&bounds)[2])
    {
        if (dyn_is_set(bounds[0]))
            min = bounds[0];
        if (dyn_is_set(bounds[1]))
            max = bounds[1];
    }

    /// Wider for a rule that applied last time, narrower for one that didn't.
    dyn_range(const int32_t (&bounds)[2], int32_t hysteresis, const dyn_rule_memory& memory) : dyn_range(bounds)
    {
        if (!dyn_is_set(hysteresis))
            return;
        const double step = static_cast<double>(memory.last_result) * hysteresis;
        min -= step;
        max += step;
    }

    bool is_open() const
    {
        return min == -std::numeric_limits<double>::infinity() && max == std::numeric_limits<double>::infinity();
    }
    bool holds(double value) const { return value >= min && value < max; }
    /// For values that are 0 while they aren't known: only an open range holds that.
    bool holds_known(double value) const { return is_open() || (value > 0 && holds(value)); }
};

/// A condition that asks for one value.
template <class T>
bool dyn_equals(const T& condition, int64_t value)
{
    return !dyn_is_set(condition) || condition == value;
}

/// A rule's own average takes a sample, when the rule gives it a weight.
inline void dyn_average(ema_filter* average, float weight, float sample)
{
    if (!dyn_is_set(weight))
        return;
    average->weight = weight;
    rtcp_ema_filter_update(average, sample);
}

/// The bit of a client platform in the masks of the rules.
inline uint32_t dyn_platform_bit(int32_t platform)
{
    constexpr uint8_t bits[] = {0, 2, 1, 6, 8, 14, 16, 18, 19, 20, 21, 22};
    return 1U << (platform > 0 && platform < static_cast<int32_t>(std::size(bits)) ? bits[platform] : 0);
}
constexpr int32_t DYN_OWN_PLATFORM = 6;
constexpr uint32_t DYN_OWN_PLATFORM_BIT = 1U << DYN_OWN_PLATFORM;

/// A permanent rule that matched once applies for good.
inline bool dyn_is_kept(const dyn_rule_memory& memory, int32_t permanent_condition)
{
    return dyn_is_set(permanent_condition) && permanent_condition != 0 && memory.has_matched;
}

/// Remembers whether the rule's conditions hold. True when it applies.
inline bool dyn_settle(dyn_rule_memory* memory, bool matches, int32_t permanent_condition)
{
    memory->has_matched |= matches;
    const bool applies = matches || dyn_is_kept(*memory, permanent_condition);
    memory->last_result = applies ? 1 : -1;
    return applies;
}

/// Fields: those of the conditions in the registry.
inline bool dyn_has_no_conditions(const void* conditions, std::span<const voip_param_descriptor> fields)
{
    const char* const start = static_cast<const char*>(conditions);
    for (const voip_param_descriptor& field : fields)
        if (!ko_id_is_unset(start + field.offset, field.size))
            return false;
    return true;
}
