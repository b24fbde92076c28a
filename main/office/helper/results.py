"""Failures, paging and the files that commands read and write."""
import importlib
from pathlib import Path

MAX_DIAGNOSTIC_LENGTH = 600
# The longer side of page images and zoomed regions, in pixels.
ZOOM_SIDE = 1568


class Failure(Exception):
    def __init__(self, code, message, **details):
        super().__init__(message)
        self.result = {"ok": False, "code": code, "error": message, **details}


def need(module):
    try:
        return importlib.import_module(module)
    except ImportError:
        raise Failure("missing_module", f"The Python module {module} is not in this environment.") from None


def existing_file(name):
    file = Path(name).absolute()
    if not file.is_file():
        raise Failure("file_not_found", f"{name} is not a file.")
    return file


def write_new(name, content):
    file = Path(name).absolute()
    file.parent.mkdir(parents=True, exist_ok=True)
    try:
        with open(file, "xb") as output:
            output.write(content)
    except FileExistsError:
        raise Failure("output_exists", f"{name} exists already. Choose a new name.") from None
    return str(file)


def paged(collections, offset, limit):
    has_more = any(len(items) > offset + limit for items in collections.values())
    page = {"offset": offset, "limit": limit, "next_offset": offset + limit if has_more else None}
    return {**{name: items[offset : offset + limit] for name, items in collections.items()}, "page": page}
