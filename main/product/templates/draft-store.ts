import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { changesSince, isLongTemplate, withChanges } from '../../contracts/product-api/templates/changes.ts';
import type { WorkflowTemplateChanges } from '../../contracts/product-api/templates/editors.ts';
import {
  parseLocalTemplateChanges,
  type LocalTemplateChanges,
} from '../../contracts/product-api/templates/local-draft.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import {
  WORKFLOW_DRAFTS,
  type DeviceStateCodec,
  type DeviceStateRecord,
  type SqliteDeviceStateRepository,
} from '../../local-data/device-state.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { localDraftCodec, parseAcknowledgement, type LocalDraftRecord } from './draft-record.ts';

type Whole = DeviceStateRecord<LocalDraftRecord>;
/** The long drafts that were read or written last. */
export type RecentDrafts = RecentMap<Whole>;

/** How a long draft differs from what was written whole at `since`. */
interface LaterChanges extends LocalTemplateChanges, Pick<LocalDraftRecord, 'acknowledgement'> {
  readonly since: string;
  readonly base: WorkflowTemplateChanges;
}

export interface StoredDraft {
  readonly value: LocalDraftRecord;
  readonly whole: Whole;
}

const laterChangesCodec: DeviceStateCodec<LaterChanges> = {
  schemaVersion: 1,
  encode: (value) => value as unknown as JsonValue,
  decode(value) {
    const { since, base, acknowledgement, ...draft } = fieldsOf(value);
    return {
      since: String(since),
      base: parseLocalTemplateChanges({ changes: base }).changes,
      ...parseLocalTemplateChanges(draft),
      ...(acknowledgement !== undefined && { acknowledgement: parseAcknowledgement(acknowledgement) }),
    };
  },
};

/**
 * One record for each template. A long one takes seconds to write, and everybody else waits for the disk meanwhile: of its
 * later versions only the steps that changed are written, until they are many.
 */
export class DraftStore {
  readonly #state: SqliteDeviceStateRepository;
  readonly #scope: LocalDataScope;
  readonly #now: Clock;
  readonly #recent: RecentDrafts;

  constructor(
    state: SqliteDeviceStateRepository,
    scope: LocalDataScope,
    now: Clock,
    recent: RecentDrafts = new RecentMap(1),
  ) {
    this.#state = state;
    this.#scope = scope;
    this.#now = now;
    this.#recent = recent;
  }

  read(branchId: string): StoredDraft | null {
    const later = this.#state.get({ ...this.#laterAddress(branchId), codec: laterChangesCodec })?.value;
    const known = later && this.#recent.get(this.#recentKey(branchId));
    const isKnown = known !== undefined && known.updatedAt === later?.since;
    const whole = isKnown ? known : this.#state.get({ ...this.#address(branchId), codec: localDraftCodec });
    if (!whole) return null;
    if (later) this.#recent.touch(this.#recentKey(branchId), whole);
    // Builds that know nothing of the changes may have written the whole since.
    const value = later?.since === whole.updatedAt ? withLaterChanges(whole.value, later) : null;
    return { value: value ?? whole.value, whole };
  }

  /** Takes the place of what was found. False when that is gone by now, as after a purge. */
  replace(found: StoredDraft | null, value: LocalDraftRecord): boolean {
    const later = found && laterChanges(found.whole, value);
    return later ? this.#writeChanges(later) : this.#writeWhole(found, value);
  }

  delete(branchId: string): void {
    const { scope, namespace, key } = this.#address(branchId);
    this.#state.delete(scope, namespace, key);
    this.#deleteChanges(branchId);
  }

  #deleteChanges(branchId: string): void {
    const { scope, namespace, key } = this.#laterAddress(branchId);
    this.#state.delete(scope, namespace, key);
  }

  #writeWhole(found: StoredDraft | null, value: LocalDraftRecord): boolean {
    const { branchId } = value.base;
    const updatedAt = timestamp(this.#now);
    const record = { ...this.#address(branchId), codec: localDraftCodec, value, updatedAt };
    const whole = { ...record, schemaVersion: localDraftCodec.schemaVersion };
    const later = laterChanges(whole, value);
    const write = () => this.#state.replace(record, found?.whole.updatedAt ?? null);
    if (later === null) {
      return this.#state.transaction(() => {
        // With them, a thread that still holds the long draft before this one would take that for the newest.
        this.#deleteChanges(branchId);
        return write();
      });
    }
    if (!write()) return false;
    this.#recent.touch(this.#recentKey(branchId), whole);
    return this.#writeChanges(later);
  }

  #writeChanges(value: LaterChanges): boolean {
    const { branchId } = value.changes;
    return this.#state.transaction(() => {
      if (this.#state.lengthOf(this.#address(branchId)) === 0) return false;
      const address = this.#laterAddress(branchId);
      this.#state.set({ ...address, codec: laterChangesCodec, value, updatedAt: timestamp(this.#now) });
      return true;
    });
  }

  #recentKey(branchId: string): string {
    return `${this.#scope.accountId}:${this.#scope.organizationId}:${branchId}`;
  }

  #address(key: string) {
    const scope = { kind: 'organization', scope: this.#scope } as const;
    return { scope, namespace: WORKFLOW_DRAFTS.namespace, key };
  }

  #laterAddress(branchId: string) {
    return { ...this.#address(`${branchId}:changes`), namespace: WORKFLOW_DRAFTS.journal };
  }
}

/** Null when the draft is quick to write as a whole, or has changed too much. */
function laterChanges(
  { value: whole, updatedAt: since }: Whole,
  value: LocalDraftRecord,
): LaterChanges | null {
  if (![whole.base, whole.draft].some(isLongTemplate)) return null;
  const { base, draft, ...standing } = value;
  const later = {
    ...standing,
    since,
    base: changesSince(whole.base, base),
    changes: changesSince(whole.draft, draft),
  };
  return isLongTemplate({ nodes: [...later.base.nodes, ...later.changes.nodes] }) ? null : later;
}

function withLaterChanges(
  whole: LocalDraftRecord,
  { since: _since, base: baseChanges, changes, ...standing }: LaterChanges,
): LocalDraftRecord | null {
  const base = withChanges(whole.base, baseChanges);
  const draft = withChanges(whole.draft, changes);
  return base && draft && { ...standing, base, draft };
}
