// The two calls to an agent outside a turn: a new chat's title, and a compaction.
import { OpenCodeHarnessError, OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { withMessages, type PlanSessionRecord } from '../records/record.ts';
import type { PlanCallUsage, PlanCallInput, PlanTurnRunner } from '../runners/runner.ts';
import type { PlanContext } from './context.ts';
import { memberMessage, newId, timeAfter } from './messages.ts';
import type { PlanChat } from './options.ts';
import { recordUsage } from './usage.ts';

const TITLE_DEADLINE_MS = 120_000;
const COMPACT_DEADLINE_MS = 600_000;
const COMPACTION_PROMPT =
  "You are Ostrel's assistant. Compact this conversation so the work can continue from the summary.";

type SideCall = PlanCallInput & { signal: AbortSignal; onUsage: (usage: PlanCallUsage) => void };

/** Never rejects: without a title the chat keeps its first line. */
export async function writeTitle(
  context: PlanContext,
  chat: PlanChat,
  prompt: { readonly text: string; readonly model: string },
  stop: AbortSignal,
): Promise<void> {
  // Aborts at the deadline or when `stop` does, whichever is first.
  const signal = deadlineSignal(TITLE_DEADLINE_MS, [stop]);
  const title = await callAgent(context, chat, signal, (runner, call) =>
    runner.title({ ...call, ...prompt }),
  ).catch(() => null);
  // A title that arrives after the abort is dropped. The replacement is not awaited, which is
  // harmless because it never rejects.
  if (title && !signal.aborted) void context.titles.replace(chat.sessionId, title);
}

/** Returns once the compaction has begun; an event tells how it ended. */
export async function startCompaction(context: PlanContext, sessionId: string): Promise<void> {
  const { records, work, options } = context;
  const record = await records.get(sessionId);
  // Checked after the read and not before: nothing is awaited between this line and the start of
  // the work, so no other work can begin on the chat in between.
  if (work.isBusy(sessionId)) throw new OpenCodeHarnessError('conflict');
  if (!record) throw new OpenCodeTransportError('not_found');
  const end = (completed: boolean) =>
    context.emit({
      type: 'compaction.updated',
      sessionId,
      state: completed ? 'completed' : 'failed',
      automatic: false,
      error: completed ? null : 'The conversation could not be compacted.',
    });
  // Not awaited, so the caller gets errors from the checks above but none from the compaction
  // itself.
  work
    .run(sessionId, async ({ abort }) => {
      const signal = deadlineSignal(COMPACT_DEADLINE_MS, [abort.signal]);
      // A failed call to the agent just counts as not completed. A marker that cannot be written
      // goes to the catch below, which reports the error and ends the compaction as failed.
      const completed = await compact(context, record, signal).catch(() => false);
      if (completed) await appendMarker(context, record);
      end(completed);
    })
    .catch((error: unknown) => {
      options.onUsageError(error);
      end(false);
    });
}

async function compact(
  context: PlanContext,
  record: PlanSessionRecord,
  signal: AbortSignal,
): Promise<boolean> {
  // True without any call still lets the caller append the marker and report the compaction as
  // completed.
  const { vendorSessionId, resumeAt, messages } = record;
  // The next turn starts a new conversation or a copy anyway.
  if (vendorSessionId === null || resumeAt) return true;
  // Messages that name no model are passed over, among them the markers of earlier compactions.
  const modelId = messages.findLast((message) => message.role === 'user' && message.modelId)?.modelId;
  const model = modelId ? context.upstreamModel(modelId) : null;
  const { completed } = await callAgent(context, record, signal, (runner, call) =>
    runner.compact({ ...call, model, vendorSessionId, systemPrompt: COMPACTION_PROMPT }),
  );
  return completed;
}

async function appendMarker(context: PlanContext, { sessionId, providerId, messages }: PlanSessionRecord) {
  const parts = [{ type: 'compaction', id: newId('prt'), automatic: false }] as const;
  const marker = memberMessage(
    { id: newId('msg'), sessionId, parts, agentName: null, providerId, modelId: null },
    timeAfter(messages, context.now()),
  );
  // The marker is added to the record as it stands now; the copy read before the agent ran serves
  // only for its ids and time. The message is announced after the write, so a failed write shows
  // no marker.
  await context.records.update(sessionId, (record) => withMessages(record, [marker]));
  context.emitMessage(marker);
}

async function callAgent<Value>(
  context: PlanContext,
  { sessionId, cli }: PlanChat,
  signal: AbortSignal,
  call: (runner: PlanTurnRunner, input: SideCall) => Promise<Value>,
): Promise<Value> {
  const chat = { sessionId, cli };
  // The release is kept back from the runner and called here once, whether the call succeeds or
  // throws.
  const { release, ...prepared } = await context.options.prepareCall(chat, signal);
  const startedAtMs = context.now();
  const onUsage = (usage: PlanCallUsage) => recordUsage(context, chat, startedAtMs, usage);
  try {
    // The await matters: without it, the finally block would release the prepared call while the
    // agent is still using it.
    return await call(context.options.runners[cli], { ...prepared, signal, onUsage });
  } finally {
    // A failed release must not replace the result or the error of the call.
    await release().catch(() => undefined);
  }
}
