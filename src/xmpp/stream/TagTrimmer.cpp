/*
 * Copies XML bytes and leaves out the attributes of a tag beyond a limit, except those that
 * isOfStanzas names. Place, counts and the half-read tag outlast the call, so input may be split
 * anywhere. In a tag, readTag holds back what precedes a value until beginValue has decided on
 * name and value together.
 */
#include "TagTrimmer.h"

namespace Orvane::Xmpp {
namespace {

std::string_view nameIn(std::string_view between) {
    constexpr const char* kAround = " \t\r\n=";
    const auto begin = between.find_first_not_of(kAround);
    if (begin == between.npos) return {};
    return between.substr(begin, between.find_last_not_of(kAround) + 1 - begin);
}

}  // namespace

bool isOfStanzas(std::string_view attribute) {
    return attribute == "to" || attribute == "from" || attribute == "id" || attribute == "type" ||
           attribute == "xml:lang";
}

std::string TagTrimmer::trim(std::string_view bytes) {
    std::string kept;
    kept.reserve(bytes.size());
    for (const char character : bytes) {
        switch (mPlace) {
            case Place::Text:
                kept += character;
                if (character == '<') {
                    mPlace = Place::Tag;
                    mValues = 0;
                }
                break;
            case Place::Tag:
                readTag(character, kept);
                break;
            case Place::Value:
                if (mKeepsValue) kept += character;
                if (character == mQuote) mPlace = Place::Tag;
                break;
            case Place::Section:
                kept += character;
                // Tested before mBrackets counts this character: in "]]>" it is 2 when ">" comes,
                // while "]>" leaves 1 and the section goes on.
                if (character == '>' && mBrackets >= 2) mPlace = Place::Text;
                mBrackets = character == ']' ? mBrackets + 1 : 0;
                break;
        }
    }
    return kept;
}

void TagTrimmer::readTag(char character, std::string& kept) {
    if (character == '"' || character == '\'') return beginValue(character, kept);
    mBetween += character;
    const bool isSection = mValues == 0 && mBetween == "!";  // CDATA; all others are refused
    if (!isSection && character != '>') return;
    mPlace = isSection ? Place::Section : Place::Text;
    mBrackets = 0;
    kept += mBetween;
    mBetween.clear();
}

void TagTrimmer::beginValue(char quote, std::string& kept) {
    // With mMost 500, values 1 to 501 stay; from 502 on the name decides. For the first value
    // nameIn would give "message to", as the element's name is in it, but the limit covers that
    // one.
    mKeepsValue = ++mValues <= mMost + 1 || isOfStanzas(nameIn(mBetween));
    if (mKeepsValue) kept += mBetween + quote;
    mBetween.clear();
    mQuote = quote;
    mPlace = Place::Value;
}

}  // namespace Orvane::Xmpp
