import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { never, scratchFolder } from '../testing/folders.ts';
import { discoverSidecarHostEnvironment } from './host-environment.ts';

const PROFILE = String.raw`printf 'PATH=/from/shell\0LANG=fr_FR\0HTTP_PROXY=shell\0OPENAI_API_KEY=k\0'`;
const FROM_SHELL = { PATH: '/from/shell', LANG: 'fr_FR' };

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
