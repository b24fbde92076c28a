// A plan chat as it is stored. Records are shared with the store's cache, so every change builds a new one.
import type { EngineToolPart } from '../../contracts/engine/parts.ts';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import type { TransportMessage, TransportPart, TransportTodoItem } from '../../harness/engine-transport.ts';
import type { SnapshotStep } from '../../support/snapshots/restore-files.ts';
import type { PlanCarriedMessage } from '../runners/runner.ts';

/** A tool call is kept in the engine's own form, so that it shows exactly like one of the engine's. */
export interface RawToolPart {
  readonly type: 'raw-tool';
  readonly raw: EngineToolPart;
}

export type StoredPart =
  | Extract<TransportPart, { type: 'text' | 'reasoning' | 'file' | 'compaction' }>
  | RawToolPart;

export interface StoredMessage extends Omit<TransportMessage, 'parts'> {
  readonly parts: readonly StoredPart[];
}

/** A place in the agent's conversation from which a copy can be continued. */
export interface ResumePoint {
  readonly vendorSessionId: string;
  readonly checkpoint: string;
}

/** One for each member message that started or steered a turn. */
export interface TurnEntry {
  readonly messageId: string;
  /** With `checkpoint`, where the conversation stood once the message was answered. */
  readonly vendorSessionId: string | null;
  readonly checkpoint: string | null;
  /** The chat's folder before the message was answered, or with what others have done to it meanwhile. */
  readonly snapshot?: string | null;
  /** The folder once it was answered. Missing where no tool ran, or the end was not seen. */
  readonly endSnapshot?: string | null;
  readonly steered?: true;
  /** Where the conversation stood just before a steered message was answered. */
  readonly before?: ResumePoint | null;
}

export interface PlanSessionRecord {
  readonly schemaVersion: 2;
  readonly sessionId: string;
  readonly cli: PlanCliId;
  readonly providerId: string;
  /** The agent's conversation that the next turn continues. */
  readonly vendorSessionId: string | null;
  readonly contextWindow: number | null;
  readonly messages: readonly StoredMessage[];
  readonly todos: readonly TransportTodoItem[];
  readonly todoRevision: number;
  readonly turns: readonly TurnEntry[];
  /** This message and all after it are hidden. */
  readonly revertedMessageId: string | null;
  /** The folder as it was before the first rewind. */
  readonly revertSnapshot: string | null;
  /** What the rewinds that stand did to the folder, oldest first. */
  readonly revertSteps?: readonly SnapshotStep[] | undefined;
  /** When set, the next turn continues a copy of that conversation instead. */
  readonly resumeAt: ResumePoint | null;
  /** Exchanges that this copy lacks. */
  readonly carry: readonly PlanCarriedMessage[] | null;
  /** The running total of the agent's session, in US dollars. */
  readonly vendorCost: { readonly sessionId: string; readonly total: number } | null;
}

export function emptyRecord(sessionId: string, cli: PlanCliId, providerId: string): PlanSessionRecord {
  return {
    schemaVersion: 2,
    sessionId,
    cli,
    providerId,
    vendorSessionId: null,
    contextWindow: null,
    messages: [],
    todos: [],
    todoRevision: 0,
    turns: [],
    revertedMessageId: null,
    revertSnapshot: null,
    resumeAt: null,
    carry: null,
    vendorCost: null,
  };
}

/** Replaces the messages that have the same ids, and appends the others. */
export function withMessages(
  record: PlanSessionRecord,
  messages: readonly StoredMessage[],
): PlanSessionRecord {
  const byId = new Map([...record.messages, ...messages].map((message) => [message.id, message]));
  return { ...record, messages: [...byId.values()] };
}

/** Adds a member message with its turn entry, and whatever follows it. */
export function withTurn(
  record: PlanSessionRecord,
  turn: TurnEntry,
  messages: readonly StoredMessage[],
): PlanSessionRecord {
  return { ...withMessages(record, messages), turns: [...record.turns, turn] };
}

export function withTurnFields(
  record: PlanSessionRecord,
  messageId: string,
  fields: Partial<TurnEntry>,
): PlanSessionRecord {
  const turns = record.turns.map((turn) => (turn.messageId === messageId ? { ...turn, ...fields } : turn));
  return { ...record, turns };
}
