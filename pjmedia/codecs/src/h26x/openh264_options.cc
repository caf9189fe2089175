/// Settings of the H.264 encoder as a text.

#include "h26x/openh264_options.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

constexpr size_t MAX_TOKEN = 59;

/// The token behind an option.
struct option_value {
    const std::string& text;

    operator int() const
    {
        return static_cast<int>(std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), INT32_MIN, INT32_MAX));
    }
    bool flag() const { return *this != 0; }
    float decimal() const { return std::strtof(text.c_str(), nullptr); }
    int kilo() const { return std::clamp<int>(*this, INT32_MIN / 1000, INT32_MAX / 1000) * 1000; }
    /// What lies outside the range becomes `other`.
    template <class Enum>
    Enum choice(int last, Enum other) const
    {
        return *this >= 0 && *this <= last ? static_cast<Enum>(static_cast<int>(*this)) : other;
    }
};

struct encoder_option {
    std::string_view name;
    void (*set)(SEncParamExt& param, option_value value);
    size_t needed_tokens = 1;
};

EParameterSetStrategy parameter_set_ids(int value)
{
    const bool is_known = value == INCREASING_ID || value == SPS_LISTING || value == SPS_LISTING_AND_PPS_INCREASING ||
                          value == SPS_PPS_LISTING;
    return is_known ? static_cast<EParameterSetStrategy>(value) : CONSTANT_ID;
}

#define SET [](SEncParamExt & param, option_value value)
constexpr encoder_option ENCODER_OPTIONS[] = {{"-utype", SET{param.iUsageType = static_cast<EUsageType>(int{value});
}  // namespace
}
, {"-savc", SET{param.bSimulcastAVC = value.flag();
}
}
, {"-sw", SET{param.iPicWidth = value;
}
}
, {"-sh", SET{param.iPicHeight = value;
}
}
, {"-frin", SET{param.fMaxFrameRate = value.decimal();
}
}
, {"-numtl", SET{param.iTemporalLayerNum = value;
}
}
, {"-iper", SET{param.uiIntraPeriod = static_cast<unsigned>(int{value});
}
}
, {"-nalsize", SET{param.uiMaxNalSize = static_cast<unsigned>(int{value});
}
}
, {"-spsid", SET{param.eSpsPpsIdStrategy = parameter_set_ids(value);
}
}
, {"-cabac", SET{param.iEntropyCodingModeFlag = value;
}
}
, {"-complexity", SET{param.iComplexityMode = static_cast<ECOMPLEXITY_MODE>(int{value});
}
}
, {"-denois", SET{param.bEnableDenoise = value.flag();
}
}
, {"-scene", SET{param.bEnableSceneChangeDetect = value.flag();
}
}
, {"-bgd", SET{param.bEnableBackgroundDetection = value.flag();
}
}
, {"-aq", SET{param.bEnableAdaptiveQuant = value.flag();
}
}
, {"-fs", SET{param.bEnableFrameSkip = value.flag();
}
}
, {"-psnr", [](SEncParamExt&, option_value) {}},  // the library keeps no such sums
    {"-ltr", SET{param.bEnableLongTermReference = value.flag();
}
}
, {"-ltrnum", SET{param.iLTRRefNum = value;
}
}
, {"-ltrper", SET{param.iLtrMarkPeriod = static_cast<unsigned>(int{value});
}
}
, {"-threadIdc", SET{param.iMultipleThreadIdc = static_cast<unsigned short>(int{value});
}
}
, {"-loadbalancing", SET{param.bUseLoadBalancing = value.flag();
}
, 2
}
, {"-deblockIdc", SET{param.iLoopFilterDisableIdc = value;
}
}
, {"-alphaOffset", SET{param.iLoopFilterAlphaC0Offset = value;
}
}
, {"-betaOffset", SET{param.iLoopFilterBetaOffset = value;
}
}
, {"-rc", SET{param.iRCMode = static_cast<RC_MODES>(int{value});
}
}
, {"-tarb", SET{param.iTargetBitrate = value.kilo();
}
}
, {"-maxbrTotal", SET{param.iMaxBitrate = value.kilo();
}
}
, {"-maxqp", SET{param.iMaxQp = value;
}
}
, {"-minqp", SET{param.iMinQp = value;
}
}
, {"-numl", SET{param.iSpatialLayerNum = value;
}
}
,
}
;
#undef SET

/// Has the number of the spatial layer before its value.
struct layer_option {
    std::string_view name;
    void (*set)(SSpatialLayerConfig& layer, option_value value);
};

#define SET [](SSpatialLayerConfig & layer, option_value value)
constexpr layer_option LAYER_OPTIONS[] = {{"-dprofile", SET{layer.uiProfileIdc = static_cast<EProfileIdc>(int{value});
}
}
, {"-dw", SET{layer.iVideoWidth = value;
}
}
, {"-dh", SET{layer.iVideoHeight = value;
}
}
, {"-frout", SET{layer.fFrameRate = value.decimal();
}
}
, {"-lqp", SET{layer.iDLayerQp = value;
}
}
, {"-ltarb", SET{layer.iSpatialBitrate = value.kilo();
}
}
, {"-lmaxb", SET{layer.iMaxSpatialBitrate = value.kilo();
}
}
, {"-slcmd", SET{layer.sSliceArgument.uiSliceMode = value.choice(SM_SIZELIMITED_SLICE, SM_RESERVED);
}
}
, {"-slcsize", SET{layer.sSliceArgument.uiSliceSizeConstraint = static_cast<unsigned>(int{value});
}
}
, {"-slcnum", SET{layer.sSliceArgument.uiSliceNum = static_cast<unsigned>(int{value});
}
}
, {"-slcmbnum", SET{layer.sSliceArgument.uiSliceMbNum[0] = static_cast<unsigned>(int{value});
}
}
,
}
;
#undef SET

std::vector<std::string> split(const char* text)
{
    std::vector<std::string> tokens;
    std::istringstream stream(text);
    for (std::string token; stream >> token;) {
        if (token.size() <= MAX_TOKEN)
            tokens.push_back(token);
    }
    return tokens;
}

}  // namespace

void openh264_apply_options(const char* text, SEncParamExt* param)
{
    const std::vector<std::string> tokens = split(text);
    for (size_t at = 0; at < tokens.size(); ++at) {
        const size_t behind = tokens.size() - at - 1;
        const auto option = std::ranges::find(ENCODER_OPTIONS, tokens[at], &encoder_option::name);
        if (option != std::end(ENCODER_OPTIONS) && behind >= option->needed_tokens) {
            option->set(*param, {tokens[++at]});
            continue;
        }
        const auto layer_option = std::ranges::find(LAYER_OPTIONS, tokens[at], &layer_option::name);
        if (layer_option == std::end(LAYER_OPTIONS) || behind < 2)
            continue;
        const int layer = option_value{tokens[++at]};
        ++at;
        if (layer >= 0 && layer < MAX_SPATIAL_LAYER_NUM)
            layer_option->set(param->sSpatialLayers[layer], {tokens[at]});
    }
}
