/*
 * Stores a copy of a sent prompt for each pair of chat and message, among the records of the open
 * organization. `save` and `get` reach a row by a key hashed from both ids, so saving again for
 * the same message lands on the same row. The key does not reveal its chat, which is why
 * `deleteSession` walks all rows and reads the owner from each.
 */
import { z } from 'zod';
import { HarnessPromptSnapshotSchema, type HarnessPromptSnapshot } from '../../contracts/harness/prompts.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceData,
  type UnreadableRecordListener,
} from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';
import { activeAccess, isSameId } from '../active-access.ts';
import { HarnessSessionUiStateError } from './error.ts';

const NAMESPACE = 'harness-prompt-snapshots';
const UNSUPPORTED = 'Unsupported prompt snapshot state.';

const snapshots = new OrganizationRecords(
  NAMESPACE,
  firstVersionCodec(
    z.object({ organizationId: z.string(), snapshot: HarnessPromptSnapshotSchema }),
    UNSUPPORTED,
  ),
);

/** Deleting a chat looks at every row, and needs only to know whose it is. */
const owners = new OrganizationRecords(
  NAMESPACE,
  firstVersionCodec(z.object({ snapshot: z.object({ sessionId: z.string() }) }), UNSUPPORTED),
);

interface Chat {
  readonly organizationId: string;
  readonly sessionId: string;
}

/** A copy of each sent prompt, from which the window fills the composer again. */
export class DeviceStateHarnessPromptSnapshotStore {
  readonly #localData: DeviceData;
  readonly #onUnreadable: UnreadableRecordListener | undefined;

  constructor(localData: DeviceData, onUnreadable?: UnreadableRecordListener) {
    this.#localData = localData;
    this.#onUnreadable = onUnreadable;
  }

  async save(input: HarnessPromptSnapshot): Promise<void> {
    // Parsed before access is asked for, so a malformed prompt throws the schema's own error and
    // not a `HarnessSessionUiStateError`.
    const snapshot = HarnessPromptSnapshotSchema.parse(input);
    const access = activeAccess(this.#localData, HarnessSessionUiStateError);
    const { organizationId } = access.scope;
    // The organization goes into the row as well, so that `get` can compare it with the one
    // requested.
    const row = { organizationId, snapshot };
    // The agent starts at this moment. The engine stores the prompt itself without waiting for the disk, too.
    access.deviceState.withoutSync(() => snapshots.set(access, snapshotKey(snapshot), row, timestamp()));
  }

  async get(request: Chat & { readonly messageId: string }): Promise<HarnessPromptSnapshot | null> {
    const access = activeAccess(this.#localData, HarnessSessionUiStateError, request.organizationId);
    const row = snapshots.find(access, snapshotKey(request), this.#onUnreadable);
    if (row === null) return null;
    if (!isSameId(row.organizationId, request.organizationId)) {
      throw new HarnessSessionUiStateError('permission_denied');
    }
    // Compares the row's own ids with the requested ones by way of the same hash. A row filed
    // under the wrong key throws and is not handed out.
    if (snapshotKey(row.snapshot) !== snapshotKey(request))
      throw new HarnessSessionUiStateError('invalid_state');
    return row.snapshot;
  }

  async deleteSession({ organizationId, sessionId }: Chat): Promise<void> {
    const access = activeAccess(this.#localData, HarnessSessionUiStateError, organizationId);
    for (const key of owners.keys(access)) {
      // A row that cannot be read yields undefined here, matches no chat and stays where it is.
      if (owners.find(access, key, this.#onUnreadable)?.snapshot.sessionId === sessionId) {
        snapshots.delete(access, key);
      }
    }
  }
}

function snapshotKey({ sessionId, messageId }: { sessionId: string; messageId: string }): string {
  // The NUL keeps the ids apart: without it, `a` with `bc` and `ab` with `c` would give the same
  // key.
  return `prompt_${sha256(`ostrel-harness-prompt\0${sessionId}\0${messageId}`)}`;
}
