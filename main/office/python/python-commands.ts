const PROGRAMS = [
  String.raw`python(?:w|3(?:\.\d+)?)?|py|pip(?:3(?:\.\d+)?)?|uvx?|venv|virtualenv|pytest|ipython|jupyter`,
  // The console scripts of the Office packages.
  String.raw`f2py|numpy-config|pypdfium2|uvicorn|jsonschema|idna|httpx2|mcp|excel-mcp-server|cffi-gen-src|pywin32_\w+`,
].join('|');

const PYTHON_LIKE = new RegExp(
  [
    String.raw`(?<![\w.-])(?:${PROGRAMS})(?:\.exe)?(?![\w-])`,
    // A script may run Python without naming it.
    String.raw`\.(?:py[wz]?|ipynb|ps1|bat|cmd|sh)(?!\w)`,
    'VIRTUAL_ENV',
  ].join('|'),
  'i',
);

/** Errs towards yes: a wrong yes costs one preparation, a wrong no runs the system's Python. */
export function commandUsesPython(command: string): boolean {
  return PYTHON_LIKE.test(command);
}
