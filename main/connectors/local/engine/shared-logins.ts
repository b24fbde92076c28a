import type { SharedLoginRelease } from '../../../repositories/local-connectors.ts';
import { raceSignal } from '../../../support/wait.ts';
import { connectorKey, type CredentialScope } from '../scope.ts';

type FetchRelease = (
  scope: CredentialScope,
  serverId: string,
  signal: AbortSignal,
) => Promise<SharedLoginRelease>;

interface Entry extends CredentialScope {
  readonly serverId: string;
  /** The catalogue's version when the fetch began. The release may be newer, and then serves both. */
  readonly requested: string;
  readonly controller: AbortController;
  readonly fetch: Promise<SharedLoginRelease>;
  waiters: number;
  release: SharedLoginRelease | null;
}

function fits({ release, requested }: Entry, version: string | undefined): boolean {
  return version !== undefined && (requested === version || release?.version === version);
}

/** The logins that an organization shares with its members' computers. They are only ever held in memory. */
export class LocalConnectorSharedLogins {
  readonly #fetch: FetchRelease;
  readonly #entries = new Map<string, Entry>();

  constructor(fetch: FetchRelease) {
    this.#fetch = fetch;
  }

  /** Calls share one fetch; the last one to give up aborts it. */
  async get(scope: CredentialScope, serverId: string, version: string, signal: AbortSignal) {
    signal.throwIfAborted();
    const known = this.#entries.get(connectorKey(scope, serverId));
    if (known && !fits(known, version)) this.#drop(known);
    const entry = known && fits(known, version) ? known : this.#start(scope, serverId, version);
    entry.waiters += 1;
    try {
      entry.release = await raceSignal(raceSignal(entry.fetch, entry.controller.signal), signal);
      return entry.release;
    } finally {
      entry.waiters -= 1;
      if (entry.release === null && entry.waiters === 0) this.#drop(entry);
    }
  }

  /** Drops a release that the service rejected. Returns false when another call already has. */
  drop(scope: CredentialScope, serverId: string, version: string): boolean {
    const entry = this.#entries.get(connectorKey(scope, serverId));
    if (entry?.release?.version !== version) return false;
    this.#drop(entry);
    return true;
  }

  /** Keeps only what fits the catalogue's versions, and returns the connectors whose login was forgotten. */
  retain({ userId, organizationId }: CredentialScope, versions: ReadonlyMap<string, string>): string[] {
    const stale = [...this.#entries.values()].filter(
      (entry) =>
        entry.userId === userId &&
        entry.organizationId === organizationId &&
        !fits(entry, versions.get(entry.serverId)),
    );
    for (const entry of stale) this.#drop(entry);
    return stale.filter(({ release }) => release !== null).map(({ serverId }) => serverId);
  }

  purgeAccount(userId: string): void {
    for (const entry of this.#entries.values()) if (entry.userId === userId) this.#drop(entry);
  }

  #start(scope: CredentialScope, serverId: string, requested: string): Entry {
    const controller = new AbortController();
    const fetch = this.#fetch(scope, serverId, controller.signal);
    const entry = { ...scope, serverId, requested, controller, fetch, waiters: 0, release: null };
    this.#entries.set(connectorKey(scope, serverId), entry);
    return entry;
  }

  #drop(entry: Entry): void {
    const key = connectorKey(entry, entry.serverId);
    if (this.#entries.get(key) === entry) this.#entries.delete(key);
    entry.controller.abort(new Error('shared_login_dropped'));
  }
}
