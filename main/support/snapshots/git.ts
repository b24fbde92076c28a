import { runProcess } from '../child-process.ts';
import { programPath } from '../program-path.ts';

const GIT_DEADLINE_MS = 60_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
const INHERITED_VARIABLES = [
  'Path',
  'PATHEXT',
  'SystemRoot',
  'HOME',
  'USERPROFILE',
  'LANG',
  'TMPDIR',
  'TEMP',
  'TMP',
];

/** Returns the standard output as bytes, since a file's name need not be UTF-8. */
export type GitRunner = (
  words: readonly string[],
  options: {
    readonly cwd: string;
    readonly env?: NodeJS.ProcessEnv;
    readonly input?: Uint8Array;
    /** Words of a sandbox, which stand before Git's own. */
    readonly launcher?: readonly string[];
  },
) => Promise<Buffer>;

export class GitError extends Error {
  /** Null when Git did not start, or did not end by itself. */
  readonly exitCode: number | null;
  readonly timedOut: boolean;

  constructor(cause: unknown, exitCode: number | null = null, timedOut = false) {
    super('git failed', { cause });
    this.exitCode = exitCode;
    this.timedOut = timedOut;
  }
}

/** The member's settings can come from an agent's command, and let Git write a trace into any file. */
const NO_SETTINGS = {
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
  // Versions before 2.32 read them all the same.
  GIT_TRACE2: '0',
  GIT_TRACE2_EVENT: '0',
  GIT_TRACE2_PERF: '0',
};

/** Leaves out whatever could point Git at the member's own repository or index, or make it run an agent's program. */
export function gitEnvironment(ambient: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const inherited = INHERITED_VARIABLES.filter((name) => ambient[name]).map((name) => [name, ambient[name]]);
  const searchPath = programPath(ambient);
  return {
    GIT_TERMINAL_PROMPT: '0',
    ...NO_SETTINGS,
    ...(searchPath && { PATH: searchPath }),
    ...Object.fromEntries(inherited),
  };
}

export function execGit(environment: NodeJS.ProcessEnv, timeoutMs = GIT_DEADLINE_MS): GitRunner {
  return async (words, { env, launcher = [], ...options }) => {
    const [program = '', ...rest] = [...launcher, 'git', ...words];
    const { code, stopped, stdout, stderr } = await runProcess(program, rest, {
      ...options,
      env: { ...environment, ...env },
      timeoutMs,
      stopGraceMs: 0,
      maxOutputBytes: MAX_OUTPUT_BYTES,
    }).catch((cause: unknown) => {
      throw new GitError(cause);
    });
    if (stopped) throw new GitError(stopped, null, stopped === 'timeout');
    if (code !== 0) {
      const complaint = stderr.toString();
      // The sandbox's own failure must not pass for an exit code of Git's.
      throw new GitError(complaint, launcher.length > 0 && complaint.startsWith('bwrap: ') ? null : code);
    }
    return stdout;
  };
}
