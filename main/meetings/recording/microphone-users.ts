// Which other applications hold the microphone, as the packaged monitor reports it in lines of JSON.
import { spawn, type ChildProcessByStdio } from 'node:child_process';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { fieldsOf } from '../../contracts/values/records.ts';
import type { HostSystem } from '../../../platform/ports.ts';
import { parseJson } from '../../contracts/values/json.ts';

const MAX_LINE_LENGTH = 64 * 1024;
const MAX_USERS = 200;
const MAX_ID_LENGTH = 1024;

const VOICE_LISTENERS: Readonly<Record<HostSystem, RegExp>> = {
  darwin: /^com\.apple\.(?:corespeech|accessibility\.heard)$/i,
  win32: /^microsoft\.(?:copilot|549981c3f5f10)_|\\(?:system32\\voiceaccess|speech\\common\\sapisvr)\.exe$/i,
};

export interface MicrophoneUser {
  /** A bundle identifier, a package family name or a program's path. */
  readonly id: string;
  /**
   * Null when the monitor gave no whole number; outside Windows such a user cannot be recognised
   * as our own.
   */
  readonly pid: number | null;
}

export interface MicrophoneHandlers {
  readonly onUsers: (users: readonly MicrophoneUser[]) => void;
  readonly onEnd: (reason: 'failed' | 'unsupported' | 'exited') => void;
}

export interface MicrophoneUsers {
  /** Returns the stop. No handler is called after it, nor after `onEnd`. */
  watch(handlers: MicrophoneHandlers): () => void;
}

interface PackagedOptions {
  readonly platform: HostSystem;
  readonly resourcesPath: string;
  readonly executablePath: string;
  readonly ownPids: () => readonly number[];
}

export function createPackagedMicrophoneUsers(options: PackagedOptions): MicrophoneUsers {
  const { platform, resourcesPath, executablePath, ownPids } = options;
  const name = platform === 'win32' ? 'ostrel-meeting-helper.exe' : 'ostrel-meeting-helper';
  const program = path.join(resourcesPath, 'meeting-helper', name);
  // Windows compares paths without regard to case and ignores the pid. Elsewhere `ownPids` is
  // asked again for each user, so processes started during the watch are covered.
  const isOwn = ({ id, pid }: MicrophoneUser) =>
    platform === 'win32'
      ? id.toLowerCase() === executablePath.toLowerCase()
      : pid !== null && ownPids().includes(pid);
  const counts = (user: MicrophoneUser) => !VOICE_LISTENERS[platform].test(user.id) && !isOwn(user);
  return {
    // A list that the filter empties is still passed on, because an empty list is how the call
    // watcher learns of a release.
    watch: ({ onUsers, onEnd }) =>
      watchMonitor(program, { onUsers: (users) => onUsers(users.filter(counts)), onEnd }),
  };
}

function watchMonitor(program: string, { onUsers, onEnd }: MicrophoneHandlers): () => void {
  let child: ChildProcessByStdio<Writable, Readable, null>;
  try {
    child = spawn(program, [], { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  } catch {
    // Here `onEnd` runs before `watch` has returned, so a handler cannot count on having the stop
    // function yet.
    onEnd('failed');
    return () => {};
  }
  let ended = false;
  const stop = () => {
    // Set before the kill, so that the resulting "close" event is not reported as an end.
    ended = true;
    child.stdin.end();
    if (child.pid !== undefined && child.exitCode === null && child.signalCode === null) child.kill();
  };
  const end: MicrophoneHandlers['onEnd'] = (reason) => {
    // The first reason wins: after "unsupported" the child is killed, and its closing must not add
    // "exited".
    if (ended) return;
    stop();
    onEnd(reason);
  };
  let rest = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    // Output can be cut anywhere, so the last piece waits for the next one: `{"apps":` followed by
    // `[]}` and a newline makes one line.
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    // Output without a newline would otherwise grow in memory without end.
    if (rest.length > MAX_LINE_LENGTH) rest = '';
    for (const line of lines) {
      // A handler may stop the watch halfway through a batch, and the remaining lines must then
      // stay unreported.
      if (ended) return;
      const report = parseMicrophoneHelperLine(line.trim());
      if (report === 'unsupported') end('unsupported');
      else if (report) onUsers(report);
    }
  });
  // An "error" event without a listener would be thrown, for instance when the child is gone
  // before its input closes.
  child.stdin.on('error', () => undefined);
  child.on('error', () => end('failed'));
  // "exit" can come before the last lines have been read.
  child.on('close', () => end('exited'));
  return stop;
}

/** Null for a line to ignore. */
function parseMicrophoneHelperLine(line: string): MicrophoneUser[] | 'unsupported' | null {
  if (line.length > MAX_LINE_LENGTH) return null;
  const { unsupported, apps } = fieldsOf(parseJson(line));
  if (unsupported === true) return 'unsupported';
  // A line without a list is ignored, whereas an empty list is a real report that nobody holds the
  // microphone.
  if (!Array.isArray(apps)) return null;
  return apps.slice(0, MAX_USERS).flatMap((entry) => {
    const fields = fieldsOf(entry);
    const pid = Number.isInteger(fields['pid']) ? (fields['pid'] as number) : null;
    const id = typeof fields['id'] === 'string' ? fields['id'].slice(0, MAX_ID_LENGTH) : '';
    // An entry with only pid 42 becomes `pid:42`, so it can still be tracked by id; one with
    // neither is dropped.
    return id === '' && pid === null ? [] : [{ id: id || `pid:${pid}`, pid }];
  });
}
