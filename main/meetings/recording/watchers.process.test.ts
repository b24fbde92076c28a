/*
 * Drives the recording watchers with a hand-set clock, power source and microphone monitor, then
 * reads the packaged monitor from a real child process. In the first two tests a pause or resume
 * that the watchers ask for changes the state and goes back to them through update. What they do
 * lands in one ordered log, so the tests check the sequence as well as the events. The last test
 * writes a shell script at the helper's path and compares all that the reader reported, the
 * closing reason included.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { RecordingState } from '../../contracts/meetings/records.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import type { HostSystem, PowerEvent } from '../../../platform/ports.ts';
import { createPackagedMicrophoneUsers, watchRecording } from '../watchers.ts';
import type { MicrophoneHandlers } from './microphone-users.ts';

function recording() {
  const log: string[] = [];
  const timers = new ManualScheduler();
  const power = new Map<PowerEvent, () => void>();
  let monitor: MicrophoneHandlers | undefined;
  let state: RecordingState = { kind: 'idle' };
  let now = 0;
  // The watchers are assigned further down, so this may run only after watchRecording has
  // returned; an earlier call would throw.
  const become = (kind: RecordingState['kind']) => {
    state = { kind, meetingId: 'm1' } as RecordingState;
    watchers.update(state);
  };
  const watchers = watchRecording({
    service: {
      currentState: () => state,
      pause: async () => become('paused'),
      resume: async () => become('recording'),
      showRecording: () => void log.push('card'),
      callEnded: () => void log.push('ended'),
      callResumed: () => void log.push('resumed'),
    },
    power: {
      // Holds one listener per event: a second subscription to the same event would replace the
      // first.
      on: (event, listener) => (power.set(event, listener), () => {}),
      preventSleep: () => (log.push('awake'), () => void log.push('may sleep')),
    },
    microphoneUsers: {
      watch: (handlers) => ((monitor = handlers), log.push('watch'), () => void log.push('unwatch')),
    },
    scheduler: timers,
    now: () => now,
    diagnostics: { record: (_code, attributes) => attributes && void log.push(`${attributes['app']}`) },
  });
  become('recording');
  // Each call reports the complete set of current holders, so no arguments means that nobody holds
  // the microphone.
  const hold = (...ids: string[]) => monitor?.onUsers(ids.map((id) => ({ id, pid: null })));
  return {
    log,
    timers,
    become,
    hold,
    kind: () => state.kind,
    announce: (event: PowerEvent) => power.get(event)?.(),
    pass: (minutes: number) => (now += minutes * 60_000),
  };
}

// An empty first report starts no wait, because nobody has held the microphone yet. One of two
// holders letting go starts none either. After the end is reported, another empty report is no
// second end, but a new holder logs 'resumed'. The path with the user's folder is logged as
// 'call.exe' only.
test('a call has ended when everybody who held the microphone has let go of it for 5 s', async () => {
  const { log, timers, become, hold } = recording();
  hold();
  expect(timers.delays).toEqual([]);
  hold(String.raw`C:\Users\mara\call.exe`, 'browser');
  hold();
  hold('browser');
  expect(timers.delays).toEqual([]);
  hold();
  hold();
  await timers.expire(5000);
  hold();
  expect(timers.delays).toEqual([]);
  become('paused');
  hold('browser');
  hold();
  // Everybody has just let go again, so going idle must leave no wait that could still report an
  // end.
  become('idle');
  expect(timers.delays).toEqual([]);
  expect(log).toEqual(['awake', 'watch', 'call.exe', 'browser', 'ended', 'resumed', 'may sleep', 'unwatch']);
});

// Two minutes are 120,000 ms, under the sleep guard's limit of 300,000, so the recording goes on.
// After 600 minutes it stays paused and the card comes up. A recording that was already paused
// before the suspend is left alone on waking, however short the sleep.
test('waking resumes only what sleep has paused a moment ago', () => {
  const { log, become, kind, announce, pass } = recording();
  announce('suspend');
  expect(kind()).toBe('paused');
  pass(2);
  announce('resume');
  expect(kind()).toBe('recording');
  announce('suspend');
  pass(600);
  announce('resume');
  expect([kind(), log.at(-1)]).toEqual(['paused', 'card']);
  become('paused');
  announce('suspend');
  announce('resume');
  expect(kind()).toBe('paused');
});

const apps = (...entries: unknown[]) => JSON.stringify({ apps: entries });

// The columns are the name, the platform, the lines the helper prints (null writes no program) and
// the expected reports followed by the end reason. On darwin the entry with the own pid 7, the
// speech service, the empty id and the bare 3 drop out, while a pid without an id becomes
// 'pid:42'. On win32 the own program is matched regardless of case, and call.exe stays although
// its pid is 7. Nothing after the unsupported line is reported.
test.each<[string, HostSystem, string[] | null, unknown[]]>([
  [
    'its own processes and voice listeners',
    'darwin',
    [apps({ pid: 7 }, { id: 'com.apple.CoreSpeech' }, { pid: 42 }, { id: '' }, 3, { id: 'us.call' }), apps()],
    [['pid:42', 'us.call'], [], 'exited'],
  ],
  [
    'the same on Windows',
    'win32',
    [
      apps(
        { id: 'c:\\ostrel.EXE' },
        { id: 'C:\\Windows\\System32\\VoiceAccess.exe' },
        { id: 'call.exe', pid: 7 },
      ),
    ],
    [['call.exe'], 'exited'],
  ],
  [
    'broken and overlong lines',
    'darwin',
    ['', 'null', '{"apps":', '{"apps":1}', apps({ id: 'x'.repeat(200_000) }), apps({ id: 'us.call' })],
    [['us.call'], 'exited'],
  ],
  [
    'a computer that cannot tell',
    'darwin',
    ['{"unsupported":true}', apps({ id: 'us.call' })],
    ['unsupported'],
  ],
  ['a missing monitor', 'darwin', null, ['failed']],
])('the monitor is read despite %s', async (_name, platform, lines, expected) => {
  const resourcesPath = testFolder();
  const program = path.join(
    resourcesPath,
    'meeting-helper',
    `ostrel-meeting-helper${platform === 'win32' ? '.exe' : ''}`,
  );
  mkdirSync(path.dirname(program));
  // The quoted END keeps the shell from expanding backslashes and dollar signs in the JSON, and
  // the mode makes the script executable.
  if (lines) writeFileSync(program, `#!/bin/sh\ncat <<'END'\n${lines.join('\n')}\nEND\n`, { mode: 0o755 });
  const heard: unknown[] = [];
  const options = { platform, resourcesPath, executablePath: 'C:\\Ostrel.exe', ownPids: () => [7] };
  await new Promise((resolve) => {
    const stop = createPackagedMicrophoneUsers(options).watch({
      onUsers: (users) => void heard.push(users.map(({ id }) => id)),
      // The reason goes into the same list as the reports, so the comparison also proves that it
      // came last.
      onEnd: (reason) => resolve(heard.push(reason)),
    });
    onTestFinished(stop);
  });
  expect(heard).toEqual(expected);
});
