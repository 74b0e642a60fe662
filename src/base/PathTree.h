#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Orvane {

/// Values at paths such as "call/audio/codec". Either slash separates names, and more than one
/// count as one. A place on the way to another has a value too: `Value()` until it is set.
template <typename Value>
class PathTree {
public:
    /// Makes what is missing on the way. False for a path without any name.
    bool set(std::string_view path, Value value) {
        Node* node = &mRoot;
        for (const std::string_view name : namesOf(path)) {
            Node* child = node->find(name);
            if (!child) {
                child = node->children.emplace_back(std::make_unique<Node>(name)).get();
            }
            node = child;
        }
        if (node == &mRoot) return false;
        node->value = std::move(value);
        return true;
    }
    /// Null when there is no such place. "" is the root, which has no value of its own.
    const Value* get(std::string_view path) const {
        const Node* const node = find(path);
        return node ? &node->value : nullptr;
    }
    bool exists(std::string_view path) const { return find(path) != nullptr; }

    /// With all that is below. The root itself stays.
    void remove(std::string_view path) {
        const auto names = namesOf(path);
        if (names.empty()) return mRoot.children.clear();
        Node* parent = &mRoot;
        for (std::size_t i = 0; parent && i + 1 < names.size(); ++i)
            parent = parent->find(names[i]);
        if (!parent) return;
        std::erase_if(parent->children,
                      [&](const auto& child) { return child->name == names.back(); });
    }

    /// Calls `visit(value)` for the place at `path` and all below, each before those that it holds;
    /// of several in one place the latest comes first.
    template <typename Visit>
    void forEach(std::string_view path, Visit visit) const {
        if (const Node* const node = find(path)) node->walk(visit);
    }

private:
    struct Node {
        Node() = default;
        explicit Node(std::string_view name) : name(name) {}

        Node* find(std::string_view child) const {
            const auto found = std::find_if(children.begin(), children.end(),
                                            [&](const auto& one) { return one->name == child; });
            return found == children.end() ? nullptr : found->get();
        }
        template <typename Visit>
        void walk(Visit& visit) const {
            visit(value);
            for (auto child = children.rbegin(); child != children.rend(); ++child) {
                (*child)->walk(visit);
            }
        }

        std::string name;
        Value value{};
        std::vector<std::unique_ptr<Node>> children;
    };

    static std::vector<std::string_view> namesOf(std::string_view path) {
        std::vector<std::string_view> names;
        while (!path.empty()) {
            const std::size_t end = std::min(path.find_first_of("/\\"), path.size());
            if (end > 0) names.push_back(path.substr(0, end));
            path.remove_prefix(std::min(end + 1, path.size()));
        }
        return names;
    }
    const Node* find(std::string_view path) const {
        const Node* node = &mRoot;
        for (const std::string_view name : namesOf(path)) {
            if (node) node = node->find(name);
        }
        return node;
    }

    Node mRoot;
};

}  // namespace Orvane
