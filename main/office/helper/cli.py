"""The command line."""
import argparse
import functools
import json
import signal
import sys

from .comparison import compare_files
from .edits import edit_file
from .inspection import inspect
from .libreoffice import check, install_libreoffice, recalc, render
from .results import Failure, MAX_DIAGNOSTIC_LENGTH
from .targets import document_targets, list_targets, presentation_targets
from .zooming import zoom


class Parser(argparse.ArgumentParser):
    def error(self, message):
        raise Failure("invalid_arguments", message, usage=self.format_usage().strip())


def bounded(least, most):
    def whole_number(text):
        if not least <= int(text) <= most:
            raise argparse.ArgumentTypeError(f"must be from {least} to {most}")
        return int(text)

    return whole_number


def command_line():
    options = {"--offset": {"type": bounded(0, 10**9)}, "--limit": {"type": bounded(1, 100)}, "--soffice": {}}
    commands = {
        "check": (check, "--soffice"),
        "inspect": (inspect, "name --offset --limit"),
        "render": (render, "file --output-dir --soffice"),
        "recalc": (recalc, "file --output-dir --soffice --offset --limit"),
        "install-libreoffice": (install_libreoffice, "--soffice"),
        "zoom": (zoom, "file --region"),
    }
    for kind, targets in (("docx", document_targets), ("pptx", presentation_targets)):
        for verb, function, words in (
            ("inspect", list_targets, "file --output"),
            ("edit", edit_file, "file --patch --output"),
            ("compare", compare_files, "first second --offset --limit"),
        ):
            commands[f"{kind}-{verb}"] = (functools.partial(function, targets), words)
    parser = Parser(prog="python -I -B -m ostrel_office")
    choices = parser.add_subparsers(required=True, metavar="|".join(commands))
    for name, (function, words) in commands.items():
        command = choices.add_parser(name, argument_default=argparse.SUPPRESS)
        command.set_defaults(function=function)
        for word in words.split():
            command.add_argument(word, **options.get(word, {"required": True} if word[0] == "-" else {}))
    return parser


def main():
    # A stopped command must unwind, or LibreOffice would outlive it in its own session.
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(143))
    try:
        arguments = vars(command_line().parse_args())
        result = arguments.pop("function")(**arguments)
    except Failure as failure:
        result = failure.result
    except Exception as error:
        result = Failure("failed", f"{type(error).__name__}: {error}"[:MAX_DIAGNOSTIC_LENGTH]).result
    # As bytes: in isolated mode Python ignores PYTHONIOENCODING.
    sys.stdout.buffer.write(json.dumps(result, ensure_ascii=False).encode(errors="replace") + b"\n")
    return 0 if result.get("ok", True) else 1


if __name__ == "__main__":
    sys.exit(main())
