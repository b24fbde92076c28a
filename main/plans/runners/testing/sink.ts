/*
 * Records what a runner reports, as one list of events in the order of the calls. `seen` and
 * `cards` are computed from that list when called, so they also cover later events. `cards` keeps
 * the latest update of each call id, in the order in which the ids first appeared.
 */
import type { PlanSubagentSink, PlanToolUpdate, PlanTurnSink } from '../runner.ts';

/**
 * An update is kept as `['tool', update]`. A call without arguments leaves only its name, which
 * `seen` then returns as the last value.
 */
type Event = readonly [name: string, ...values: unknown[]];

/** A sink that keeps every call, allows everything and rejects questions, unless `answers` says otherwise. */
export function recordingSink(answers: Partial<Pick<PlanTurnSink, 'authorize' | 'question'>> = {}) {
  const events: Event[] = [];
  const record =
    (name: string) =>
    (...values: unknown[]) =>
      void events.push([name, ...values]);
  const subagent: PlanSubagentSink = {
    text: record('subagent.text'),
    reasoning: record('subagent.reasoning'),
    tool: record('subagent.tool'),
    finish: record('subagent.finish'),
  };
  const sink: PlanTurnSink = {
    session: record('session'),
    checkpoint: record('checkpoint'),
    textDelta: record('textDelta'),
    text: record('text'),
    reasoning: record('reasoning'),
    tool: record('tool'),
    todos: record('todos'),
    steered: record('steered'),
    compacted: record('compacted'),
    retrying: record('retrying'),
    limit: record('limit'),
    // All subagents share one recorder, so their later events do not carry this `callId`.
    subagent(callId, info) {
      record('subagent')(callId, info);
      return subagent;
    },
    async question(request, signal) {
      // The signal is left out, so that the request is the last value, the one `seen` picks.
      record('question')(request);
      return answers.question?.(request, signal) ?? null;
    },
    async authorize(request, signal) {
      record('authorize')(request);
      return answers.authorize?.(request, signal) ?? { allowed: true };
    },
  };
  /** The last argument of each call of that name. */
  const seen = (name: string) => events.filter(([own]) => own === name).map((event) => event.at(-1));
  /** The final state of each tool card. */
  const cards = () => [
    ...new Map((seen('tool') as PlanToolUpdate[]).map((card) => [card.callId, card])).values(),
  ];
  return { sink, events, seen, cards };
}
