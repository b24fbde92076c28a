import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { StartupWatch } from './startup-watch.ts';
import { testFolder } from './testing/folder.ts';

function memberHome() {
  const home = testFolder();
  const at = (name: string) => path.join(home, name);
  return { at, watch: () => new StartupWatch({ trash: at('Trash'), record: at('private/record.json') }) };
}

test('a startup file whose folder cannot be reached keeps no command from starting', async () => {
  const { at, watch } = memberHome();
  writeFileSync(at('file'), 'no folder');
  const startup = watch();
  await startup.begin([at('file/share/systemd'), at('.profile')]);
  writeFileSync(at('.profile'), 'run by the next shell');
  expect(await startup.end()).toEqual([at('.profile')]);
});

test('the next watch goes on where one was killed, and leaves what a card allowed in another chat', async () => {
  const { at, watch } = memberHome();
  await watch().begin([at('.profile'), at('.zshrc')]);
  await watch().allow([at('.zshrc')]);
  for (const name of ['.profile', '.zshrc']) writeFileSync(at(name), 'run by the next shell');
  await watch().resume();
  expect([existsSync(at('.profile')), existsSync(at('.zshrc'))]).toEqual([false, true]);
});
