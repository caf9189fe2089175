#pragma once

/// Objects with a table of operations, where both the object and an operation of it may be missing.

#include <type_traits>

/// Calls an operation of an object: pj_ask(bwe, &sender_bwe_op::get_last_target, 0). `absent` is the answer when there
/// is no object or it lacks the operation.
template <class Object, class Op, class Result, class... Args>
Result pj_ask(Object* object, Result (*Op::*operation)(Object*, Args...), std::type_identity_t<Result> absent,
              std::type_identity_t<Args>... args)
{
    const auto call = object ? object->op->*operation : nullptr;
    return call ? call(object, args...) : absent;
}

/// The same without an answer.
template <class Object, class Op, class... Args>
void pj_tell(Object* object, void (*Op::*operation)(Object*, Args...), std::type_identity_t<Args>... args)
{
    if (const auto call = object ? object->op->*operation : nullptr)
        call(object, args...);
}
