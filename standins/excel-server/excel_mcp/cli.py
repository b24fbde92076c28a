import argparse
import json
import sys

from .config import Limits
from .server import create_server


def _parser():
    parser = argparse.ArgumentParser(prog="excel-mcp-server")
    parser.add_argument("transport", choices=["stdio"])
    return parser


def _settings(arguments):
    return Limits()


def _log_warning(message, category, *place):
    print(f"{category.__name__}: {message}", file=sys.stderr)


def main(arguments=None):
    server = create_server(_settings(_parser().parse_args(arguments)))
    for line in sys.stdin:
        if answer := server.answer(json.loads(line)):
            print(json.dumps(answer), flush=True)
