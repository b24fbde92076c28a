/*
 * Runs StartupWatch on real files, in a temporary home for each test. Watches made from one home
 * share its Trash and record file but no memory, so they stand for separate programs. The tests
 * put a file where a watch had noted nothing, then look at what was taken away.
 */
import { existsSync, mkdirSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { StartupWatch } from './startup-watch.ts';
import { testFolder } from './testing/folder.ts';

type FindRunning = ConstructorParameters<typeof StartupWatch>[0]['findRunning'];

/**
 * A standby acts only on a change that two looks, two seconds apart, have both seen, so a poll
 * needs several seconds.
 */
const PATIENCE = { timeout: 15_000 };

function memberHome() {
  const home = testFolder();
  const at = (name: string) => path.join(home, name);
  const record = at('private/record.json');
  mkdirSync(path.dirname(record));
  const watch = (findRunning?: FindRunning) =>
    new StartupWatch({ trash: at('Trash'), record, ...(findRunning && { findRunning }) });
  return { at, record, watch };
}

test('a startup file whose folder cannot be reached keeps no command from starting', async () => {
  const { at, watch } = memberHome();
  writeFileSync(at('file'), 'no folder');
  const startup = watch();
  await startup.begin([at('file/share/systemd'), at('.profile')]);
  writeFileSync(at('.profile'), 'run by the next shell');
  expect(await startup.end()).toEqual([at('.profile')]);
});

test('without a usable Trash a startup file gets a name that nothing starts', async () => {
  const { at, watch } = memberHome();
  mkdirSync(at('autostart'));
  // With a link as the Trash, the watch must fall back to renaming in place, and the link's target
  // must stay empty.
  symlinkSync(at('autostart'), at('Trash'));
  const startup = watch();
  await startup.begin([at('.profile')]);
  writeFileSync(at('.profile'), 'run by the next shell');
  expect(await startup.end()).toEqual([at('.profile')]);
  expect(readdirSync(at('autostart'))).toEqual([]);
  expect(readdirSync(at('.')).filter((name) => name.startsWith('.'))).toEqual([
    expect.stringMatching(/^\.profile\.disabled-/),
  ]);
});

test('the next watch goes on where one was killed, and leaves what a card allowed in another chat', async () => {
  const { at, watch } = memberHome();
  // This watch gets no end, so the record is all that the later ones can go on from.
  await watch().begin([at('.profile'), at('.zshrc')]);
  await watch().allow([at('.zshrc')]);
  for (const name of ['.profile', '.zshrc']) writeFileSync(at(name), 'run by the next shell');
  await watch().resume();
  expect([existsSync(at('.profile')), existsSync(at('.zshrc'))]).toEqual([false, true]);
});

test('a watch that ends forgets no command that begins at this moment', async () => {
  const { at, record, watch } = memberHome();
  const [later, begun] = [watch(), Promise.withResolvers<void>()];
  // The first watch's look calls this after it has checked the record's age and before it would
  // remove the record, so the other command begins right in that gap.
  const first = watch(async () => {
    await later.begin([at('.profile')]);
    begun.resolve();
    return undefined;
  });
  await first.begin([at('.zshrc')]);
  await first.end();
  utimesSync(record, 0, 0);
  await begun.promise;
  // Waits for the end of that look.
  await first.allow([]);
  writeFileSync(at('.profile'), 'run by the next shell');
  // Had the first watch removed the record, this one would find no places in it and return an
  // empty list.
  expect(await later.end()).toEqual([at('.profile')]);
});

test('a watch that stands by takes over from one that was halted, until nothing runs any more', async () => {
  const { at, record, watch } = memberHome();
  const lifetime = new AbortController();
  onTestFinished(() => lifetime.abort());
  let running: string | undefined = '1';
  // A look that waits for this answer never gets to its check.
  const halted = watch(() => new Promise(() => {}));
  await halted.begin([at('.profile')]);
  // While a command still counts as running, a look skips findRunning and would clear the profile
  // away itself.
  await halted.end();
  void watch(async () => running).standBy(lifetime.signal);
  writeFileSync(at('.profile'), 'run by the next shell');
  await expect.poll(() => existsSync(at('.profile')), PATIENCE).toBe(false);
  running = undefined;
  await expect.poll(() => existsSync(record), PATIENCE).toBe(false);
});
