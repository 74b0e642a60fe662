"""An HTTP server that reports are posted to, for MockService: reports.py PORT ORDERS

It tells of each as an event "report" and answers as the last order {"status": 500} said; with status
0 not at all. Who wants it has to log in: "bob", "secret".
"""
import asyncio, json, socket, sys
from aiohttp import BasicAuth, web

status = 200


def tell(**event):
    events.write(json.dumps(event).encode() + b"\n")


async def take(request):
    if request.headers.get("Authorization") != BasicAuth("bob", "secret").encode():
        return web.Response(status=401, headers={"WWW-Authenticate": 'Basic realm="reports"'})
    tell(event="report", address=request.raw_path, type=request.content_type,
         content=(await request.read()).decode())
    while status == 0:
        await asyncio.sleep(0.05)
    return web.Response(status=status)


async def main(port, orders):
    global events, status
    lines, events = await asyncio.open_connection(sock=socket.socket(fileno=int(orders)))
    application = web.Application()
    application.router.add_post("/report", take)
    runner = web.AppRunner(application)
    await runner.setup()
    await web.TCPSite(runner, "127.0.0.1", int(port)).start()
    tell(event="ready")
    async for line in lines:
        status = json.loads(line).get("status", status)
        tell(event="done")


asyncio.run(main(*sys.argv[1:]))
