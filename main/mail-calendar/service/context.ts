import { MailCalendarError } from '../../contracts/mail/failures.ts';
import { isMailAddress } from '../../contracts/mail/fields.ts';
import type { MailCalendarChange, MailOutboxNotice } from '../../contracts/mail/notices.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { type Clock, timestamp } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { PendingOperations } from '../../support/pending-operations.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import type { MailCalendarConnectorPort } from '../connector-port.ts';
import {
  classifyConnector,
  isReadable,
  KINDS,
  type ListedConnector,
  type MailCalendarConnection,
} from '../connectors/connection.ts';
import { accepted, toolPayload } from '../connectors/results.ts';
import type { AccountScope, StoredAccount } from '../store/accounts.ts';
import type { MailCalendarStore } from '../store/store.ts';

export interface ServiceOptions {
  readonly store: MailCalendarStore;
  readonly connectors: MailCalendarConnectorPort;
  readonly now: Clock;
  readonly scheduler: Scheduler;
  readonly files: {
    saveDownload(file: { readonly name: string; readonly bytes: Uint8Array }): Promise<string>;
    reveal(path: string): Promise<void>;
  };
  /** For copies of attachments that are forwarded. */
  readonly forwardedRoot: string;
  readonly fetchImage?: HttpFetch;
  readonly onChange: (change: MailCalendarChange) => void;
  readonly onOutboxFailure: (notice: MailOutboxNotice) => void;
  /** Hears the failures of work that nobody waits for. */
  readonly onBackgroundError: (error: unknown) => void;
}

/** After this time the copy shows under the connectors as they were. */
const LISTING_PATIENCE_MS = 3_000;

export const normalAddress = (address: string) => address.trim().toLowerCase();

/** Empty unless the connector names its account by the address. */
export function labelledAddress({ accountLabel }: MailCalendarConnection): string {
  const label = normalAddress(accountLabel ?? '');
  return isMailAddress(label) ? label : '';
}

/** What every part of the service works with: the member's connections, shared runs, time and notices. */
export class ServiceContext {
  readonly options: ServiceOptions;
  readonly store: MailCalendarStore;
  readonly pending = new PendingOperations();
  readonly #life = new AbortController();
  readonly #runs = new Map<string, Promise<void>>();
  #lastListing: readonly ListedConnector[] | null = null;
  #isListingLate = false;
  /** Counts the times that `readableConnections` has deleted accounts. */
  #removals = 0;

  constructor(options: ServiceOptions) {
    this.options = options;
    this.store = options.store;
  }

  /** Aborts when the service is disposed. */
  get signal(): AbortSignal {
    return this.#life.signal;
  }

  end(): void {
    this.#life.abort();
  }

  now(): string {
    return timestamp(this.options.now);
  }

  /** Infinite for a time that is absent or was erased. */
  ageMs(time: string | null): number {
    return time ? this.options.now() - Date.parse(time) : Infinity;
  }

  /** Whether what was read at that time is out of date. A time to come was written while the clock was ahead. */
  isStale(time: string | null, limitMs: number): boolean {
    return Math.abs(this.ageMs(time)) > limitMs;
  }

  /** Whoever asks while a run with this key is under way shares its outcome. */
  track(key: string, task: () => Promise<void>): Promise<void> {
    const run = this.#runs.get(key) ?? this.pending.track(task().finally(() => this.#runs.delete(key)));
    this.#runs.set(key, run);
    return run;
  }

  isRunning(key: string): boolean {
    return this.#runs.has(key);
  }

  /** For work that nobody waits for. */
  background(work: Promise<unknown>): Promise<void> {
    return work.then(
      () => undefined,
      (error: unknown) => this.report(error),
    );
  }

  report(error: unknown): void {
    if (!this.signal.aborted) this.options.onBackgroundError(error);
  }

  emit(scope: AccountScope, accountId: string): void {
    if (!this.signal.aborted) this.options.onChange({ scope, accountId, at: this.now() });
  }

  async connections(scope: AccountScope): Promise<MailCalendarConnection[]> {
    return this.#ofScope(scope, await this.#knownConnectors());
  }

  async connection(scope: AccountScope, accountId: string): Promise<MailCalendarConnection> {
    return withId(await this.connections(scope), accountId);
  }

  /** As it is at this moment, where an earlier answer will not do. */
  async currentConnection(scope: AccountScope, accountId: string): Promise<MailCalendarConnection> {
    return withId(this.#ofScope(scope, await this.#listConnectors()), accountId);
  }

  /** An account that is no longer readable loses its copy here. */
  async readableConnections(scope: AccountScope): Promise<MailCalendarConnection[]> {
    const readable = (await this.connections(scope)).filter(isReadable);
    const stored = this.store.accounts.accounts(scope);
    // Nearly always nothing has changed, and each write waits for the disk.
    for (const account of readable.map((connection) => this.#accountOf(connection))) {
      if (!stored.some(({ id, address }) => id === account.id && address === account.address))
        this.store.accounts.upsertAccount(account);
    }
    const ids = readable.map(({ connectorId }) => connectorId);
    if (stored.some(({ id }) => !ids.includes(id))) {
      this.store.accounts.retainAccounts(scope, ids);
      this.#removals += 1;
    }
    return readable;
  }

  /** The member's own address for the account; empty while it is unknown. */
  address(connection: MailCalendarConnection): string {
    return (
      labelledAddress(connection) || (this.store.accounts.state(`address:${connection.connectorId}`) ?? '')
    );
  }

  learnAddress(connection: MailCalendarConnection, address: string): void {
    if (this.address(connection) !== '' || !isMailAddress(normalAddress(address))) return;
    this.store.accounts.setState(`address:${connection.connectorId}`, normalAddress(address), this.now());
    this.store.accounts.upsertAccount(this.#accountOf(connection));
  }

  /** A tool that is set to ask refuses a read, which nobody started, but not a write, which the member did. */
  async call(
    { route, tools }: MailCalendarConnection,
    access: 'read' | 'write',
    name: string,
    input: PlainRecord,
    onSubmit?: () => void,
  ): Promise<PlainRecord> {
    const tool = tools.get(name);
    if (!tool) throw new MailCalendarError('unsupported', "This connector can't do that yet.");
    if (tool.preference === 'block' || (access === 'read' && tool.preference === 'ask')) {
      throw new MailCalendarError('blocked', 'This connector tool is blocked or set to ask.');
    }
    this.signal.throwIfAborted();
    const given = Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined));
    return accepted(
      await this.options.connectors.call({
        route,
        toolName: tool.name,
        arguments: given,
        signal: this.signal,
        onSubmit,
      }),
    );
  }

  async read(connection: MailCalendarConnection, name: string, input: PlainRecord): Promise<unknown> {
    const removals = this.#removals;
    const answer = toolPayload(await this.call(connection, 'read', name, input));
    // Nothing would ever delete what is stored of an account after the account itself was deleted.
    const accounts = this.store.accounts.accounts(KINDS[connection.kind].scope);
    const isRemoved =
      removals !== this.#removals && !accounts.some(({ id }) => id === connection.connectorId);
    return isRemoved ? notConnected() : answer;
  }

  async #listConnectors(): Promise<readonly ListedConnector[]> {
    return (this.#lastListing = await this.options.connectors.list(this.signal));
  }

  /** Without a network, or with a silent one, the copy stays readable. Every call checks its connector anew. */
  async #knownConnectors(): Promise<readonly ListedConnector[]> {
    const last = this.#lastListing;
    if (!last) return this.#listConnectors();
    if (this.#isListingLate) return last;
    const patience = Promise.withResolvers<readonly ListedConnector[]>();
    const cancel = this.options.scheduler.schedule(LISTING_PATIENCE_MS, () => {
      this.#isListingLate = true;
      patience.resolve(last);
    });
    const listing = this.#listConnectors()
      .catch((error: unknown) => {
        if (error instanceof MailCalendarError) throw error;
        return last;
      })
      .finally(() => {
        cancel();
        this.#isListingLate = false;
      });
    return Promise.race([listing, patience.promise]);
  }

  #ofScope(scope: AccountScope, listing: readonly ListedConnector[]): MailCalendarConnection[] {
    this.signal.throwIfAborted();
    const connections = listing
      .flatMap((listed) => classifyConnector(listed) ?? [])
      .filter(({ kind }) => KINDS[kind].scope === scope);
    for (const connection of connections) this.#forgetFormerLogin(scope, connection);
    return connections;
  }

  /** Connected again under another address, a connector keeps its id. Nothing of the former one may stand for it. */
  #forgetFormerLogin(scope: AccountScope, connection: MailCalendarConnection): void {
    const { connectorId } = connection;
    const { accounts, outbox } = this.store;
    const stored = accounts.accounts(scope);
    const former = stored.find(({ id }) => id === connectorId)?.address;
    const address = labelledAddress(connection);
    if (!former || address === '' || address === former) return;
    accounts.retainAccounts(
      scope,
      stored.map(({ id }) => id).filter((id) => id !== connectorId),
    );
    this.#removals += 1;
    for (const { id, draft } of scope === 'mail' ? outbox.pendingOutbox(connectorId) : []) {
      // It would go out in the name of the new address.
      if (outbox.transitionOutbox(id, 'scheduled', 'failed', this.now(), 'not_connected'))
        this.options.onOutboxFailure({ subject: draft.subject, reason: 'not_connected' });
    }
    this.emit(scope, connectorId);
  }

  #accountOf(connection: MailCalendarConnection): StoredAccount {
    const { scope, provider, name } = KINDS[connection.kind];
    const address = this.address(connection);
    return {
      id: connection.connectorId,
      scope,
      provider,
      address,
      displayName: address || name,
      syncedAt: null,
    };
  }
}

function withId(connections: readonly MailCalendarConnection[], accountId: string): MailCalendarConnection {
  return connections.find(({ connectorId }) => connectorId === accountId) ?? notConnected();
}

function notConnected(): never {
  throw new MailCalendarError('not_connected', 'This account is not connected.');
}

/** Waits for all, and returns the failures in their order. */
export async function failuresOf(work: readonly Promise<unknown>[]): Promise<unknown[]> {
  return (await Promise.allSettled(work)).flatMap((result) =>
    result.status === 'rejected' ? [result.reason] : [],
  );
}

/** Lets all finish, then throws the first failure. */
export async function finishAll(work: readonly Promise<unknown>[]): Promise<void> {
  const failures = await failuresOf(work);
  if (failures.length > 0) throw failures[0];
}

/** A tool's list argument, which is left out when it is empty. */
export function unlessEmpty<Item>(list: readonly Item[]): readonly Item[] | undefined {
  return list.length > 0 ? list : undefined;
}
