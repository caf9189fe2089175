#pragma once

/// A parameter set as a tree: objects of texts, and of arrays of objects.

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <ko/voip_param_registry.h>

struct pj_json_elem;

/// One value. Only objects have members, and only JSON strings have a text: numbers, too, come as strings, and any
/// other value counts as absent.
class voip_param_node {
public:
    const std::string& text() const { return text_; }
    bool is_empty() const { return text_.empty() && members_.empty(); }

    /// The member's value, or that of its item `index` when it is an array. A key that stands several times is like an
    /// array. What is not there is an empty node.
    const voip_param_node& member(std::string_view key, size_t index = 0) const;
    /// 1 for a single value, the number of items of an array, 0 when there is no such member.
    size_t member_count(std::string_view key) const;

    /// All of them, by key; each item of an array is one.
    std::span<const voip_param_node> members() const { return members_; }
    const std::string& key() const { return key_; }

protected:
    void read(const pj_json_elem& value, int depth);

private:
    std::string key_;
    std::string text_;
    std::vector<voip_param_node> members_;  ///< by key; items of one key as they stood in the set
};

/// A whole set: the object that holds all others.
class voip_param_deserializer : public voip_param_node {
public:
    /// Reads a set, once. False when the text can't be read; the set stays empty then.
    bool parse(pj_pool_factory* factory, std::string_view text);
};

/// Writes what a value says into a field of the kind. False, and the field keeps its value, when there is no text, or
/// one that can't be read. The latter is logged under the field's name, unless that is none.
bool convert_voip_param(voip_param_kind kind, const voip_param_node& value, void* field, const char* name);
