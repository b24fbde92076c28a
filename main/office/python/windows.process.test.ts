// The Windows way, with shell scripts in the place of Python and uv.
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../support/testing/folder.ts';
import { prepareOfficeBase } from './office-base.ts';
import { Preparations } from './preparations.ts';
import { WorkspacePython } from './workspace.ts';

/** The interpreter is a link, since a protected file loses its execute bit here. */
const PYTHON = `#!/bin/sh
if [ "$2" = -m ]; then
  mkdir -p "$4/Scripts"; ln -s "$0" "$4/Scripts/python.exe"; cp "$0" "$4/Scripts/pythonw.exe"
  printf 'home = old\\r\\nversion = 3.13\\r\\ncommand = x\\r\\n' > "$4/pyvenv.cfg"
elif [ -n "$6" ]; then echo launcher > "$6/tool.exe"; fi`;
/**
 * Each run first logs its arguments as one line in uv.exe.log, even a run that then fails, so the
 * log counts attempts. A file uv.exe.fails beside it makes the run exit with 2. Otherwise both
 * packages are written, whatever was asked for.
 */
const UV = `#!/bin/sh
echo "$@" >> "$0.log"; [ -e "$0.fails" ] && exit 2
mkdir -p "$VIRTUAL_ENV/Lib/site-packages"; cd "$VIRTUAL_ENV/Lib/site-packages"
for name in a_b pip; do
  mkdir -p $name-1.dist-info $name; echo code > $name/x.py
  echo "Name: $name" > $name-1.dist-info/METADATA; echo "$name/x.py,," > $name-1.dist-info/RECORD
done`;

function installation() {
  const root = testFolder({
    'v1/python.exe': PYTHON,
    'v2/python.exe': PYTHON,
    'v1/Lib/venv/scripts/common/Activate.ps1': '$dir = __VENV_DIR__',
    'v1/Lib/venv/scripts/nt/venvlauncher.exe': '',
    'bin/uv.exe': UV,
    'office/requirements.txt': 'A-B==1 --hash=sha256:0\n',
    'chat/': '',
  });
  const at = (name: string) => path.join(root, name);
  for (const program of ['v1/python.exe', 'v2/python.exe', 'bin/uv.exe']) chmodSync(at(program), 0o755);
  const installs = () => readFileSync(at('bin/uv.exe.log'), 'utf8').trim().split('\n');
  // Each call makes a new WorkspacePython and, unless one is passed in, new Preparations, so a
  // second call knows of the first only from the disk. A remembered failure needs a shared
  // Preparations.
  const chat = (version: string, preparations = new Preparations()) =>
    new WorkspacePython({
      system: 'win32',
      directory: at('chat'),
      preparations,
      // A layout that used the application's base would fail here, so these chats must prepare a
      // base themselves.
      prepareAppBase: () => Promise.reject(new Error('Not asked.')),
      variables: {
        Path: '/usr/bin:/bin',
        OSTREL_PYTHON_PATH: at(`${version}/python.exe`),
        OSTREL_UV_BIN: at('bin'),
        OSTREL_OFFICE_WHEELS: at('office'),
        OSTREL_PYTHON_STATE: at('O’Brien'),
        OSTREL_PYTHON_IDENTITY: 'a'.repeat(64),
      },
    }).shellVariables('py x', {});
  return { at, installs, chat };
}

test("a chat's environment is linked from its base, and follows the interpreter to a new folder", async () => {
  const { at, installs, chat } = installation();
  const folder = (await chat('v1'))['VIRTUAL_ENV'] ?? '';
  const read = (name: string) => readFileSync(path.join(folder, name), 'utf8');
  expect(folder).toMatch(/\/p\/[0-9a-z]{30,38}$/);
  expect(readdirSync(path.join(folder, 'Scripts')).join()).toBe(
    'Activate.ps1,python.exe,python3.exe,pythonw.exe,tool.exe',
  );
  // PowerShell also takes the curly apostrophe of O’Brien for a closing single quote, so the path
  // must double it to stay one string.
  expect(read('Scripts/Activate.ps1')).toBe(`$dir = '${folder.replace('’', '’’')}'`);

  // Through the hard link this damages the base's launcher too.
  writeFileSync(path.join(folder, 'Scripts/tool.exe'), 'damaged');
  // Both versions carry the same identity, so the environment keeps its folder although the
  // interpreter's path changes.
  expect(await chat('v2')).toMatchObject({ VIRTUAL_ENV: folder });
  // The home line now names v2, while the command line and the carriage returns that the
  // interpreter wrote are gone.
  expect(read('pyvenv.cfg')).toBe(`home = ${at('v2')}\nversion = 3.13\n`);
  expect(read('Scripts/tool.exe')).toBe('launcher\n');
  // One install serves both calls: neither the moved interpreter nor the damaged launcher has the
  // packages installed again.
  expect(installs()).toEqual([expect.stringContaining('--offline --no-index')]);
});

test('a failed preparation leaves nothing, and is repeated without work for five minutes', async () => {
  const { at, installs, chat } = installation();
  let now = 0;
  const preparations = new Preparations(() => now);
  writeFileSync(at('bin/uv.exe.fails'), '');
  await expect(chat('v1', preparations)).rejects.toThrow('[python_preparation_failed]');
  expect(readdirSync(at('O’Brien/s'))).toEqual([]);
  rmSync(at('bin/uv.exe.fails'));
  // The failure was met at 0, and five minutes are 300,000 ms: at 299,999 the old error comes back
  // although uv would now succeed, at 300,000 the work is tried again.
  now = 299_999;
  await expect(chat('v1', preparations)).rejects.toThrow('Command failed');
  now = 300_000;
  await chat('v1', preparations);
  // These are the failed run and the last one; the refused call between them never reached uv.
  expect(installs()).toHaveLength(2);
});

// Each row spoils one file of a finished base and names the outcome of preparing it again. The
// requirements ask for A-B, which is the package a_b, so it can be reinstalled alone; pip is not
// among them, and its damage costs a rebuild.
test.for([
  ['a marker that a crash cut short', '.ostrel-python', '\0'.repeat(8), 'rebuilt'],
  ['a record that is no JSON', 'ostrel-base-files.json', '{', 'rebuilt'],
  ['a damaged file without an owner', 'Scripts/pythonw.exe', '', 'rebuilt'],
  ['a damaged package that the Office folder does not hold', 'Lib/site-packages/pip/x.py', '', 'rebuilt'],
  ['a damaged Office package', 'Lib/site-packages/a_b/x.py', '', 'repaired'],
  ['a changed configuration', 'pyvenv.cfg', '', 'checked'],
] as const)('the base with %s', async ([, file, content, outcome]) => {
  const { at, installs } = installation();
  const places = { python: at('v1/python.exe'), uvBin: at('bin'), office: at('office'), cache: at('cache') };
  const prepare = () =>
    prepareOfficeBase({
      ...places,
      system: 'win32',
      directory: at('base'),
      signal: new AbortController().signal,
    });
  await prepare();
  chmodSync(at(`base/${file}`), 0o600);
  writeFileSync(at(`base/${file}`), content);
  expect(await prepare()).toMatchObject({ outcome });
  expect(installs().at(-1)?.includes('--reinstall-package a_b --requirements')).toBe(outcome === 'repaired');
  // Five bytes are "code" and its newline, so an emptied module of pip has been written anew.
  expect(statSync(at('base/Lib/site-packages/pip/x.py')).size).toBe(5);
  expect(existsSync(at('base/ostrel-chat-launchers-v1/tool.exe'))).toBe(true);
});
