from dataclasses import asdict

from ..workspace import Workspace
from . import registry
from .http import streamable_http_app
from .tools import TOOLS

INSTRUCTIONS = (
    f"This Excel server is a stand-in that has only these tools: {', '.join(TOOLS)}. "
    "It calculates arithmetic and SUM. Tell the user when the work needs more than that."
)


class Server:
    def __init__(self, limits):
        self._workspace = Workspace(limits)
        self._tools = {name: registry._as_tool_errors(tool) for name, tool in TOOLS.items()}

    def streamable_http_app(self, host, stateless_http, max_request_body_size):
        if not stateless_http:
            raise ValueError("This stand-in keeps no sessions.")
        return streamable_http_app(self.answer, host, max_request_body_size)

    def answer(self, message):
        """Answers one JSON-RPC message; None for a notification."""
        if "id" not in message:
            return None
        result = self._result(message.get("method"), message.get("params") or {})
        outcome = {"error": {"code": -32601, "message": "Not found"}} if result is None else {"result": result}
        return {"jsonrpc": "2.0", "id": message["id"], **outcome}

    def _result(self, method, params):
        if method == "initialize":
            return {
                "protocolVersion": "2025-06-18",
                "capabilities": {"tools": {}},
                "serverInfo": {"name": "excel-stand-in", "version": "1"},
                "instructions": INSTRUCTIONS,
            }
        if method == "tools/list":
            return {"tools": [tool.listing for tool in TOOLS.values()]}
        if method == "tools/call" and params.get("name") in self._tools:
            result = self._tools[params["name"]](self._workspace, params.get("arguments") or {})
            answer = {"content": list(map(asdict, result.content)), "isError": result.is_error}
            return answer if result.is_error else {**answer, "structuredContent": result.structured_content}
        return {} if method == "ping" else None


def create_server(settings):
    return Server(settings)
