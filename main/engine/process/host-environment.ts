import { userInfo } from 'node:os';
import path from 'node:path';
import { runProcess } from '../../support/child-process.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { programEnvironment } from '../../support/program-path.ts';
import type { HostSystem } from '../../../platform/ports.ts';

const DISCOVERY_TIMEOUT_MS = 5_000;
/** The shell may ignore the request to end, but the programs of its profile get to release their locks. */
const STOP_GRACE_MS = 1_000;
const INHERITED_VARIABLES = [
  'PATH',
  'SHELL',
  'LANG',
  'LC_ALL',
  'SystemRoot',
  'ComSpec',
  'PATHEXT',
  'HTTPS_PROXY',
  'HTTP_PROXY',
  'NO_PROXY',
  'NODE_EXTRA_CA_CERTS',
  'SSL_CERT_FILE',
  'GIT_SSL_CAINFO',
] as const;

/** All that the engine may inherit. */
export type SidecarHostEnvironment = Readonly<
  Partial<Record<(typeof INHERITED_VARIABLES)[number] | 'HOME', string>>
>;

function captureSidecarHostEnvironment(environment: NodeJS.ProcessEnv): SidecarHostEnvironment {
  const present = INHERITED_VARIABLES.filter((name) => environment[name] !== undefined);
  return Object.fromEntries(present.map((name) => [name, environment[name]]));
}

/**
 * A program started from the desktop lacks the PATH that the member's terminal has, so the login shell is asked.
 * Never fails: whatever goes wrong leaves the inherited values.
 */
export async function discoverSidecarHostEnvironment(
  environment: NodeJS.ProcessEnv,
  system: HostSystem,
  signal: AbortSignal,
): Promise<SidecarHostEnvironment> {
  const inherited = captureSidecarHostEnvironment(environment);
  if (system === 'win32') return inherited;
  const shell = environment['SHELL'] || accountShell() || '/bin/sh';
  if (!path.isAbsolute(shell) || /[\0\r\n]/.test(shell) || path.basename(shell) === 'nu') return inherited;
  const deadline = deadlineSignal(DISCOVERY_TIMEOUT_MS, [signal]);
  const env = programEnvironment(environment);
  for (const mode of ['-il', '-l']) {
    const run = await runProcess(shell, [mode, '-c', 'exec /usr/bin/env -0'], {
      env,
      timeoutMs: DISCOVERY_TIMEOUT_MS,
      signal: deadline,
      stopGraceMs: STOP_GRACE_MS,
    }).catch(() => null);
    if (deadline.aborted || run?.stopped) break;
    if (run?.code !== 0) continue;
    const found = parseEnvironment(run.stdout.toString());
    if (!found['PATH']) continue;
    const PATH = withWholePath(found['PATH'], env['PATH'], environment['PATH']);
    return { ...captureSidecarHostEnvironment(found), ...inherited, PATH, SHELL: shell };
  }
  return inherited;
}

/** The profile ran without the member's own folders in its PATH. Where it only added to that, they come back. */
function withWholePath(found: string, given = '', whole = given): string {
  const delimited = (folders: string) => `${path.delimiter}${folders}${path.delimiter}`;
  return delimited(found)
    .replace(delimited(given), () => delimited(whole))
    .slice(1, -1);
}

function accountShell(): string | null {
  try {
    return userInfo().shell;
  } catch {
    return null;
  }
}

function parseEnvironment(output: string): NodeJS.ProcessEnv {
  const entries = output.split('\0').map((entry) => /^([A-Za-z_]\w*)=(.*)$/s.exec(entry));
  return Object.fromEntries(
    entries.filter((match) => match !== null).map(([, name, value]) => [name, value]),
  );
}
