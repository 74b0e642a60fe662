"""Prints, for pairs of aiortc in one process, what bench/peer_connections.cpp measures of ours."""

import asyncio
import os
import resource
import time

import numpy
from aiortc import RTCPeerConnection
from aiortc.mediastreams import AudioStreamTrack
from av import AudioFrame


class Tone(AudioStreamTrack):
    async def recv(self):
        silence = await super().recv()
        times = (silence.pts + numpy.arange(silence.samples)) / silence.sample_rate
        sound = (8000 * numpy.sin(2 * numpy.pi * 440 * times)).astype(numpy.int16)
        frame = AudioFrame.from_ndarray(sound.reshape(1, -1), format="s16", layout="mono")
        frame.pts, frame.sample_rate = silence.pts, silence.sample_rate
        frame.time_base = silence.time_base
        return frame


async def listen(track, heard):
    while True:
        if numpy.abs((await track.recv()).to_ndarray()).max() > 300:
            heard.set()


async def talk():
    a, b, heard = RTCPeerConnection(), RTCPeerConnection(), asyncio.Event()
    begin = time.perf_counter()
    for peer in (a, b):
        peer.addTrack(Tone())
    a.on("track", lambda track: asyncio.ensure_future(listen(track, asyncio.Event())))
    b.on("track", lambda track: asyncio.ensure_future(listen(track, heard)))
    await a.setLocalDescription(await a.createOffer())
    await b.setRemoteDescription(a.localDescription)
    await b.setLocalDescription(await b.createAnswer())
    await a.setRemoteDescription(b.localDescription)
    await heard.wait()
    return a, b, time.perf_counter() - begin


def memory():
    with open("/proc/self/statm") as file:
        return int(file.read().split()[1]) * resource.getpagesize()


async def main():
    await talk()
    before, times = memory(), []
    for _ in range(10):
        times.append((await talk())[2])
    used = (memory() - before) / 10
    begin = time.process_time()
    await asyncio.sleep(3)
    cpu = (time.process_time() - begin) / 3 / 11
    print(f"aiortc: {sorted(times)[5] * 1000:.0f} ms until a tone, {cpu * 100:.1f} % CPU and "
          f"{used:.0f} bytes a pair", flush=True)
    os._exit(0)  # asyncio would wait for the listeners, which a cancellation does not end


asyncio.run(main())
