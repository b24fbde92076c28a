/*
 * Reports connector statuses and tool calls to the cloud and turns failed deliveries into
 * `onError` calls. A status is sent at once and remembered, so that a repetition is skipped. Tool
 * calls enter a bounded queue in memory, which a single shared drain empties in batches of one
 * organization, for the signed-in user only. Events leave the queue when they are delivered or
 * refused for good; after other failures they wait for the next tool call, as no timer retries
 * them.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import {
  LOCAL_TOOL_CALL_MAX_EVENTS,
  type LocalConnectorsRepository,
  type LocalConnectorStatus,
  type LocalToolCallEvent,
} from '../../repositories/local-connectors.ts';
import { accountPrefix, connectorKey, type CredentialScope } from './scope.ts';

const MAX_PENDING_EVENTS = 500;

interface ReporterOptions {
  readonly cloud: Pick<LocalConnectorsRepository, 'recordToolCalls' | 'reportStatus'>;
  readonly deviceId: (scope: CredentialScope) => string;
  /**
   * Null means that no pending event matches, so the queue rests.
   */
  readonly currentUserId: () => string | null;
  readonly onError: (operation: 'status' | 'usage', error: unknown) => void;
}

interface PendingEvent extends CredentialScope {
  readonly event: LocalToolCallEvent;
}

/** Tells the cloud how local connectors fare on this computer. Nothing here ever rejects. */
export class LocalConnectorReporter {
  readonly #options: ReporterOptions;
  /**
   * From connector key to the last "revision:status" sent or being sent, for example
   * "3:reachable".
   */
  readonly #statuses = new Map<string, string>();
  /** Oldest first. */
  readonly #pending = new Set<PendingEvent>();
  /**
   * Set while a drain is running. Calls made meanwhile share it, so no two drains send the same
   * events.
   */
  #drain: Promise<void> | undefined;

  constructor(options: ReporterOptions) {
    this.#options = options;
  }

  /** Sends only what changed. */
  async status(
    scope: CredentialScope,
    serverId: string,
    serverRevision: number,
    status: LocalConnectorStatus,
  ): Promise<void> {
    const { cloud, deviceId, onError } = this.#options;
    const key = connectorKey(scope, serverId);
    const value = `${serverRevision}:${status}`;
    if (this.#statuses.get(key) === value) return;
    // Noted before the request, so an identical report made while it is under way is skipped as
    // well.
    this.#statuses.set(key, value);
    try {
      const { organizationId } = scope;
      await cloud.reportStatus({
        organizationId,
        serverId,
        deviceId: deviceId(scope),
        status,
        serverRevision,
      });
    } catch (error) {
      // A newer status may have been noted during the request. Only the own entry is removed, so
      // that this one can be sent again.
      if (this.#statuses.get(key) === value) this.#statuses.delete(key);
      onError('status', error);
    }
  }

  /** What cannot be delivered now goes out with the next call's event. */
  toolCall(scope: CredentialScope, event: LocalToolCallEvent): Promise<void> {
    // A set iterates in the order of insertion, so its first item is the oldest.
    const [oldest] = this.#pending;
    if (oldest && this.#pending.size >= MAX_PENDING_EVENTS) this.#pending.delete(oldest);
    this.#pending.add({ ...scope, event });
    // The start is put off by a microtask so that `#drain` is assigned first. With nothing to
    // send, `#sendAll` would otherwise clear the field before the assignment, and the finished
    // promise would block every later drain.
    this.#drain ??= Promise.resolve().then(() => this.#sendAll());
    return this.#drain;
  }

  /**
   * Drops what is queued or remembered; a request already under way is not called back.
   */
  forgetAccount(userId: string): void {
    for (const item of this.#pending) if (item.userId === userId) this.#pending.delete(item);
    for (const key of this.#statuses.keys())
      if (key.startsWith(accountPrefix(userId))) this.#statuses.delete(key);
  }

  async #sendAll(): Promise<void> {
    for (;;) {
      // Asked anew for each batch, since the account may change during a request. The queue is
      // read again too, so events added meanwhile are included.
      const userId = this.#options.currentUserId();
      const own = [...this.#pending].filter((item) => item.userId === userId);
      const organizationId = own[0]?.organizationId;
      if (organizationId === undefined) break;
      // The oldest event decides which organization is next; its other events join the batch in
      // their order.
      const batch = own.filter((item) => item.organizationId === organizationId);
      if (!(await this.#send(organizationId, batch.slice(0, LOCAL_TOOL_CALL_MAX_EVENTS)))) break;
    }
    this.#drain = undefined;
  }

  /** Returns false when the rest has to wait. */
  async #send(organizationId: string, batch: readonly PendingEvent[]): Promise<boolean> {
    try {
      const events = batch.map(({ event }) => event);
      await this.#options.cloud.recordToolCalls(organizationId, events);
    } catch (error) {
      const code = error instanceof CloudSupabaseError ? error.code : null;
      if (code === 'invalid_argument' && batch.length > 1) {
        // One bad event must not cost the good ones.
        const half = batch.length >> 1;
        return (
          (await this.#send(organizationId, batch.slice(0, half))) &&
          this.#send(organizationId, batch.slice(half))
        );
      }
      this.#options.onError('usage', error);
      // A lone invalid event or a batch without permission would fail again, so it is dropped
      // below. After other errors the batch stays queued and the drain stops.
      if (code !== 'invalid_argument' && code !== 'permission_denied') return false;
    }
    for (const item of batch) this.#pending.delete(item);
    return true;
  }
}
