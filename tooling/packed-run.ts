import { type ChildProcess, spawn } from 'node:child_process';
import path from 'node:path';
import process from 'node:process';
import { RUNTIME_FLAGS } from '../main/support/child-process.ts';
import { PACKED_APPLICATION } from './build.ts';

/** What a developer's shell may hold must not reach a build that people get. */
export function memberEnvironment(): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !/^(OSTREL|SUPABASE|NODE)_/.test(name)),
  );
}

interface PackedRun {
  readonly child: ChildProcess;
  /** All that it has written so far. */
  readonly said: () => string;
  readonly ended: Promise<number | null>;
  /** False when it ended without having said it. */
  readonly says: (line: string) => Promise<boolean>;
}

interface PackedRunOptions {
  readonly dataFolder: string;
  readonly display?: string | undefined;
  readonly application?: string;
  readonly node?: string;
  readonly uid?: number;
}

/** Starts the packed runtime as a smoke run with its window, in a data folder of its own. */
export function startPacked(options: PackedRunOptions): PackedRun {
  const { dataFolder, display, application = PACKED_APPLICATION, node = process.execPath, uid } = options;
  const child = spawn(node, [...RUNTIME_FLAGS, path.join(application, 'out/main/entry.js')], {
    cwd: application,
    stdio: ['ignore', 'pipe', 'inherit'],
    ...(uid !== undefined && { uid, gid: uid }),
    env: {
      ...memberEnvironment(),
      ...(display !== undefined && { DISPLAY: display }),
      ...(uid !== undefined && { HOME: path.dirname(dataFolder) }),
      OSTREL_PACKAGED_STARTUP_SMOKE: '1',
      OSTREL_PACKAGED_STARTUP_SMOKE_WINDOW: 'interactive',
      OSTREL_PACKAGED_STARTUP_SMOKE_USER_DATA_PATH: dataFolder,
    },
  });
  let text = '';
  child.stdout.setEncoding('utf8').on('data', (piece: string) => (text += piece));
  const ended = new Promise<number | null>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', resolve);
  });
  return {
    child,
    ended,
    said: () => text,
    says(line) {
      const heard = new Promise<true>((resolve) => {
        const look = () => {
          if (!text.includes(`${line}\n`)) return;
          child.stdout.off('data', look);
          resolve(true);
        };
        child.stdout.on('data', look);
        look();
      });
      return Promise.race([heard, ended.then(() => text.includes(`${line}\n`))]);
    },
  };
}
