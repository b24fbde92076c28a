/** What the harness keeps of each chat on this device. Ids reach namespaces and keys only as digests. */
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { ToolDescriptorSchema, type ToolDescriptor } from '../contracts/harness/tool-descriptor.ts';
import { AccountingEntrySchema, type AccountingEntry } from '../contracts/harness/usage.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
  type DeviceData,
} from '../local-data/device-records.ts';
import type { DeviceStateCodec } from '../local-data/device-state.ts';
import { storeIfRoom } from '../local-data/sqlite.ts';
import { timestamp } from '../support/clock.ts';
import { sha256 } from '../support/digest.ts';
import type { AccountingStore, ToolDisplayHistory } from './ports.ts';

const DESCRIPTOR_CODEC = firstVersionCodec(ToolDescriptorSchema, 'Unsupported tool display history version.');
const ENTRY_CODEC = firstVersionCodec(AccountingEntrySchema, 'Unsupported accounting history version.');

/** Keeps a past tool call's name and icon after its connector has changed or gone. */
export class DeviceStateToolDisplayHistory implements ToolDisplayHistory {
  /**
   * Held as the live object, not as a copy of its access, so each call sees the member who is
   * signed in at that moment.
   */
  readonly #data: DeviceData;
  readonly #scope: LocalDataScope;

  constructor(data: DeviceData, organizationId: string) {
    this.#data = data;
    this.#scope = openScope(data, organizationId, 'Tool history is unavailable for this organization.');
  }

  resolve(call: Parameters<ToolDisplayHistory['resolve']>[0]): ToolDescriptor | null {
    const access = this.#access(call.organizationId);
    const records = chatRecords('tool-history', call.sessionId, DESCRIPTOR_CODEC);
    // Hashing the JSON array keeps the parts apart: `a` with `bc` and `ab` with `c` would be the
    // same text if merely joined.
    const key = sha256(JSON.stringify([call.partId, call.callId, call.toolName]));
    // A label that another version wrote counts as missing, and stays for that version.
    let isUnreadable = false;
    const remembered = records.find(access, key, () => (isUnreadable = true));
    // A remembered label wins over the current one. An unreadable one returns the current
    // descriptor without writing, which leaves the stored row as it is, and with no descriptor
    // there is nothing to store.
    if (remembered || isUnreadable || !call.descriptor) return remembered ?? call.descriptor;
    // Validated outside `storeIfRoom`, so a malformed descriptor throws here and is not mistaken
    // for a storage problem.
    const descriptor = ToolDescriptorSchema.parse(call.descriptor);
    // An agent's next step would wait for the disk with each of its calls.
    storeIfRoom(() =>
      access.deviceState.withoutSync(() => records.set(access, key, descriptor, timestamp())),
    );
    return call.descriptor;
  }

  deleteSession({ organizationId, sessionId }: Parameters<ToolDisplayHistory['deleteSession']>[0]): void {
    clear(this.#access(organizationId), chatRecords('tool-history', sessionId, DESCRIPTOR_CODEC));
  }

  #access(organizationId: string): DeviceAccess {
    // A call for another organization gets a null scope, so `accessTo` refuses it with the same
    // error as a changed account.
    const scope = organizationId === this.#scope.organizationId ? this.#scope : null;
    return accessTo(this.#data, scope, 'The tool history account or organization changed.');
  }
}

/**
 * Accounting calls name no organization, so the scope taken at construction is compared with the
 * current access on each of them. Keys are hashed before they are stored, so entries can be found
 * again only by their exact chat and key.
 */
export class DeviceStateAccountingStore implements AccountingStore {
  readonly #data: DeviceData;
  readonly #scope: LocalDataScope;

  constructor(data: DeviceData, organizationId: string) {
    this.#data = data;
    this.#scope = openScope(data, organizationId, 'Accounting is unavailable for this organization.');
  }

  transaction<Value>(operation: () => Value): Value {
    // Access is checked before the operation starts, and the store's own methods check it again
    // inside. The operation has to finish synchronously, because the transaction ends when it
    // returns.
    const { deviceState } = this.#access();
    // A chat's next prompt counts its whole history again.
    return deviceState.withoutSync(() => deviceState.transaction(operation));
  }

  get(sessionId: string, key: string): AccountingEntry | null {
    return chatRecords('accounting', sessionId, ENTRY_CODEC).get(this.#access(), sha256(key));
  }

  set(sessionId: string, key: string, entry: AccountingEntry): void {
    const records = chatRecords('accounting', sessionId, ENTRY_CODEC);
    // The entry is parsed before it is written, so an invalid one throws and leaves the stored
    // value alone.
    records.set(this.#access(), sha256(key), AccountingEntrySchema.parse(entry), timestamp());
  }

  clear(sessionId: string): void {
    clear(this.#access(), chatRecords('accounting', sessionId, ENTRY_CODEC));
  }

  #access(): DeviceAccess {
    return accessTo(this.#data, this.#scope, 'The accounting account or organization changed.');
  }
}

/**
 * Fixes the scope for a store's lifetime. Missing access fails the comparison too, so no store can
 * be built while nobody has access.
 */
function openScope({ access }: DeviceData, organizationId: string, refusal: string): LocalDataScope {
  if (access?.scope.organizationId !== organizationId) throw new Error(refusal);
  return access.scope;
}

function accessTo({ access }: DeviceData, scope: LocalDataScope | null, refusal: string): DeviceAccess {
  // Compares the whole scope, not just the organization, so a store built for one account stops
  // working once another takes its place.
  if (!access || !scopesEqual(access.scope, scope)) throw new Error(refusal);
  return access;
}

function chatRecords<Value>(kind: string, sessionId: string, codec: DeviceStateCodec<Value>) {
  // The kind keeps labels and accounting of the same chat in separate namespaces. The digest is
  // shortened to 48 characters, and changing that length would orphan the rows already stored.
  return new OrganizationRecords(`${kind}-${sha256(sessionId).slice(0, 48)}`, codec);
}

function clear<Value>(access: DeviceAccess, records: OrganizationRecords<Value>): void {
  // One transaction makes the clearing all or nothing, so a failure halfway leaves the chat's
  // records complete.
  access.deviceState.transaction(() => {
    for (const key of records.keys(access)) records.delete(access, key);
  });
}
