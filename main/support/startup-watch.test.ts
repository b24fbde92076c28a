import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { StartupWatch } from './startup-watch.ts';
import { testFolder } from './testing/folder.ts';

test('a startup file whose folder cannot be reached keeps no command from starting', async () => {
  const home = testFolder();
  const [unreachable, profile] = [path.join(home, 'file/share/systemd'), path.join(home, '.profile')];
  writeFileSync(path.join(home, 'file'), 'no folder');
  const watch = new StartupWatch({ trash: path.join(home, 'Trash'), covered: [] });
  await watch.begin([unreachable, profile]);
  writeFileSync(profile, 'run by the next shell');
  expect(await watch.end()).toEqual([profile]);
});
