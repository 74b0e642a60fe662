"""Prints, for two aiortc peers, the seconds from the answer to the connection of both, ten times."""

import asyncio
import time

from aiortc import RTCPeerConnection
from aiortc.mediastreams import AudioStreamTrack


async def handshake():
    a, b = RTCPeerConnection(), RTCPeerConnection()
    a.addTrack(AudioStreamTrack())
    b.addTrack(AudioStreamTrack())
    await a.setLocalDescription(await a.createOffer())
    await b.setRemoteDescription(a.localDescription)
    await b.setLocalDescription(await b.createAnswer())
    begin = time.perf_counter()
    await a.setRemoteDescription(b.localDescription)
    while a.connectionState != "connected" or b.connectionState != "connected":
        await asyncio.sleep(0.0005)
    print(time.perf_counter() - begin, flush=True)
    await a.close()
    await b.close()


async def main():
    for _ in range(10):
        await handshake()


asyncio.run(main())
