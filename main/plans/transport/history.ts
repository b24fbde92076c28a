// Rewind, restore and fork: what they do to a chat's record and files, and where its next turn goes on.
import { OpenCodeHarnessError, OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import type { SnapshotStep } from '../../support/snapshots/restore-files.ts';
import { bringBackFiles, rewindFiles, rewindSteps, type ChatFiles } from '../../support/snapshots/rewind.ts';
import {
  emptyRecord,
  type PlanSessionRecord,
  type ResumePoint,
  type StoredMessage,
  type TurnEntry,
} from '../records/record.ts';
import type { PlanContext } from './context.ts';
import { copyMessage, newId } from './messages.ts';
import { carriedMessages } from './transcript.ts';

/**
 * Clears the three fields of a rewind together, since a snapshot or steps without their message
 * would describe a rewind that is no longer in force.
 */
const NOT_REVERTED = { revertedMessageId: null, revertSnapshot: null, revertSteps: [] } as const;

/**
 * `resumeAt` is a point in the vendor's own conversation, null to begin a new one; `carry` is
 * earlier talk to hand over as text.
 */
type Continuation = Pick<PlanSessionRecord, 'resumeAt' | 'carry'>;

/**
 * Only hides the messages from this one on and takes the files back; `commitRevert` deletes them
 * later, so `unrevert` can still undo it. The message must have begun a turn. A steered one also
 * needs a resume point just before it, except with Codex, where `codexCut` goes back to before the
 * whole turn.
 */
export async function revert(context: PlanContext, sessionId: string, messageId: string): Promise<void> {
  const record = await context.records.get(sessionId);
  const turn = record?.turns.find((entry) => entry.messageId === messageId);
  if (!record || !turn || (turn.steered && !turn.before && record.cli !== 'codex')) {
    throw new OpenCodeHarnessError('plan_unsupported');
  }
  await rewindFiles(
    filesOf(context, sessionId),
    turnSteps(record, turn),
    { snapshot: record.revertSnapshot, steps: revertSteps(record) },
    ({ snapshot = null, steps }) =>
      context.records.update(sessionId, (stored) => ({
        ...stored,
        revertedMessageId: messageId,
        revertSnapshot: snapshot,
        revertSteps: steps,
      })),
    context.options.onUsageError,
  );
}

/**
 * Brings the files back before it clears the mark. If that fails, the cause is reported, the
 * caller gets `conflict`, and the record stays rewound for another try.
 */
export async function unrevert(context: PlanContext, sessionId: string): Promise<void> {
  const record = await context.records.get(sessionId);
  await bringBackFiles(filesOf(context, sessionId), record ? revertSteps(record) : []).catch(
    (error: unknown) => {
      context.options.onUsageError(error);
      throw new OpenCodeHarnessError('conflict');
    },
  );
  await context.records.update(sessionId, (stored) => ({ ...stored, ...NOT_REVERTED }));
}

/** What the chat's turns did to the folder, from this one on. */
function turnSteps({ turns }: PlanSessionRecord, first: TurnEntry): SnapshotStep[] {
  // `first` must be the very object from `turns`: for another one `indexOf` gives -1, and the
  // slice would hold just the last turn. A turn that lacks either snapshot adds no step.
  return turns
    .slice(turns.indexOf(first))
    .flatMap(({ snapshot: before, endSnapshot: after }) => (before && after ? [{ before, after }] : []));
}

function revertSteps(record: PlanSessionRecord): readonly SnapshotStep[] {
  const { revertSnapshot: snapshot, revertSteps: steps, revertedMessageId, turns } = record;
  // The snapshot from the start of the turn that the chat is rewound to now; undefined when no
  // rewind is in force.
  const target = turns.find(({ messageId }) => messageId === revertedMessageId)?.snapshot;
  return rewindSteps({ snapshot, steps }, target);
}

function filesOf({ options: { snapshots } }: PlanContext, sessionId: string): ChatFiles {
  return {
    track: () => snapshots.track(sessionId),
    restore: (range) => snapshots.restore(sessionId, range),
  };
}

/** Drops the hidden messages for good. Returns the record that the next turn starts from. */
export async function commitRevert(
  context: PlanContext,
  record: PlanSessionRecord,
): Promise<PlanSessionRecord> {
  const { sessionId, revertedMessageId } = record;
  if (revertedMessageId === null) return record;
  // Both lists are cut at the same message, so the kept turns stay the leading ones of the record,
  // as `continuation` requires.
  const messages = visibleMessages(record);
  const turns = takeUntil(record.turns, ({ messageId }) => messageId === revertedMessageId);
  const next = continuation(record, messages, turns);
  // Without a resume point the vendor session is dropped too, or the next turn would continue a
  // conversation that still holds the removed messages.
  const committed: PlanSessionRecord = {
    ...record,
    ...next,
    messages,
    turns,
    ...NOT_REVERTED,
    vendorSessionId: next.resumeAt ? record.vendorSessionId : null,
  };
  // Stored before the events go out, so a listener that reads the chat on an event no longer finds
  // the messages.
  await context.records.update(sessionId, () => committed);
  // The visible messages are a leading part of the list, so those from their count onward are the
  // hidden ones.
  for (const { id: messageId } of record.messages.slice(messages.length)) {
    context.emit({ type: 'message.removed', sessionId, messageId });
  }
  return committed;
}

/** Copies what a chat shows, through a reply or up to a member's message as the engine does; null for all. */
export async function fork(
  context: PlanContext,
  sourceId: string,
  sessionId: string,
  messageId: string | null,
) {
  const source = await context.records.settled(sourceId);
  // For null this finds the last message, or -1 in an empty chat, which can still be copied. A
  // missing chat also gives -1 and is refused below.
  const last = source?.messages.findLastIndex(({ id }) => messageId === null || id === messageId) ?? -1;
  if (!source || (last < 0 && messageId !== null)) throw new OpenCodeTransportError('not_found');
  const isPrompt = messageId !== null && source.messages[last]?.role === 'user';
  // Among one, reply, two, reply, the prompt "two" at index 2 and the reply before it at index 1
  // both keep the first two messages. An end inside the hidden part keeps just what is visible.
  const messages = visibleMessages(source).slice(0, isPrompt ? last : last + 1);
  const ids = new Map(messages.map(({ id }) => [id, newId('msg')]));
  const copyOf = (id: string) => ids.get(id) ?? id;
  const turns = source.turns.filter((turn) => ids.has(turn.messageId));
  // Needs the original ids, because turns find their messages by them; the new ids are put in only
  // when the record is created.
  const next = continuation(source, messages, turns);
  await context.records.create({
    ...emptyRecord(sessionId, source.cli, source.providerId),
    ...next,
    vendorSessionId: next.resumeAt?.vendorSessionId ?? null,
    contextWindow: source.contextWindow,
    messages: messages.map((message) => {
      const parentMessageId = message.parentMessageId && copyOf(message.parentMessageId);
      return copyMessage(message, { id: copyOf(message.id), sessionId, parentMessageId });
    }),
    turns: turns.map((turn) => ({ ...turn, messageId: copyOf(turn.messageId) })),
  });
}

/** Where the agent's conversation goes on when only these first messages and turns of a record are kept. */
function continuation(
  record: PlanSessionRecord,
  messages: readonly StoredMessage[],
  turns: readonly TurnEntry[],
): Continuation {
  // `turns` must be the leading entries of the record's turns, since its length serves as the
  // index of the first one cut off. Undefined when none is cut.
  const firstCutOff = record.turns[turns.length];
  if (record.cli === 'codex' && firstCutOff?.steered) return codexCut(messages, turns);
  // The point noted just before the first lost turn is the closest one; otherwise the newest
  // checkpoint among the kept turns serves.
  return { resumeAt: firstCutOff?.before ?? lastResumePoint(turns), carry: null };
}

/** Codex copies only whole turns: a cut inside one goes on before it, and carries the kept part along as text. */
function codexCut(messages: readonly StoredMessage[], turns: readonly TurnEntry[]): Continuation {
  // The kept turn that opened the agent's run. With "three" steered into "two" and cut off, this
  // is "two": the carried text starts at "two", and the agent resumes after "one".
  const origin = turns.findLastIndex(({ steered }) => !steered);
  const start = messages.findIndex(({ id }) => id === turns[origin]?.messageId);
  const carry = carriedMessages(messages.slice(Math.max(start, 0)));
  return {
    resumeAt: lastResumePoint(turns.slice(0, Math.max(origin, 0))),
    carry: carry.length > 0 ? carry : null,
  };
}

function lastResumePoint(turns: readonly TurnEntry[]): ResumePoint | null {
  // Goes from the newest turn backwards and passes over those without a checkpoint, such as one
  // that did not get far enough to have it.
  for (const { vendorSessionId, checkpoint } of turns.toReversed()) {
    if (vendorSessionId && checkpoint) return { vendorSessionId, checkpoint };
  }
  return null;
}

/** Without those that a rewind has hidden. */
function visibleMessages({ messages, revertedMessageId }: PlanSessionRecord): readonly StoredMessage[] {
  // Without a rewind the id is null, which matches no message, so all are visible.
  return takeUntil(messages, ({ id }) => id === revertedMessageId);
}

function takeUntil<Item>(items: readonly Item[], isEnd: (item: Item) => boolean): readonly Item[] {
  const end = items.findIndex(isEnd);
  return end < 0 ? items : items.slice(0, end);
}
