import io
import os
import re
import shutil
import threading
import uuid
import zipfile
from contextlib import contextmanager
from pathlib import Path

from . import package
from .cell_budget import CellBudget
from .errors import ExcelMCPError
from .lazy_workbook import load_lazy

MAX_FILE_BYTES = 20 * 1024 * 1024
# openpyxl drops these when it saves.
FRAGILE_PART = re.compile(r"xl/(charts|drawings|media|slicer|threadedComments|metadata|vbaProject)")


def worksheets(workbook):
    return workbook.worksheets


class Workspace:
    def __init__(self, limits):
        self.limits = limits
        self._write_lock = threading.Lock()

    def load(self, path, data_only=False):
        return self._parse(self._read(path), data_only)

    def create(self, path, workbook):
        with self._write_lock:
            if os.path.lexists(self._file(path)):
                raise ExcelMCPError(f"{path} exists already. Change it, or choose another name.")
            self._file(path).parent.mkdir(parents=True, exist_ok=True)
            self._save(path, workbook)

    @contextmanager
    def changing(self, path):
        with self._write_lock:
            content = self._read(path)
            workbook = self._parse(content, False)
            if any(map(FRAGILE_PART.match, zipfile.ZipFile(io.BytesIO(content)).namelist())):
                raise ExcelMCPError(
                    "This stand-in server would lose the workbook's charts, pictures, notes or macros, "
                    "so nothing was changed."
                )
            yield workbook
            self._save(path, workbook)

    def _file(self, path):
        if not os.path.isabs(path) or not path.lower().endswith((".xlsx", ".xlsm")):
            raise ExcelMCPError("path must be the absolute path of an .xlsx or .xlsm file.")
        return Path(path)

    def _read(self, path):
        file = self._file(path)
        if not file.is_file():
            raise ExcelMCPError(f"No workbook lies at {path}.")
        if file.stat().st_size > MAX_FILE_BYTES:
            raise ExcelMCPError("The workbook is too large for this server. Read it with a Python script.")
        return file.read_bytes()

    def _parse(self, content, data_only):
        try:
            return load_lazy(io.BytesIO(content), {}, CellBudget(self.limits.max_loaded_cells), data_only)
        except (zipfile.BadZipFile, KeyError) as error:
            raise ExcelMCPError("The file is not a readable workbook.") from error

    def _save(self, path, workbook):
        file = self._file(path).resolve()
        draft = file.with_name(f".{uuid.uuid4()}.tmp")
        try:
            draft.write_bytes(package.apply(workbook, path))
            if file.exists():
                shutil.copymode(file, draft)
            draft.replace(file)
        finally:
            draft.unlink(missing_ok=True)
