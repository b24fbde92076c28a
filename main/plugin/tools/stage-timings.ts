/*
 * Wraps a set of plugin hooks so that each tool call is timed from the start of its before hook to
 * the start of its after hook. The hooks share one bounded map, keyed by session and call: the
 * before hook opens an entry, approvals and the shell environment hook add to it, and the after
 * hook removes it and writes the stages into the result's metadata. A call without a finished
 * before hook gets no stages.
 */
import process from 'node:process';
import { TOOL_STAGES_METADATA } from '../../contracts/agents/shell-results.ts';
import type { ToolStageTimings as StageRecord } from '../../contracts/agents/stage-timings.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { monotonicClock, type Clock } from '../../support/clock.ts';

const MAX_CALLS = 256;
const MIB = 1_048_576;

interface CallTimes {
  readonly startedAt: number;
  readonly cpuAt: number;
  approvalMs: number;
  /**
   * Stays unset until the before hook has succeeded, which is how #take knows that the entry is
   * complete.
   */
  policyEndedAt?: number;
  shellEnv?: { readonly startedAt: number; readonly endedAt: number };
}

/**
 * Rounds first and then limits to 0 through the given maximum, so -3 becomes 0 and 12.6 becomes
 * 13.
 */
const clamp = (value: number, most: number) => Math.min(most, Math.max(0, Math.round(value)));
const milliseconds = (value: number) => clamp(value, DAY_MS);
const megabytes = (bytes: number) => clamp(bytes / MIB, MIB);

/**
 * Node reports microseconds for the whole process, so work of other calls running at the same time
 * is included.
 */
function cpuMs(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}

/** Models number their calls, so two chats may use the same call id at once. */
const keyOf = ({ sessionID, callID }: { readonly sessionID?: string; readonly callID?: string }) =>
  `${sessionID}/${callID}`;

/** Measures where the time of each tool call goes, and attaches that to its result. */
export class ToolStageTimings {
  readonly #now: Clock;
  readonly #calls = new BoundedMap<string, CallTimes>(MAX_CALLS);

  constructor(now: Clock = monotonicClock) {
    this.#now = now;
  }

  /** Counts the wait as the member's time, not the policy's own. */
  async approval(sessionID: string, callID: string, wait: () => Promise<void>): Promise<void> {
    const startedAt = this.#now();
    try {
      await wait();
    } finally {
      // Looked up after the wait, in a finally block, so a refused approval counts too. Several
      // approvals of one call add up.
      const call = this.#calls.get(keyOf({ sessionID, callID }));
      if (call) call.approvalMs += this.#now() - startedAt;
    }
  }

  around(hooks: Hooks): Hooks {
    return {
      ...hooks,
      'tool.execute.before': async (input, output) => {
        const call: CallTimes = { startedAt: this.#now(), cpuAt: cpuMs(), approvalMs: 0 };
        this.#calls.set(keyOf(input), call);
        try {
          await hooks['tool.execute.before']?.(input, output);
        } catch (error) {
          // A call that fails here would otherwise keep its place in the bounded map.
          this.#calls.delete(keyOf(input));
          throw error;
        }
        call.policyEndedAt = this.#now();
      },
      'shell.env': async (input, output) => {
        const startedAt = this.#now();
        await hooks['shell.env']?.(input, output);
        const call = this.#calls.get(keyOf(input));
        if (call) call.shellEnv = { startedAt, endedAt: this.#now() };
      },
      'tool.execute.after': async (input, result) => {
        // Taken before the inner hook runs, so that hook's own time is not counted as execution
        // and it already sees the stages in the metadata.
        const stages = this.#take(keyOf(input));
        if (stages) result.metadata = { ...result.metadata, [TOOL_STAGES_METADATA]: stages };
        await hooks['tool.execute.after']?.(input, result);
      },
    };
  }

  #take(key: string): StageRecord | undefined {
    const call = this.#calls.get(key);
    this.#calls.delete(key);
    // Covers both an unknown call and one whose before hook has not finished.
    if (call?.policyEndedAt === undefined) return undefined;
    // With a start at 0, policy end at 40, shell environment from 55 to 60 and this call at 200,
    // policyMs is 40, prepareMs 15, shellEnvMs 5 and executionMs 140. Without a shell environment,
    // executionMs would be 160.
    const { startedAt, policyEndedAt, shellEnv } = call;
    const { rss, heapUsed } = process.memoryUsage();
    return {
      version: 1,
      policyMs: milliseconds(policyEndedAt - startedAt),
      approvalMs: milliseconds(call.approvalMs),
      ...(shellEnv && {
        prepareMs: milliseconds(shellEnv.startedAt - policyEndedAt),
        shellEnvMs: milliseconds(shellEnv.endedAt - shellEnv.startedAt),
      }),
      executionMs: milliseconds(this.#now() - (shellEnv?.endedAt ?? policyEndedAt)),
      sidecarCpuMs: milliseconds(cpuMs() - call.cpuAt),
      sidecarRssMb: megabytes(rss),
      sidecarHeapMb: megabytes(heapUsed),
    };
  }
}
