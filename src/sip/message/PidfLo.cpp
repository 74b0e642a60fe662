/*
 * Writes a location document for one point. The constructor turns position and time into text
 * once, and encodeParsed() only puts these texts into a fixed frame, so repeated writing gives the
 * same times. A static factory registers the type when the process starts.
 */
#include "PidfLo.h"

#include <cmath>
#include <ctime>
#include <ostream>

#include "ContentsFactory.h"
#include "base/Xml.h"

namespace resip {
namespace {

constexpr std::time_t kValidSeconds = 3600;

/// With one to four digits behind the point, whatever the process's language.
Data degrees(double value) {
    // Rounding to whole ten-thousandths first lets a carry reach the degrees: 9.99996 becomes
    // 100000 and is written as 10.0.
    const auto parts = std::llround(std::fabs(value) * 10'000);
    // The added 10000 keeps leading zeros: 48.05 gives 480500, the remainder 500 becomes 10500,
    // then 0500, and without its last zeros 05.
    std::string fraction = std::to_string(10'000 + parts % 10'000).substr(1);
    while (fraction.size() > 1 && fraction.back() == '0') fraction.pop_back();
    // The sign comes from the value, as the whole degrees of -0.5 are 0 and have none.
    return (value < 0 ? "-" : "") + std::to_string(parts / 10'000) + "." + fraction;
}

Data utc(std::time_t time) {
    std::tm parts{};
    gmtime_r(&time, &parts);
    // The spare bytes leave room for a year with more than four digits.
    char text[sizeof "2026-01-31T12:00:00Z" + 8];
    return Data(text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts));
}

const ContentsFactory<PidfLo> factory(PidfLo::getStaticType());

}  // namespace

bool PidfLo::init() {
    return true;
}

const Mime& PidfLo::getStaticType() {
    // Built at the first call, so the factory can use it during static initialization.
    static const Mime type("application", "pidf+xml;purpose=geolocation");
    return type;
}

PidfLo::PidfLo(Data entity, double latitude, double longitude)
    : Contents(getStaticType()),
      mEntity(std::move(entity)),
      mPosition(degrees(latitude) + " " + degrees(longitude)) {
    // Read once, so that the expiry is exactly 3600 seconds behind the timestamp.
    const std::time_t now = std::time(nullptr);
    mTimestamp = utc(now);
    mExpiry = utc(now + kValidSeconds);
    markChanged();
}

void PidfLo::encodeParsed(std::ostream& out) const {
    constexpr const char* kEnd = "\r\n";
    // Latitude stands before longitude in the position, as EPSG 4326 has it. The entity is text
    // from the caller and needs escaping.
    out << R"(<?xml version="1.0" encoding="UTF-8"?>)" << kEnd
        << R"(<presence xmlns="urn:ietf:params:xml:ns:pidf")" << kEnd
        << R"(          xmlns:gp="urn:ietf:params:xml:ns:pidf:geopriv10")" << kEnd
        << R"(          xmlns:gml="http://www.opengis.net/gml")" << kEnd << R"(          entity=")"
        << Orvane::escapeXml(mEntity) << R"(">)" << kEnd << R"(  <tuple id="location">)" << kEnd
        << "    <status>" << kEnd << "      <gp:geopriv>" << kEnd << "        <gp:location-info>"
        << kEnd << "          <gml:location>" << kEnd
        << R"(            <gml:Point srsName="urn:ogc:def:crs:EPSG::4326">)" << kEnd
        << "              <gml:pos>" << mPosition << "</gml:pos>" << kEnd
        << "            </gml:Point>" << kEnd << "          </gml:location>" << kEnd
        << "        </gp:location-info>" << kEnd << "        <gp:usage-rules>" << kEnd
        << "          <gp:retention-expiry>" << mExpiry << "</gp:retention-expiry>" << kEnd
        << "          <gp:note-well>This location is valid for emergency use only.</gp:note-well>"
        << kEnd << "        </gp:usage-rules>" << kEnd << "      </gp:geopriv>" << kEnd
        << "    </status>" << kEnd << "    <timestamp>" << mTimestamp << "</timestamp>" << kEnd
        << "  </tuple>" << kEnd << "</presence>" << kEnd;
}

}  // namespace resip
