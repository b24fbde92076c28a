"""Runs the Excel MCP server so that every save stores the results of the workbook's formulas.

With the first argument "ostrel-shared" it serves all chats of an account over HTTP on a loopback port.
"""
import copy
import functools
import io
import json
import math
import os
import posixpath
import re
import socket
import sys
import threading
import zipfile
from contextlib import closing
from xml.etree import ElementTree
from xml.sax.saxutils import escape

RESULTS_FIELD = "formulas_without_results"
MAX_LISTED = 10
MAX_FORMULAS = 20_000
MAX_TEXT = 32_767
# Excel works the newer errors out again when it opens the file.
STORED_ERRORS = {"#NULL!", "#DIV/0!", "#VALUE!", "#REF!", "#NAME?", "#NUM!", "#N/A"}
SHARED = "ostrel-shared"
SHARED_MAX_REQUEST_BYTES = 256 * 1024 * 1024
# Well below the call's timeout: a change that nobody waits for any more must never be saved.
SHARED_SAVE_WAIT_SECONDS = 30
SAVE_BUSY = "Another chat is saving a workbook, so nothing was changed. Try again."
UNCALCULABLE = "cannot be calculated here"

MAIN = "{http://schemas.openxmlformats.org/spreadsheetml/2006/main}"
RELATIONSHIP_ID = "{http://schemas.openxmlformats.org/officeDocument/2006/relationships}id"
CELL_START = re.compile(rb"<c(?:\s[^>]*)?>")
FORMULA = re.compile(rb"<f(?:\s[^>]*)?(?:(?<=/)>|/>|>.*?</f>)", re.S)
STORED_VALUE = re.compile(rb"<v(?:\s[^>]*)?(?<!/)>[^<]")
EMPTY_VALUE = re.compile(rb"<v(?:\s[^>]*)?(?:/>|></v>)")
REFERENCE = re.compile(rb'\sr="([A-Z]{1,3})(\d+)"')
CONTROL_CHARACTER = re.compile(r"[\x00-\x08\x0b\x0c\x0e-\x1f]")

# Calls run on several threads, and each has its own missing results.
call = threading.local()


class NoResult(Exception):
    """Its text is the reason."""


def note(text):
    print(f"ostrel: {text}", file=sys.stderr, flush=True)


def sheet_ref(title, cell):
    is_plain = re.fullmatch(r"[^\W\d][\w.]*", title) and not re.fullmatch(r"[A-Za-z]{1,3}\d+|[RrCc]\d*", title)
    return f"{title}!{cell}" if is_plain else "'" + title.replace("'", "''") + f"'!{cell}"


def column_number(letters):
    return functools.reduce(lambda number, letter: number * 26 + ord(letter) - 64, letters, 0)


def cached(result):
    """Returns the cell's type attribute, or None, and the text of its value."""
    from excel_mcp.calc.values import ExcelError

    if isinstance(result, ExcelError):
        if result.code in STORED_ERRORS:
            return "e", result.code
    elif isinstance(result, bool):
        return "b", "1" if result else "0"
    elif isinstance(result, str):
        if len(result) <= MAX_TEXT and not CONTROL_CHARACTER.search(result):
            return "str", result
    else:
        try:
            number = float(f"{float(0 if result is None else result):.15g}")
        except (TypeError, ValueError, OverflowError):
            number = math.nan
        if math.isfinite(number):
            return None, str(int(number)) if number.is_integer() and abs(number) < 1e15 else repr(number)
    raise NoResult("result cannot be stored")


def calculate(engine, sheet, row, column):
    from excel_mcp.calc.values import UncalculableError

    if getattr(sheet._cells.get((row, column)), "data_type", None) != "f":
        raise NoResult("formula not found")
    try:
        return engine.calculate(sheet, row, column)
    except UncalculableError as error:
        raise NoResult(str(error) or UNCALCULABLE) from None
    except Exception:
        raise NoResult(UNCALCULABLE) from None


def patch_sheet(xml, title, result_of, missing):
    """Inserts a value after each formula that has none. Everything else keeps its bytes."""
    pieces, copied, position = [], 0, 0
    while start := CELL_START.search(xml, position):
        tag, position = start.group(), start.end()
        if tag.endswith(b"/>"):
            continue
        position = xml.find(b"</c>", start.end())
        if position < 0:
            break
        body = xml[start.end() : position]
        reference = REFERENCE.search(tag)
        if not FORMULA.search(body) or STORED_VALUE.search(body) or not reference:
            continue
        letters, row = reference[1].decode(), int(reference[2])
        try:
            if re.search(rb"\scm=", tag):
                raise NoResult("dynamic array calculated when the file is opened")
            kind, text = cached(result_of(row, column_number(letters)))
        except NoResult as reason:
            missing[sheet_ref(title, f"{letters}{row}")] = str(reason)
            continue
        tag = re.sub(rb'\st="[^"]*"', b"", tag)[:-1] + (f' t="{kind}">' if kind else ">").encode()
        body = EMPTY_VALUE.sub(b"", body)
        end = FORMULA.search(body).end()
        pieces += [xml[copied : start.start()], tag, body[:end], f"<v>{escape(text)}</v>".encode(), body[end:]]
        copied = position
    return b"".join([*pieces, xml[copied:]])


def sheet_parts(archive):
    def relationships(part):
        folder, name = posixpath.split(part)
        for one in ElementTree.fromstring(archive.read(posixpath.join(folder, "_rels", f"{name}.rels"))):
            target = posixpath.normpath(posixpath.join(folder, one.get("Target", ""))).lstrip("/")
            yield one.get("Id"), one.get("Type", ""), target

    workbook = next(target for _, kind, target in relationships("") if kind.endswith("/officeDocument"))
    targets = {key: target for key, _, target in relationships(workbook)}
    sheets = ElementTree.fromstring(archive.read(workbook)).iter(f"{MAIN}sheet")
    return {sheet.get("name"): targets.get(sheet.get(RELATIONSHIP_ID)) for sheet in sheets}


def rewrite(archive, replaced):
    output = io.BytesIO()
    with zipfile.ZipFile(output, "w", zipfile.ZIP_DEFLATED) as target:
        target.comment = archive.comment
        for entry in archive.infolist():
            target.writestr(copy.copy(entry), replaced.get(entry.filename) or archive.read(entry))
    return output.getvalue()


def store_results(workbook, saved):
    """Returns the file's new bytes, and the reason for each formula that is left without a result."""
    from excel_mcp.calc.engine import Engine
    from excel_mcp.cell_budget import CellBudget
    from excel_mcp.config import Limits
    from excel_mcp.lazy_workbook import load_lazy
    from excel_mcp.workspace import worksheets

    counts = {one.title: sum(cell.data_type == "f" for cell in one._cells.values()) for one in worksheets(workbook)}
    total = sum(counts.values())
    if total == 0:
        return saved, {}
    if total > MAX_FORMULAS:
        return saved, {"workbook": f"{total} formulas, more than the {MAX_FORMULAS} calculated on each change"}

    # From the saved bytes and row by row: the calculator is slow on sheets that are fully loaded.
    budget, loaded, missing, replaced = CellBudget(Limits().max_loaded_cells), {}, {}, {}
    with (
        closing(load_lazy(io.BytesIO(saved), loaded, budget, data_only=True)) as values,
        closing(load_lazy(io.BytesIO(saved), loaded, budget, data_only=False)) as formulas,
        zipfile.ZipFile(io.BytesIO(saved)) as archive,
    ):
        engine, parts = Engine(values, formulas), sheet_parts(archive)
        for title in filter(counts.get, counts):
            part = parts.get(title)
            if part not in archive.namelist() or title not in formulas.sheetnames:
                missing[sheet_ref(title, "*")] = "sheet not found in the file"
                continue
            xml = archive.read(part)
            patched = patch_sheet(xml, title, functools.partial(calculate, engine, formulas[title]), missing)
            if patched != xml:
                replaced[part] = patched
        return (rewrite(archive, replaced) if replaced else saved), missing


def with_missing(result, missing):
    if not missing:
        return result
    listed = dict(list(missing.items())[:MAX_LISTED])
    if len(missing) > MAX_LISTED:
        listed["..."] = f"{len(missing) - MAX_LISTED} more"
    compact = functools.partial(json.dumps, separators=(",", ":"), ensure_ascii=False)
    if isinstance(result, str):
        return f"{result}\n{compact({RESULTS_FIELD: listed})}"
    if not isinstance(getattr(result, "structured_content", None), dict) or not result.content:
        return result
    structured = {**result.structured_content, RESULTS_FIELD: listed}
    text = type(result.content[0])(type="text", text=compact(structured))
    return type(result)(content=[text], structured_content=structured)


def install():
    try:
        from excel_mcp import package
        from excel_mcp.server import registry
    except ImportError:
        return False
    save, wrap = getattr(package, "apply", None), getattr(registry, "_as_tool_errors", None)
    if not (callable(save) and callable(wrap)):
        return False

    def save_with_results(workbook, *written, **options):
        saved = save(workbook, *written, **options)
        try:
            saved, call.missing = store_results(workbook, saved)
        except Exception as error:
            note(f"formula results were not stored ({type(error).__name__})")
            call.missing = {"workbook": "results could not be stored"}
        return saved

    def wrap_with_missing(function):
        tool = wrap(function)

        @functools.wraps(tool)
        def run(*arguments, **options):
            call.missing = {}
            try:
                return with_missing(tool(*arguments, **options), call.missing)
            finally:
                call.missing = {}

        return run

    package.apply, registry._as_tool_errors = save_with_results, wrap_with_missing
    return True


class SharedSaveLock:
    def __init__(self):
        self._lock = threading.Lock()

    def __enter__(self):
        from excel_mcp.errors import ExcelMCPError

        if not self._lock.acquire(timeout=SHARED_SAVE_WAIT_SECONDS):
            raise ExcelMCPError(SAVE_BUSY)

    def __exit__(self, *failure):
        self._lock.release()


def install_shared_save_lock():
    try:
        from excel_mcp.workspace import Workspace
    except ImportError:
        return False
    construct = Workspace.__init__

    def construct_with_lock(self, *arguments, **options):
        construct(self, *arguments, **options)
        if hasattr(self, "_write_lock"):
            self._write_lock = SharedSaveLock()

    Workspace.__init__ = construct_with_lock
    return True


def exit_with_input():
    while os.read(0, 4096):
        pass
    os._exit(0)


def serve_shared(arguments):
    import warnings

    import uvicorn
    from excel_mcp import cli
    from excel_mcp.server import create_server
    from excel_mcp.server.http import BearerTokenMiddleware

    token = os.environ.pop("EXCEL_MCP_AUTH_TOKEN", "")
    if len(token) < 32:
        sys.exit("ostrel: the shared Excel server needs its token")
    if not install_shared_save_lock():
        note(
            "this Excel server version has no save lock to bound; "
            "a change waiting for another chat's save can outlast its call"
        )
    server = create_server(cli._settings(cli._parser().parse_args(["stdio", *arguments])))
    warnings.showwarning = cli._log_warning
    application = server.streamable_http_app(
        host="127.0.0.1", stateless_http=True, max_request_body_size=SHARED_MAX_REQUEST_BYTES
    )
    listener = socket.create_server(("127.0.0.1", 0), backlog=128)
    threading.Thread(target=exit_with_input, daemon=True).start()
    print(json.dumps({"port": listener.getsockname()[1]}), flush=True)
    config = uvicorn.Config(BearerTokenMiddleware(application, token), log_level="warning")
    uvicorn.Server(config).run(sockets=[listener])


def main(arguments):
    if not install():
        note(
            "this Excel server version is not supported for storing formula results; "
            "formulas are saved without them"
        )
    if arguments[:1] == [SHARED]:
        return serve_shared(arguments[1:])
    from excel_mcp import cli

    return cli.main(arguments)


if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
