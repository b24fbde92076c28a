/*
 * Loads and saves the state of the chat screens, with a revision check against lost updates.
 * Without a session id a request means the older whole record, with null the navigation, and with
 * an id that chat. Reading a partition first imports the older record if that has not happened
 * yet. A save reads, compares, writes and updates the queue index in one transaction, and
 * listeners are told only afterwards, from the entries before and after.
 */
import type { HarnessSessionId } from '../../contracts/harness/identifiers.ts';
import {
  EMPTY_UI_VALUE,
  HarnessSessionUiStateSchema,
  LoadHarnessSessionUiStateRequestSchema,
  SaveHarnessSessionUiStateRequestSchema,
  type HarnessSessionUiEntry,
  type HarnessSessionUiState,
  type HarnessSessionUiValue,
  type LoadHarnessSessionUiStateRequest,
  type SaveHarnessSessionUiStateRequest,
} from '../../contracts/harness/ui-state.ts';
import type { OrganizationId } from '../../contracts/values/identifiers.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { DeviceAccess, DeviceData } from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import { activeAccess, isSameId } from '../active-access.ts';
import { HarnessSessionUiStateError } from './error.ts';
import {
  importWholeRecord,
  indexQueuedWork,
  isPartitioned,
  partitionKey,
  queueIndex,
  uiRecords,
  WHOLE_RECORD_KEY,
} from './ui-records.ts';

const QUEUE_PAGE_SIZE = 100;

export interface QueuePauseChange {
  readonly sessionId: string;
  readonly paused: boolean;
  readonly queuedMessages: number;
}

const invalid = (options?: ErrorOptions) => new HarnessSessionUiStateError('invalid_state', options);

/** What the window needs to restore its chat screens: one record for the navigation, and one for each chat. */
export class DeviceStateHarnessSessionUiStateStore {
  /**
   * Carries no detail, so listeners have to load what they need.
   */
  readonly queueChanges = new ListenerSet<void>();
  /**
   * Fires only when the paused flag of a chat flips, not on every save of a paused chat.
   */
  readonly queuePauses = new ListenerSet<QueuePauseChange>();
  readonly #localData: DeviceData;

  constructor(localData: DeviceData) {
    this.#localData = localData;
  }

  async load(input: LoadHarnessSessionUiStateRequest): Promise<HarnessSessionUiState> {
    const { organizationId, sessionId, queueCursor } = LoadHarnessSessionUiStateRequestSchema.parse(input);
    const access = activeAccess(this.#localData, HarnessSessionUiStateError, organizationId);
    if (sessionId === undefined) return readWholeRecord(access);
    const state = readPartition(access, sessionId);
    // Only the navigation carries a page of chats with queued work.
    return sessionId === null ? { ...state, ...queuePage(access, queueCursor ?? null) } : state;
  }

  async save(input: SaveHarnessSessionUiStateRequest): Promise<HarnessSessionUiState> {
    const request = SaveHarnessSessionUiStateRequestSchema.parse(input);
    const access = activeAccess(this.#localData, HarnessSessionUiStateError, request.organizationId);
    const { sessionId, value } = request;
    if (sessionId === undefined) {
      // After the split, partition reads no longer look at the whole record, so a save there would
      // be lost without notice.
      if (isPartitioned(access)) throw invalid();
      return write(access, WHOLE_RECORD_KEY, readWholeRecord(access), request);
    }
    // A function, so that the same transaction can run with or without waiting for the disk.
    const store = () =>
      access.deviceState.transaction(() => {
        const current = readPartition(access, sessionId);
        // A chat's row keeps only its sessions. The other fields are reset, so navigation values
        // sent along with a chat are not stored twice.
        const own = sessionId === null ? value : { ...EMPTY_UI_VALUE, sessions: value.sessions };
        const state = write(access, partitionKey(sessionId), current, { ...request, value: own });
        // Comes after the write, so a revision conflict is reported first. The throw also undoes
        // that write, as both are in the transaction.
        if (!holdsOnly(value, sessionId)) throw invalid();
        // Without an entry the index row is removed.
        if (sessionId !== null) indexQueuedWork(access, sessionId, value.sessions[0], timestamp());
        return [current, state] as const;
      });
    // The prompt is sent right after this. The engine does not wait for the disk either when it stores it.
    const isSending = value.sessions[0]?.ordinarySend !== undefined;
    const [before, saved] = isSending ? access.deviceState.withoutSync(store) : store();
    // Outside the transaction, so nobody hears of a save that was rolled back.
    if (sessionId !== null) this.#announce(sessionId, before.value.sessions[0], saved.value.sessions[0]);
    return saved;
  }

  #announce(sessionId: string, before?: HarnessSessionUiEntry, after?: HarnessSessionUiEntry): void {
    if (queueSignature(before) !== queueSignature(after)) this.queueChanges.notify();
    // A missing entry counts as not paused. A new chat saved as paused with two follow-ups
    // announces true and 2; deleting it then announces false and 0.
    const paused = after?.queuePaused === true;
    if (paused === (before?.queuePaused === true)) return;
    this.queuePauses.notify({ sessionId, paused, queuedMessages: after?.followUps.length ?? 0 });
  }
}

function emptyState({ scope }: DeviceAccess): HarnessSessionUiState {
  const organizationId = scope.organizationId as OrganizationId;
  // A null revision means never stored. The first save must expect null and produces revision 1.
  return { schemaVersion: 1, organizationId, revision: null, updatedAt: null, value: EMPTY_UI_VALUE };
}

function readWholeRecord(access: DeviceAccess): HarnessSessionUiState {
  return uiRecords.get(access, WHOLE_RECORD_KEY) ?? emptyState(access);
}

function readPartition(access: DeviceAccess, sessionId: HarnessSessionId | null): HarnessSessionUiState {
  // Has to precede the lookup, or chats from the older record would seem empty. It means that a
  // load can write.
  importWholeRecord(access, timestamp());
  const state = uiRecords.find(access, partitionKey(sessionId), (cause) => {
    throw invalid({ cause });
  });
  if (state === null) return emptyState(access);
  // A row filed under the wrong chat or organization is refused rather than shown.
  if (!isSameId(state.organizationId, access.scope.organizationId) || !holdsOnly(state.value, sessionId)) {
    throw invalid();
  }
  return state;
}

function holdsOnly({ sessions }: HarnessSessionUiValue, sessionId: string | null): boolean {
  // An empty list passes for any id. For the navigation, where the id is null, it is the only list
  // that passes.
  return sessions.every((entry) => entry.sessionId === sessionId);
}

function write(
  access: DeviceAccess,
  key: string,
  { revision }: HarnessSessionUiState,
  { expectedRevision, value }: SaveHarnessSessionUiStateRequest,
): HarnessSessionUiState {
  // If two windows both loaded revision 4, the first save makes it 5, and the second, still
  // expecting 4, gets a conflict instead of overwriting the first.
  if (expectedRevision !== revision) throw new HarnessSessionUiStateError('conflict');
  const updatedAt = timestamp();
  // The organization id comes from the open scope, not from the request.
  const next = { ...emptyState(access), revision: (revision ?? 0) + 1, updatedAt, value };
  // Parsed before it is stored, so an invalid value throws and the old row stays.
  const state = HarnessSessionUiStateSchema.parse(next);
  uiRecords.set(access, key, state, updatedAt);
  return state;
}

function queuePage(access: DeviceAccess, after: string | null) {
  // A full page of 100 returns its last key as the cursor for the next one. A shorter page returns
  // null, which ends the listing.
  const keys = queueIndex.keyPage(access, after, QUEUE_PAGE_SIZE);
  return {
    queuedSessionIds: keys.flatMap((key) => queueIndex.find(access, key) ?? []),
    queueCursor: keys[QUEUE_PAGE_SIZE - 1] ?? null,
  };
}

/** What tells one queue from another; the texts of its prompts do not. */
function queueSignature(entry: HarnessSessionUiEntry | undefined): string {
  if (entry === undefined) return '';
  const { queuePaused, ordinarySend, followUps } = entry;
  // The delivery state is included, so a prompt that moves on counts as a change even if the queue
  // keeps its length.
  const queued = followUps.map(({ id, messageId, deliveryState }) => [id, messageId, deliveryState]);
  return JSON.stringify([queuePaused, ordinarySend?.messageId, ordinarySend?.deliveryState, queued]);
}
