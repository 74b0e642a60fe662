"""A browser-like peer for AiortcTest: aiortc_peer.py FOLDER offer|answer

Writes its description to FOLDER/theirs, reads ours from FOLDER/ours, sends silence, and writes to
FOLDER/log how the connection gets on and that it has heard 20 frames.
"""

import asyncio
import os
import sys

from aiortc import RTCPeerConnection, RTCSessionDescription
from aiortc.mediastreams import AudioStreamTrack

folder, role = sys.argv[1:]


def log(line):
    with open(folder + "/log", "a") as file:
        file.write(line + "\n")


async def read_ours():
    while not os.path.exists(folder + "/ours"):
        await asyncio.sleep(0.005)
    with open(folder + "/ours") as file:
        return file.read()


def write_theirs(sdp):
    with open(folder + "/theirs.new", "w") as file:
        file.write(sdp)
    os.rename(folder + "/theirs.new", folder + "/theirs")


async def listen(track):
    for _ in range(20):
        await track.recv()
    log("heard")


async def main():
    peer = RTCPeerConnection()
    peer.on("connectionstatechange", lambda: log(peer.connectionState))
    peer.on("track", lambda track: asyncio.ensure_future(listen(track)))
    peer.addTrack(AudioStreamTrack())
    if role == "offer":
        await peer.setLocalDescription(await peer.createOffer())
        write_theirs(peer.localDescription.sdp)
        await peer.setRemoteDescription(RTCSessionDescription(await read_ours(), "answer"))
    else:
        await peer.setRemoteDescription(RTCSessionDescription(await read_ours(), "offer"))
        await peer.setLocalDescription(await peer.createAnswer())
        write_theirs(peer.localDescription.sdp)
    await asyncio.sleep(60)


asyncio.run(main())
