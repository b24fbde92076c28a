// A device at work until it is killed: it refreshes, saves commands and notes, and says what it has stored.
import path from 'node:path';
import process from 'node:process';
import { DesktopLocalDataRuntime } from '../runtime/runtime.ts';
import { scope } from './cache-fixture.ts';
import { ModelCloud } from './model-cloud.ts';
import { noteAddress } from './notes.ts';

const [folder = '', run = ''] = process.argv.slice(2);
const cloud = new ModelCloud(scope);
for (let index = 0; index < 300; index += 1) cloud.save('tasks', `task-${index}`, { run, index });
const runtime = new DesktopLocalDataRuntime({
  cacheRoot: path.join(folder, 'cache'),
  projectionRoot: path.join(folder, 'projection'),
  remote: cloud,
});
const { signal } = new AbortController();
void runtime.activate(scope, signal);

for (let count = 0; ; count += 1) {
  await new Promise((resolve) => setTimeout(resolve, 1));
  const { access } = runtime;
  if (access === null) continue;
  const key = `${run}-${count}`;
  access.deviceState.set({ ...noteAddress(key), value: key, updatedAt: new Date().toISOString() });
  process.stdout.write(`${key}\n`);
  if (count % 20 !== 0) continue;
  cloud.changeView('organization');
  void runtime.refresh(signal);
}
