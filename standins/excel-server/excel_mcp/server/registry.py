import json
from dataclasses import dataclass

from ..errors import ExcelMCPError

JSON_TYPES = {"string": str, "array": list}


@dataclass
class TextContent:
    type: str
    text: str


@dataclass
class ToolResult:
    content: list
    structured_content: dict = None
    is_error: bool = False


def _as_tool_errors(function):
    def run(workspace, arguments):
        try:
            check(function.listing["inputSchema"], arguments)
            text = json.dumps(function(workspace, **arguments), ensure_ascii=False, default=str)
            return ToolResult([TextContent("text", text)], json.loads(text))
        except Exception as error:
            known = isinstance(error, (ExcelMCPError, OSError, ValueError))
            text = str(error) if known else f"The tool failed ({type(error).__name__})."
            return ToolResult([TextContent("text", text)], is_error=True)

    return run


def check(schema, arguments):
    for name in {*schema["required"], *arguments}:
        field = schema["properties"].get(name)
        if field is None or not isinstance(arguments.get(name), JSON_TYPES[field["type"]]):
            raise ExcelMCPError(f"The argument {name} is missing, unknown or of the wrong type.")
