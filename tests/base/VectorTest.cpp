/*
 * Checks a vector class where memory is easily mishandled: elements inserted from the vector
 * itself, reuse of its block, and copies that throw. Long texts are used so that elements own
 * memory, and a counting type shows whether any object is lost or left over.
 */
#include <gmock/gmock.h>
#include <orvane/String.h>
#include <orvane/Vector.h>

namespace {

using testing::ElementsAre;
using Strings = orv::vector<orv::string>;

const orv::string kLong = "a text that needs a block of its own";

TEST(Vector, InsertsAndErases) {
    Strings v{"x", kLong, "z"};
    const orv::string added[] = {"1", "2"};
    v.insert(v.begin() + 1, added, added + 2);
    EXPECT_THAT(v, ElementsAre("x", "1", "2", kLong, "z"));
    v.insert(v.begin(), added, added);
    // The result points to the element after the erased ones. For an empty range that is the
    // position passed in.
    EXPECT_EQ(*v.erase(v.begin() + 1, v.begin() + 3), kLong);
    EXPECT_THAT(v, ElementsAre("x", kLong, "z"));
    EXPECT_EQ(*v.erase(v.begin()), kLong);
    EXPECT_EQ(*v.erase(v.begin(), v.begin()), kLong);
    EXPECT_THAT(v, ElementsAre(kLong, "z"));
}

TEST(Vector, TakesItsOwnElements) {
    for (const std::size_t room : {3, 30}) {  // with and without a new block
        Strings v{kLong, "b", "c"};
        v.reserve(room);
        // With room for 3 the vector is full, so the argument lies in the block being replaced.
        v.push_back(v[0]);
        EXPECT_THAT(v, ElementsAre(kLong, "b", "c", kLong));
        // The inserted range is cut in two by the gap opened at 1, and its elements must still be
        // read from where they end up.
        v.insert(v.begin() + 1, v.begin(), v.end());
        EXPECT_THAT(v, ElementsAre(kLong, kLong, "b", "c", kLong, "b", "c", kLong));
        while (v.size() < v.capacity()) v.push_back("filler");
        // The loop above used up the room, so this moves an element out of the old block while a
        // new one is made.
        v.push_back(std::move(v[0]));
        EXPECT_EQ(v.back(), kLong);
    }
}

TEST(Vector, CopiesToSizeAndKeepsItsBlock) {
    orv::vector<int> v;
    for (int i = 0; i < 100; ++i) v.push_back(i);
    const orv::vector<int> copy = v;
    EXPECT_EQ(copy.capacity(), 100u);
    EXPECT_EQ(copy[99], 99);

    const int* const block = v.begin();
    v.clear();
    v.push_back(7);
    EXPECT_EQ(v.begin(), block);
    v = static_cast<const orv::vector<int>&>(v);
    EXPECT_THAT(v, ElementsAre(7));
    // The size in bytes would overflow, which must be noticed before the elements are touched.
    EXPECT_THROW(v.reserve(SIZE_MAX / 2), std::bad_array_new_length);
    EXPECT_THAT(v, ElementsAre(7));
}

// A copy that fails half-way must neither leak nor lose what was there.
struct Fragile {
    explicit Fragile(int value) : value(value) { ++alive; }
    // A copy that throws is not counted, since its destructor will not run. Declaring this
    // constructor also leaves the type without a move, so changing blocks copies too.
    Fragile(const Fragile& other) : value(other.value) {
        if (copiesLeft-- == 0) throw std::runtime_error("no more copies");
        ++alive;
    }
    Fragile& operator=(const Fragile&) = default;
    ~Fragile() { --alive; }

    int value;
    static inline int copiesLeft = 0;
    static inline int alive = 0;
};

TEST(Vector, SurvivesAFailedCopy) {
    const Fragile value(1);
    for (int copies = 0; copies < 5; ++copies) {
        Fragile::copiesLeft = 100;
        orv::vector<Fragile> v;
        for (int i = 0; i < 3; ++i) v.push_back(value);  // fills the block of 3
        // Copying three elements needs three copies, so a limit of 2 still makes it fail.
        Fragile::copiesLeft = std::min(copies, 2);
        EXPECT_THROW(orv::vector<Fragile>{v}, std::runtime_error);
        Fragile::copiesLeft = copies;
        // The push needs four copies, one for the new element and three for the new block. Limits
        // 0 to 3 fail at each of them in turn, and 4 is enough.
        if (copies < 4) {
            EXPECT_THROW(v.push_back(value), std::runtime_error);
        } else {
            v.push_back(value);
        }
        EXPECT_EQ(v.size(), copies < 4 ? 3u : 4u);
        // The one added is value itself.
        EXPECT_EQ(Fragile::alive, static_cast<int>(v.size()) + 1);
    }
}

}  // namespace
