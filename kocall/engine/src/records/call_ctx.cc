/// Empties the call context between two calls.

#include <ko/call_ctx.h>

#include <new>

#include <ko/voip_params.h>

void renew_call_ctx(ko_call_ctx* ctx)
{
    owned_voip_params params = std::move(ctx->voip_params);
    *params = default_voip_params();
    ctx->~ko_call_ctx();
    new (ctx) ko_call_ctx{};
    ctx->voip_params = std::move(params);
}
