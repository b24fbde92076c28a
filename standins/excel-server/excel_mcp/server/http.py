import asyncio
import hmac
import json


async def respond(send, status, answer=None):
    await send({"type": "http.response.start", "status": status, "headers": [(b"content-type", b"application/json")]})
    await send({"type": "http.response.body", "body": json.dumps(answer).encode() if answer else b""})


class BearerTokenMiddleware:
    def __init__(self, application, token):
        self._application = application
        self._expected = f"Bearer {token}".encode()

    async def __call__(self, scope, receive, send):
        if scope["type"] != "http":
            return None
        if not hmac.compare_digest(dict(scope["headers"]).get(b"authorization", b""), self._expected):
            return await respond(send, 401)
        return await self._application(scope, receive, send)


def streamable_http_app(answer, host, max_body_bytes):
    async def application(scope, receive, send):
        if scope["path"] != "/mcp" or dict(scope["headers"]).get(b"host", b"").split(b":")[0] != host.encode():
            return await respond(send, 404)
        if scope["method"] != "POST":
            return await respond(send, 405)
        body, has_more = bytearray(), True
        while has_more:
            piece = await receive()
            body += piece.get("body", b"")
            has_more = piece.get("more_body", False)
            if len(body) > max_body_bytes:
                return await respond(send, 413)
        try:
            message = dict(json.loads(body))
        except (TypeError, ValueError):
            return await respond(send, 400)
        reply = await asyncio.to_thread(answer, message)
        return await respond(send, 200 if reply else 202, reply)

    return application
