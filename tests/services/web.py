"""A web server that does what a test says: web.py PORT ORDERS [CERTIFICATE KEY], as service.py.

{"on": "/login_v2", "answers": [{"status": 408}, {"json": {"token": "T"}, "after": 2}]}: one after the
other; the last one stays. "text" in place of "json" is sent as it is.
"""
import asyncio, json, socket, ssl, sys
from aiohttp import web

answers = {}


def tell(**event):
    events.write(json.dumps(event).encode() + b"\n")


async def serve(request):
    tell(event="message", path=request.path, message=await request.text(),
         authorization=request.headers.get("Authorization", ""))
    left = answers.get(request.path, [{"status": 404}])
    answer = left.pop(0) if len(left) > 1 else left[0]
    await asyncio.sleep(answer.get("after", 0))
    text = answer.get("text", json.dumps(answer.get("json")))
    return web.Response(text=text, status=answer.get("status", 200))


async def main(port, orders, *certificate):
    global events
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER) if certificate else None
    if tls:
        tls.load_cert_chain(*certificate)
    lines, events = await asyncio.open_connection(sock=socket.socket(fileno=int(orders)),
                                                  limit=1 << 26)
    runner = web.ServerRunner(web.Server(serve))
    await runner.setup()
    await web.TCPSite(runner, "127.0.0.1", int(port), ssl_context=tls).start()
    tell(event="ready")
    async for line in lines:
        order = json.loads(line)
        if "on" in order:
            answers[order["on"]] = order["answers"]
        tell(event="done")


asyncio.run(main(*sys.argv[1:]))
