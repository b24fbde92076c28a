import { type ChildProcess, fork } from 'node:child_process';
import { realpathSync } from 'node:fs';
import path from 'node:path';
import type { JsonValue } from '../contracts/values/json.ts';
import { jsonSize } from '../contracts/values/text.ts';
import { WITHOUT_DEBUGGER } from '../support/child-process.ts';
import { bareEnvironment } from '../support/windows-root.ts';
import type {
  CallAnswer,
  DiagnosticKind,
  HostMessage,
  RunnerMessage,
  ScriptLimits,
  ScriptResult,
} from './protocol.ts';

export const SCRIPT_TOOL_RESULT_MAX_BYTES = 4 * 1024 * 1024;
const DEFAULT_STOP_GRACE_MS = 2_000;

interface ScriptRunnerOptions {
  readonly executablePath: string;
  /** The bundled `ostrel-script-runner`. */
  readonly workerPath: string;
  /** How long after a script's own time limit the host waits for its result. */
  readonly stopGraceMs?: number;
}

/** A tool or a global function that a script may call. */
export interface ScriptGrant {
  readonly name: string;
  /** The signal is aborted when the run ends. */
  readonly call: (input: unknown, signal: AbortSignal) => Promise<unknown>;
}

export interface ScriptRequest {
  readonly code: string;
  readonly tools: readonly ScriptGrant[];
  readonly globals?: readonly ScriptGrant[];
  readonly input?: JsonValue;
  readonly limits: ScriptLimits;
}

const byName = (grants: readonly ScriptGrant[]) => new Map(grants.map((grant) => [grant.name, grant]));

async function answerCall(grant: ScriptGrant, input: unknown, signal: AbortSignal): Promise<CallAnswer> {
  try {
    const value = (await grant.call(input, signal)) ?? null;
    const size = jsonSize(value);
    if (size === Infinity) return { ok: false, message: 'The tool result cannot be written as JSON.' };
    if (size > SCRIPT_TOOL_RESULT_MAX_BYTES)
      return { ok: false, message: 'The tool result is too large for a script.' };
    return { ok: true, value };
  } catch (error) {
    return { ok: false, message: error instanceof Error ? error.message : 'The tool call failed.' };
  }
}

/** Runs each script in a process of its own, which reaches nothing but what the request grants. */
export class ScriptRunner {
  readonly #options: ScriptRunnerOptions;
  readonly #children = new Set<ChildProcess>();

  constructor(options: ScriptRunnerOptions) {
    this.#options = options;
  }

  /** Rejects only when it is cancelled. A crash or a timeout is a result like any other. */
  async run(request: ScriptRequest, signal: AbortSignal): Promise<ScriptResult> {
    signal.throwIfAborted();
    const { code, input = null, limits } = request;
    const tools = byName(request.tools);
    const globals = byName(request.globals ?? []);
    const observed: string[] = [];
    const ended = new AbortController();
    const { promise, resolve, reject } = Promise.withResolvers<ScriptResult>();
    const failure = (kind: DiagnosticKind, message: string) => () => {
      ended.abort();
      resolve({ ok: false, error: { kind, message }, toolCalls: [...observed] });
    };
    const notStarted = failure('ExecutionFailure', 'The script could not be started.');
    const cancel = () => {
      ended.abort();
      reject(
        signal.reason instanceof Error
          ? signal.reason
          : new DOMException('The script was cancelled.', 'AbortError'),
      );
    };

    let child: ChildProcess;
    try {
      child = this.#start();
    } catch {
      notStarted();
      return promise;
    }
    // A message fails to arrive when the child has ended, and then its result or its end tells why.
    const send = (message: HostMessage) =>
      !ended.signal.aborted && child.connected && child.send(message, () => {});
    child.on('message', (message: RunnerMessage) => {
      if (ended.signal.aborted) return;
      if (message.type === 'done') {
        ended.abort();
        return resolve(message.result);
      }
      const { type, id, name } = message;
      const isTool = type === 'tool_call';
      if (isTool) observed.push(name);
      const grant = (isTool ? tools : globals).get(name);
      const reply = (answer: CallAnswer) => send({ type: 'tool_result', id, ...answer });
      if (grant) void answerCall(grant, message.input, ended.signal).then(reply);
      else reply({ ok: false, message: isTool ? 'Unknown tool.' : 'Unknown function.' });
    });
    child.on('error', notStarted);
    // Not "exit", which may overtake the last message.
    child.on('close', failure('ExecutionFailure', 'The script stopped unexpectedly.'));
    const deadline = setTimeout(
      failure('TimeoutExceeded', 'The script ran past its time limit and was stopped.'),
      limits.timeoutMs + (this.#options.stopGraceMs ?? DEFAULT_STOP_GRACE_MS),
    );
    signal.addEventListener('abort', cancel);
    try {
      send({ type: 'run', code, tools: [...tools.keys()], globals: [...globals.keys()], input, limits });
    } catch {
      notStarted();
    }
    try {
      return await promise;
    } finally {
      clearTimeout(deadline);
      signal.removeEventListener('abort', cancel);
      this.#children.delete(child);
      child.kill('SIGKILL');
    }
  }

  /** Runs that are still waiting end as after a crash. */
  dispose(): void {
    for (const child of this.#children) child.kill('SIGKILL');
    this.#children.clear();
  }

  #start(): ChildProcess {
    // Under the permission below, the child could not follow a link to itself.
    const workerPath = realpathSync(this.#options.workerPath);
    const child = fork(workerPath, [], {
      execPath: this.#options.executablePath,
      // A second wall behind the interpreter: no other files, no programs, no add-ons.
      execArgv: [
        WITHOUT_DEBUGGER,
        '--permission',
        '--allow-worker',
        `--allow-fs-read=${path.dirname(workerPath)}`,
      ],
      env: bareEnvironment(),
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    });
    this.#children.add(child);
    return child;
  }
}
