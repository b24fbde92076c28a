/*
 * Runs small scripts as if they were the member's login shell and checks what discovery keeps of
 * their output. The scripts lie in scratch folders under the file name that discovery judges them
 * by, and 'darwin' is passed because 'win32' would return before a shell is asked.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { expect, test, vi } from 'vitest';
import { never, scratchFolder } from '../testing/folders.ts';
import { discoverSidecarHostEnvironment } from './host-environment.ts';

/**
 * String.raw leaves each \0 for the shell's printf to turn into a NUL. HTTP_PROXY is there to lose
 * to the inherited value, OPENAI_API_KEY to be dropped as a name outside the inherited list.
 */
const PROFILE = String.raw`printf 'PATH=/from/shell\0LANG=fr_FR\0HTTP_PROXY=shell\0OPENAI_API_KEY=k\0'`;
const FROM_SHELL = { PATH: '/from/shell', LANG: 'fr_FR' };

// In the second row the script fails for -il, the first mode tried, and answers only for -l.
test.each([
  ['gives the search path and what the runtime lacks', 'zsh', PROFILE, FROM_SHELL],
  ['is asked again when it fails as an interactive one', 'zsh', `[ "$1" = -l ] && ${PROFILE}`, FROM_SHELL],
  ['is not believed when it says too much', 'zsh', `${PROFILE}; /usr/bin/head -c 70000 /dev/zero`, {}],
  ['is not run when it speaks another language', 'nu', PROFILE, {}],
])('the login shell %s', async (_what, name, script, expected) => {
  const shell = path.join(await scratchFolder(), name);
  await writeFile(shell, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  const inherited = { SHELL: shell, PATH: '/inherited', HTTP_PROXY: 'inherited' };
  const found = await discoverSidecarHostEnvironment({ ...inherited, SECRET: 's' }, 'darwin', never);
  expect(found).toEqual({ ...inherited, ...expected });
});

test('the profile of the login shell runs no program from the home folder, whose PATH it still completes', async () => {
  const home = await scratchFolder();
  const [shell, mark] = [path.join(home, 'zsh'), path.join(home, 'mark')];
  await writeFile(path.join(home, 'id'), `#!/bin/sh\n: > ${mark}\n`, { mode: 0o700 });
  await writeFile(shell, '#!/bin/sh\nid -u > /dev/null\nPATH=/own:$PATH\nexec env -0\n', { mode: 0o700 });
  const PATH = `${home}:/usr/bin:/bin`;
  const found = await discoverSidecarHostEnvironment({ SHELL: shell, HOME: home, PATH }, 'darwin', never);
  // The folder that the shell added stays in front, and the home folder returns to its place
  // behind it.
  expect(found.PATH).toBe(`/own:${PATH}`);
  expect(existsSync(mark)).toBe(process.platform !== 'linux');
});

test('a login shell that is cut short leaves no lock of its profile behind', async () => {
  const folder = await scratchFolder();
  const [shell, lock] = [path.join(folder, 'zsh'), path.join(folder, 'lock')];
  // The sleep runs in the background because sh handles a trap during wait, but would put it off
  // until a foreground command ends.
  const profile = `/bin/sh -c 'trap "/bin/rm ${lock}; exit" TERM; : > ${lock}; /bin/sleep 60 & wait'`;
  await writeFile(shell, `#!/bin/sh\ntrap : TERM\n${profile}\n`, { mode: 0o700 });
  const quit = new AbortController();
  const discovery = discoverSidecarHostEnvironment({ SHELL: shell }, 'darwin', quit.signal);
  await vi.waitFor(() => expect(existsSync(lock)).toBe(true), 4_000);
  quit.abort();
  expect(await discovery).toEqual({ SHELL: shell });
  expect(existsSync(lock)).toBe(false);
});
