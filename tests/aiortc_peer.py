"""A browser-like peer for AiortcPeer.h: aiortc_peer.py FOLDER [video|robot] ROLE...

Once for each ROLE, "offer" or "answer": writes its description to FOLDER/theirs0 and reads ours from
FOLDER/ours0, then theirs1 and so on. Sends a tone of 440 Hz, or a picture of one colour; a robot
speaks G.711 and has two cameras and a data channel. Writes to FOLDER/log how the connection gets
on, that it has received 20 frames ("heard"), and each pitch that it hears: "hears 1000 Hz".
"""

import asyncio
import os
import sys

import numpy
from aiortc import RTCPeerConnection, RTCRtpSender, RTCSessionDescription
from aiortc.mediastreams import AudioStreamTrack, VideoStreamTrack
from av import AudioFrame

folder, *roles = sys.argv[1:]
extra = roles.pop(0) if roles[0] in ("video", "robot") else None


def log(line):
    with open(folder + "/log", "a") as file:
        file.write(line + "\n")


async def read_ours(turn):
    name = f"{folder}/ours{turn}"
    while not os.path.exists(name):
        await asyncio.sleep(0.005)
    with open(name) as file:
        return file.read()


def write_theirs(turn, sdp):
    with open(folder + "/theirs.new", "w") as file:
        file.write(sdp)
    os.rename(folder + "/theirs.new", f"{folder}/theirs{turn}")


class Tone(AudioStreamTrack):
    async def recv(self):
        silence = await super().recv()
        times = (silence.pts + numpy.arange(silence.samples)) / silence.sample_rate
        sound = (8000 * numpy.sin(2 * numpy.pi * 440 * times)).astype(numpy.int16)
        frame = AudioFrame.from_ndarray(sound.reshape(1, -1), format="s16", layout="mono")
        frame.pts, frame.sample_rate = silence.pts, silence.sample_rate
        frame.time_base = silence.time_base
        return frame


def pitch(sound, rate):
    """The loudest frequency, to 10 Hz; 0 for silence."""
    if numpy.abs(sound).max() < 100:
        return 0
    spectrum = numpy.abs(numpy.fft.rfft(sound * numpy.hanning(len(sound))))
    return int(round(spectrum.argmax() * rate / len(sound), -1))


async def listen(track):
    heard, sound, last = 0, [], None
    while True:
        frame = await track.recv()
        heard += 1
        if heard == 20:
            log("heard")
        if track.kind == "video":
            continue
        channels = len(frame.layout.channels)
        sound.extend(frame.to_ndarray().reshape(-1)[::channels])
        if len(sound) < frame.sample_rate / 5:
            continue
        now = pitch(numpy.array(sound), frame.sample_rate)
        if now != last:
            log(f"hears {now} Hz")
        sound, last = [], now


async def main():
    peer = RTCPeerConnection()
    peer.on("connectionstatechange", lambda: log(peer.connectionState))
    peer.on("track", lambda track: asyncio.ensure_future(listen(track)))
    peer.addTrack(VideoStreamTrack() if extra == "video" else Tone())
    if extra == "robot":
        codecs = RTCRtpSender.getCapabilities("audio").codecs
        peer.getTransceivers()[0].setCodecPreferences([c for c in codecs if c.name == "PCMU"])
        peer.addTrack(VideoStreamTrack())
        peer.addTrack(VideoStreamTrack())
        peer.createDataChannel("commands")
    for turn, role in enumerate(roles):
        if role == "offer":
            await peer.setLocalDescription(await peer.createOffer())
            write_theirs(turn, peer.localDescription.sdp)
            ours = RTCSessionDescription(await read_ours(turn), "answer")
            await peer.setRemoteDescription(ours)
        else:
            ours = RTCSessionDescription(await read_ours(turn), "offer")
            await peer.setRemoteDescription(ours)
            await peer.setLocalDescription(await peer.createAnswer())
            write_theirs(turn, peer.localDescription.sdp)
        log(f"turn {turn}")
    await asyncio.sleep(60)


asyncio.run(main())
