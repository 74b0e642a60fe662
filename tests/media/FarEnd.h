#pragma once

#include <arpa/inet.h>
#include <poll.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "Program.h"
#include "media/engine/coding/AudioDecoder.h"
#include "media/engine/coding/CodecTable.h"
#include "media/engine/rtp/RtpPacket.h"

namespace webrtc {

/// The other end of a call: RTP over a bare socket of 127.0.0.1, in packets of 20 ms. On their way
/// out some are lost, late or doubled, the same ones each time. Sound is 48 kHz, one channel.
class FarEnd {
public:
    using Sound = std::vector<std::int16_t>;
    struct Weather {
        double loss = 0;  ///< the share of packets
        int delayMs = 0;  ///< up to that long, each packet for itself
        double doubled = 0;
    };

    explicit FarEnd(const CodecInst& codec) : mCodec(codec) {
        const sockaddr_in address = resip::loopback(port);
        (void)::bind(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }
    ~FarEnd() { ::close(mSocket); }

    void connect(int peerPort) {
        const sockaddr_in address = resip::loopback(peerPort);
        (void)::connect(mSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    }

    /// Says that, and returns what came meanwhile: each packet where it arrived, without the jitter
    /// of this machine.
    Sound talk(const Sound& said, const Weather& weather) {
        std::mt19937 random(1);
        const auto chance = [&] { return static_cast<double>(random()) / 4294967296.0; };
        const auto encoder = CodecTable::createEncoder({.codec = mCodec, .fec = true});
        encoder->setProjectedPacketLoss(weather.loss);
        std::multimap<double, Bytes> underWay;  // by the time of their arrival, in ms
        std::vector<Arrival> arrivals;
        const auto begin = std::chrono::steady_clock::now();
        mTimestamp += static_cast<std::uint32_t>(  // its clock goes on in silence
            std::chrono::duration<double>(begin - mSilentSince).count() * encoder->timestampRate());
        const auto now = [&] {
            return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() -
                                                             begin)
                .count();
        };
        for (std::size_t at = 0; at + 480 <= said.size(); at += 480) {
            const double time = static_cast<double>(at + 480) / 48;
            if (const Bytes packet = encode(*encoder, std::span(said).subspan(at, 480));
                !packet.empty() && chance() >= weather.loss) {
                underWay.emplace(time + weather.delayMs * chance(), packet);
                if (chance() < weather.doubled) {
                    underWay.emplace(time + weather.delayMs * chance(), packet);
                }
            }
            while (now() < time) {
                for (; !underWay.empty() && underWay.begin()->first <= now();
                     underWay.erase(underWay.begin())) {
                    const Bytes& packet = underWay.begin()->second;
                    (void)::send(mSocket, packet.data(), packet.size(), 0);
                }
                pollfd ready{mSocket, POLLIN, 0};
                if (::poll(&ready, 1, 1) <= 0) continue;
                Bytes packet(1500);
                const auto size = ::recv(mSocket, packet.data(), packet.size(), 0);
                if (size <= 0) continue;
                packet.resize(static_cast<std::size_t>(size));
                arrivals.push_back({now(), std::move(packet)});
            }
        }
        mSilentSince = std::chrono::steady_clock::now();
        return listen(arrivals, said.size());
    }

    const int port = resip::freePort();

private:
    using Bytes = std::vector<std::uint8_t>;
    struct Arrival {
        double ms;
        Bytes packet;
    };

    Bytes encode(AudioEncoder& encoder, std::span<const std::int16_t> block) {
        const auto step = static_cast<std::size_t>(48000 / encoder.sampleRate());
        Sound samples;
        for (std::size_t i = 0; i < block.size(); i += step) {
            int sum = 0;
            for (std::size_t j = 0; j < step; ++j) sum += block[i + j];
            samples.push_back(static_cast<std::int16_t>(sum / static_cast<int>(step)));
        }
        Bytes packet(12 + encoder.maxEncodedBytes());
        const auto info = encoder.encode(mTimestamp, samples, std::span(packet).subspan(12));
        mTimestamp += static_cast<std::uint32_t>(encoder.timestampRate() / 100);
        if (info.bytes == 0) return {};
        packet.resize(12 + info.bytes);
        packet[0] = 0x80;
        packet[1] = static_cast<std::uint8_t>(info.payloadType);
        for (std::size_t i = 0; i < 4; ++i) {
            if (i < 2) packet[2 + i] = static_cast<std::uint8_t>(mNumber >> (8 - 8 * i));
            packet[4 + i] = static_cast<std::uint8_t>(info.timestamp >> (24 - 8 * i));
            packet[8 + i] = static_cast<std::uint8_t>(i);
        }
        ++mNumber;
        return packet;
    }

    Sound listen(const std::vector<Arrival>& arrivals, std::size_t length) const {
        const auto decoder = CreateAudioDecoder(CodecTable::decoderIdentifier(mCodec));
        std::map<std::int32_t, RtpPacket> packets;  // by their time after the first
        std::vector<double> delays;
        std::uint32_t first = 0;
        for (const Arrival& arrival : arrivals) {
            const auto packet = RtpPacket::parse(arrival.packet);
            if (!packet || packet->payloadType != mCodec.pltype) continue;
            if (packets.empty()) first = packet->timestamp;
            const auto time = static_cast<std::int32_t>(packet->timestamp - first);
            packets[time] = *packet;
            delays.push_back(arrival.ms - 1000.0 * time / decoder->timestampRate());
        }
        Sound heard(length);
        if (packets.empty()) return heard;
        std::nth_element(delays.begin(),
                         delays.begin() + static_cast<std::ptrdiff_t>(delays.size() / 2),
                         delays.end());
        const double delay = delays[delays.size() / 2];
        const auto step = static_cast<std::size_t>(48000 / decoder->sampleRate());
        for (const auto& [time, packet] : packets) {
            Sound samples(5760);
            bool speech;
            const int count = decoder->decode(packet.payload, samples, speech);
            const double ms = delay + 1000.0 * time / decoder->timestampRate();
            for (std::size_t i = 0; i < static_cast<std::size_t>(std::max(count, 0)) * step; ++i) {
                const auto at = static_cast<std::size_t>(std::max(ms, 0.0) * 48) + i;
                if (at < heard.size()) heard[at] = samples[i / step];
            }
        }
        return heard;
    }

    const CodecInst mCodec;
    const int mSocket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::uint16_t mNumber = 1;
    std::uint32_t mTimestamp = 0;
    std::chrono::steady_clock::time_point mSilentSince = std::chrono::steady_clock::now();
};

}  // namespace webrtc
