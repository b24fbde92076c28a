// Windows, with the installer played by the test. The macOS way runs the real helper in handoff.process.test.ts.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { testFolder } from '../support/testing/folder.ts';
import { downloadTag } from './helper-protocol.ts';
import { BackgroundUpdatePreparation } from './preparation.ts';

function windows({ hasStateFolder = true } = {}) {
  const folder = testFolder({ '.v/': '', 'a.exe': 'a', 'b.exe': 'bb' });
  const state = path.join(folder, '.v');
  const installers: { child: EventEmitter; env: NodeJS.ProcessEnv }[] = [];
  // Takes outcomes and changes of `preparing` in one list, so that tests can check their order
  // against each other.
  const said: string[] = [];
  const closeLease = vi.fn(async () => undefined);
  const setPriority = vi.fn<(pid: number, priority: number) => void>();
  const spawn = (program: string, words: readonly string[], { env = {} }: SpawnOptions) => {
    // The pid is the index the child gets in `installers`, so a kill command can find its target
    // by pid.
    const child = Object.assign(new EventEmitter(), {
      pid: installers.length,
      exitCode: null,
      signalCode: null,
    });
    // A kill is not counted as an installer. On a later turn both it and its target exit with 1, a
    // code that would read as a failure had no cancel been asked for.
    if (!program.endsWith('taskkill.exe')) installers.push({ child, env });
    else setImmediate(() => [child, installers[Number(words[1])]!.child].map((one) => one.emit('exit', 1)));
    return child as ChildProcess;
  };
  const preparation = new BackgroundUpdatePreparation({
    platform: 'win32',
    currentVersion: '1.0.0',
    handoffDirectory: folder,
    helper: '',
    executable: '',
    stateDirectory: hasStateFolder ? state : null,
    // Shortens a diagnostic to outcome and detail: `background-prepare-failed` with exit code 1
    // becomes `failed 1`.
    onDiagnostic: ({ code, attributes }) =>
      void said.push(
        [code.replace('background-prepare-', ''), attributes?.['reason'] ?? attributes?.['exitcode']]
          .join(' ')
          .trim(),
      ),
    spawn,
    setPriority,
    openLease: async () => ({ close: closeLease }),
  });
  preparation.subscribe((preparing) => void said.push(String(preparing)));
  // Waits until the installer of that index has been spawned, since `begin` returns before its
  // queued work has run.
  const installer = (index = 0) => vi.waitUntil(() => installers[index], { timeout: 20_000 });
  return {
    preparation,
    state,
    said,
    closeLease,
    setPriority,
    installer,
    file: (name: string) => path.join(folder, name),
  };
}

test.for([
  [0, 'completed'],
  [3, 'skipped busy'],
  [4, 'skipped disk-space'],
  [5, 'cancelled'],
  [1, 'failed 1'],
] as const)(
  'exit code %i is recorded as %s before the preparation counts as over',
  async ([code, outcome]) => {
    const { preparation, said, installer, file, closeLease } = windows();
    // Ignored, because 1.0.0 is the installed version. Otherwise the list below would hold more
    // than one start.
    preparation.begin('1.0.0', file('a.exe'));
    preparation.begin('1.1.0', file('a.exe'));
    (await installer()).child.emit('exit', code);
    await preparation.settled();
    expect(said).toEqual(['true', 'started', outcome, 'false']);
    expect(closeLease).toHaveBeenCalledOnce();
  },
);

test('the lease is held until the installer has acknowledged, and a waiting member gets it boosted', async () => {
  const { preparation, state, installer, file, closeLease, setPriority } = windows();
  preparation.begin('1.1.0', file('a.exe'));
  const { child, env } = await installer();
  const boost = path.join(state, 'prepare-boost');
  // Not awaited yet: it cannot resolve before the installer exits, which happens further down.
  const finishing = preparation.finishForRestart();
  await vi.waitUntil(() => existsSync(boost), { timeout: 20_000 });
  expect(closeLease).not.toHaveBeenCalled();
  // The acknowledgement carries the nonce from the installer's environment, which ties it to this
  // run.
  writeFileSync(path.join(state, `prepare-ack-${env['OSTREL_PREPARE_NONCE']}`), '');
  await vi.waitUntil(() => closeLease.mock.calls.length > 0, { timeout: 20_000 });
  child.emit('exit', 0);
  await finishing;
  // Priority 10 is below normal and 0 is normal, so the installer was lowered first and raised for
  // the restart. The boost file must be gone afterwards.
  expect([setPriority.mock.calls.map(([, priority]) => priority), existsSync(boost)]).toEqual([
    [10, 0],
    false,
  ]);
});

test('the latest download takes over, the same one does not, and a quit ends it', async () => {
  const { preparation, said, installer, file } = windows();
  // The second `a.exe` has the same version and tag and changes nothing. `b.exe` has another size,
  // so the first installer is cancelled and a second one starts.
  for (const name of ['a.exe', 'a.exe', 'b.exe']) preparation.begin('1.1.0', file(name));
  await installer(1);
  preparation.stop();
  // Comes after the stop and leaves no trace in the list.
  preparation.begin('1.2.0', file('a.exe'));
  await preparation.settled();
  // One `true` and one `false` enclose both runs, because the takeover leaves no idle gap to
  // publish.
  expect(said).toEqual(['true', 'started', 'cancelled', 'started', 'cancelled', 'false']);
});

test('nothing is started for a prepared download, a missing one or an installation without version folders', async () => {
  const [current, legacy] = [windows(), windows({ hasStateFolder: false })];
  // The version and the download's tag stand in the fifth and sixth lines. Both match `a.exe`, so
  // it is reused.
  const marker = ['ostrel-prepared-v1', '', '', '', '1.1.0', downloadTag(statSync(current.file('a.exe')))];
  mkdirSync(path.join(current.state, 'prepared'));
  writeFileSync(path.join(current.state, 'prepared', 'x.prepared'), marker.join('\r\n'));
  // `gone.exe` does not exist, so reading its tag fails and gives the `ENOENT` expected below.
  for (const name of ['a.exe', 'gone.exe']) current.preparation.begin('1.1.0', current.file(name));
  legacy.preparation.begin('1.1.0', legacy.file('a.exe'));
  await Promise.all([current.preparation.settled(), legacy.preparation.settled()]);
  expect(current.said).toEqual(['true', 'reused', 'failed ENOENT', 'false']);
  expect(legacy.said).toEqual(['true', 'skipped legacy-layout', 'false']);
});
