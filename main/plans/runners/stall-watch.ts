/*
 * Wraps a turn sink so that silence can be noticed: each call on the wrapper restarts one timer
 * and is passed on to the given sink. The timer is armed only between `start` and `stop`, while no
 * tool is marked as running, in the agent or a subagent, and no question or authorization is open.
 * If it runs out, `onStall` is called once and `stalled()` stays true.
 */
import type { Scheduler } from '../../support/deadline.ts';
import type { PlanSubagentSink, PlanToolUpdate, PlanTurnSink } from './runner.ts';

export const PLAN_STALL_TIMEOUT_MS = 600_000;

interface PlanStallOptions {
  readonly scheduler: Scheduler;
  /** 0 never trips. */
  readonly timeoutMs: number;
  readonly onStall: () => void;
}

export interface PlanStallWatch {
  readonly sink: PlanTurnSink;
  start(): void;
  stop(): void;
  stalled(): boolean;
}

/** Trips once when the agent reports nothing although no tool runs and nobody waits for the member. */
export function watchPlanStall(
  sink: PlanTurnSink,
  { scheduler, timeoutMs, onStall }: PlanStallOptions,
): PlanStallWatch {
  const running = new Set<string>();
  let waits = 0;
  let started = false;
  let finished = false;
  let tripped = false;
  let cancel: (() => void) | undefined;

  // Each change of state ends here. The old timer goes first, so at most one is pending, and the
  // next one gets the full `timeoutMs`, not what was left.
  const rearm = () => {
    cancel?.();
    cancel = undefined;
    if (!started || finished || tripped || running.size > 0 || waits > 0 || timeoutMs <= 0) return;
    cancel = scheduler.schedule(timeoutMs, () => {
      if (finished || tripped) return;
      tripped = true;
      onStall();
    });
  };
  const activity =
    <Arguments extends unknown[], Result>(forward: (...values: Arguments) => Result) =>
    (...values: Arguments) => {
      rearm();
      return forward(...values);
    };
  const track = (key: string, { status }: PlanToolUpdate) => {
    if (status === 'running') running.add(key);
    else running.delete(key);
    rearm();
  };
  // A count rather than a flag, because requests can overlap: with two open, one answer leaves
  // `waits` at 1 and the timer off. The `finally` counts down on a rejection too.
  const waitFor = async <Result>(ask: () => Promise<Result>) => {
    waits += 1;
    rearm();
    try {
      return await ask();
    } finally {
      waits -= 1;
      rearm();
    }
  };
  // The prefix keeps equal call ids apart: tool `1` of subagent `a` is tracked as `a/1`, beside
  // the agent's own `1`.
  const watchSubagent = (prefix: string, subagent: PlanSubagentSink): PlanSubagentSink => ({
    text: activity((blockId, text) => subagent.text(blockId, text)),
    reasoning: activity((blockId, text, done) => subagent.reasoning(blockId, text, done)),
    tool(update) {
      track(prefix + update.callId, update);
      subagent.tool(update);
    },
    finish(status) {
      // A tool that the subagent never reported as ended would otherwise keep the timer off for
      // the rest of the turn. A Set allows deletion while it is iterated.
      for (const key of running) if (key.startsWith(prefix)) running.delete(key);
      rearm();
      subagent.finish(status);
    },
  });

  return {
    sink: {
      session: activity((id, model) => sink.session(id, model)),
      checkpoint: activity((checkpoint) => sink.checkpoint(checkpoint)),
      textDelta: activity((blockId, text) => sink.textDelta(blockId, text)),
      text: activity((blockId, text) => sink.text(blockId, text)),
      reasoning: activity((blockId, text, done) => sink.reasoning(blockId, text, done)),
      todos: activity((todos) => sink.todos(todos)),
      steered: activity((messageId) => sink.steered(messageId)),
      compacted: activity(() => sink.compacted()),
      retrying: activity(() => sink.retrying()),
      limit: activity((status) => sink.limit(status)),
      subagent: activity((callId, info) => watchSubagent(`${callId}/`, sink.subagent(callId, info))),
      tool(update) {
        track(update.callId, update);
        sink.tool(update);
      },
      question: (request, signal) => waitFor(() => sink.question(request, signal)),
      authorize: (request, signal) => waitFor(() => sink.authorize(request, signal)),
    },
    start() {
      started = true;
      rearm();
    },
    stop() {
      finished = true;
      rearm();
    },
    stalled: () => tripped,
  };
}
