from dataclasses import dataclass


@dataclass(frozen=True)
class Limits:
    max_loaded_cells: int = 2_000_000
    max_read_cells: int = 2_000
    max_written_cells: int = 100_000
