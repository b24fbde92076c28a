import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { AUTH_REQUIRED } from '../../contracts/product/messages.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DesktopSessionController } from '../../cloud/session.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { settlesWithin } from '../../support/wait.ts';
import { activeAccess } from '../context/active-scope.ts';
import { firstVersionCodec, organizationRecord } from '../../local-data/device-records.ts';
import type { LocalDataAccess, ProductLocalData } from '../context/local-data.ts';
import { displayPerson, unavailablePerson } from './display-person.ts';

const MAX_CACHED_PEOPLE = 5000;
const MAX_PROFILE_FAN_OUT = 200;
const NAME_LIFETIME_MILLISECONDS = 300_000;
/** A list without some names beats no list. */
const ANSWER_PATIENCE_MS = 3000;
const RENEWAL_PATIENCE_MS = 30_000;

const PersonSchema = z.object(
  { id: z.string().max(128), name: z.string().max(512), initials: z.string().max(32) },
  'Invalid person display',
);
const peopleDisplayCodec = firstVersionCodec(
  z
    .array(z.object({ at: z.int().min(0), person: PersonSchema }, 'Invalid person display'))
    .max(MAX_CACHED_PEOPLE, 'Invalid people display cache'),
  'Invalid people display cache',
);

export interface ProfilesPort {
  /** Members whom the caller may not see are absent from the answer. */
  loadProfiles(
    organizationId: string,
    userIds: readonly string[],
  ): Promise<readonly { readonly userId: string; readonly displayName: string }[]>;
}

interface PeopleDisplayOptions {
  readonly organizations: ProfilesPort;
  readonly localData: ProductLocalData;
  readonly session: Pick<DesktopSessionController, 'snapshot'>;
  readonly now: Clock;
  /** Whether the current operation may ask the cloud for names. */
  readonly canRefresh: () => boolean;
}

interface KnownPerson {
  readonly at: number;
  readonly person: PersonView;
}

/** What is known of people's names. Forgetting replaces it whole, so that a read under way cannot write into the new one. */
class KnownPeople {
  readonly people = new Map<string, KnownPerson>();
  /** People shown without their name, who are worth another try once the cloud answers. */
  readonly placeholders = new Set<string>();
  /** People whose aged names are being read. */
  readonly renewing = new Set<string>();
  restoredOrganizationId: string | null = null;

  bound(): void {
    for (const entries of [this.people, this.placeholders]) {
      for (const key of entries.keys()) {
        if (entries.size <= MAX_CACHED_PEOPLE) break;
        entries.delete(key);
      }
    }
  }
}

/** The names of members, which the local copy of the organization's records doesn't hold. They survive a restart. */
export class PeopleDisplay {
  readonly #options: PeopleDisplayOptions;
  #known = new KnownPeople();

  constructor(options: PeopleDisplayOptions) {
    this.#options = options;
  }

  clear(): void {
    this.#known = new KnownPeople();
  }

  remember(organizationId: string, userId: string, name: string): void {
    const key = personKey(organizationId, userId);
    const known = this.#known.people.get(key)?.person;
    const person = known?.name === name ? known : displayPerson(userId, name);
    this.#known.people.set(key, { at: this.#options.now(), person });
  }

  async loadPerson(organizationId: string, userId: string): Promise<PersonView> {
    return (await this.loadPeople(organizationId, [userId])).get(userId) ?? unavailablePerson(userId);
  }

  /**
   * Returns a person for every identifier. Known names answer at once and are renewed beside; only unknown ones are waited
   * for, and not for long.
   */
  async loadPeople(
    organizationId: string,
    userIds: readonly string[],
  ): Promise<ReadonlyMap<string, PersonView>> {
    this.#restore(organizationId);
    const known = this.#known;
    const now = this.#options.now();
    const isFresh = this.#options.localData.snapshot.phase === 'fresh';
    const ids = [...new Set(userIds)];
    const entryOf = (id: string) => known.people.get(personKey(organizationId, id));
    const people = new Map(ids.map((id) => [id, entryOf(id)?.person ?? unavailablePerson(id)]));
    const unknown = ids.filter((id) => !entryOf(id));
    const aged = ids.filter((id) => isFresh && now - (entryOf(id)?.at ?? now) >= NAME_LIFETIME_MILLISECONDS);
    const mayAsk = unknown.length + aged.length > 0 && this.#options.canRefresh();
    if (mayAsk) this.#renew(known, organizationId, aged);
    const names = mayAsk && unknown.length > 0 ? await this.#ask(known, organizationId, unknown) : null;
    for (const id of unknown) {
      const name = names?.get(id);
      if (name !== undefined) people.set(id, displayPerson(id, name));
      else if (!names && !entryOf(id)) known.placeholders.add(personKey(organizationId, id));
    }
    known.bound();
    return people;
  }

  /** Asks again for people shown without their name, or for everybody in memory, and says so when views should change. */
  async recheckPeople(mode: 'placeholders' | 'directory'): Promise<void> {
    const scope = this.#openAccess()?.scope;
    if (!scope) return;
    const { accountId, organizationId } = scope;
    this.#restore(organizationId);
    const known = this.#known;
    const prefix = personKey(organizationId, '');
    const keys = new Set([...known.placeholders, ...(mode === 'directory' ? known.people.keys() : [])]);
    const ids = [...keys]
      .filter((key) => key.startsWith(prefix) && key !== personKey(organizationId, accountId))
      .map((key) => key.slice(prefix.length));
    await this.#load(known, organizationId, ids).catch(() => undefined);
  }

  /** Null without an answer in time. A later one still reaches the views. */
  async #ask(known: KnownPeople, organizationId: string, ids: readonly string[]) {
    const loading = this.#load(known, organizationId, ids);
    return (await settlesWithin(loading, ANSWER_PATIENCE_MS)) ? loading : null;
  }

  #renew(known: KnownPeople, organizationId: string, ids: readonly string[]): void {
    const due = ids.filter((id) => !known.renewing.has(personKey(organizationId, id)));
    if (due.length === 0) return;
    for (const id of due) known.renewing.add(personKey(organizationId, id));
    void settlesWithin(this.#load(known, organizationId, due), RENEWAL_PATIENCE_MS).then(() => {
      for (const id of due) known.renewing.delete(personKey(organizationId, id));
    });
  }

  /** Reads names, keeps them, and tells the views of those that they may show otherwise. Null when the cloud did not answer. */
  async #load(
    known: KnownPeople,
    organizationId: string,
    ids: readonly string[],
  ): Promise<ReadonlyMap<string, string> | null> {
    const all = new Map<string, string>();
    let changed = false;
    try {
      for (let start = 0; start < ids.length; start += MAX_PROFILE_FAN_OUT) {
        const asked = ids.slice(start, start + MAX_PROFILE_FAN_OUT);
        const names = await this.#readBatch(organizationId, asked);
        if (known !== this.#known) throw new ProductBoundaryError('auth_expired', AUTH_REQUIRED);
        for (const [id, name] of names) all.set(id, name);
        for (const id of asked) changed = this.#keep(organizationId, id, names.get(id)) || changed;
        known.bound();
        this.#save(organizationId);
      }
      return all;
    } catch (error) {
      if (error instanceof ProductBoundaryError) throw error;
      return null;
    } finally {
      if (changed && known === this.#known) this.#announce();
    }
  }

  /** Returns whether a view may show somebody otherwise by now. */
  #keep(organizationId: string, id: string, name: string | undefined): boolean {
    const { people, placeholders } = this.#known;
    const key = personKey(organizationId, id);
    const shown = people.get(key)?.person.name;
    const wasPlaceholder = placeholders.delete(key);
    if (name === undefined) people.delete(key);
    else people.set(key, { at: this.#options.now(), person: displayPerson(id, name) });
    return shown === undefined ? wasPlaceholder && name !== undefined : shown !== name;
  }

  async #readBatch(organizationId: string, ids: readonly string[]): Promise<ReadonlyMap<string, string>> {
    const profiles = await this.#options.organizations.loadProfiles(organizationId, ids);
    const names = new Map(profiles.map(({ userId, displayName }) => [userId, displayName]));
    if (names.size !== profiles.length || profiles.some(({ userId }) => !ids.includes(userId))) {
      throw new ProductBoundaryError('unavailable', 'Profile hydration is malformed.');
    }
    return names;
  }

  #restore(organizationId: string): void {
    const access = this.#openAccess();
    const known = this.#known;
    if (access?.scope.organizationId !== organizationId || known.restoredOrganizationId === organizationId) {
      return;
    }
    known.restoredOrganizationId = organizationId;
    try {
      const saved = access.deviceState.get(savedPeople(access.scope));
      for (const entry of saved?.value ?? []) {
        const key = personKey(organizationId, entry.person.id);
        if (!known.people.has(key)) known.people.set(key, entry);
      }
    } catch {
      // The names are read from the cloud again.
    }
  }

  #save(organizationId: string): void {
    const access = this.#openAccess();
    if (access?.scope.organizationId !== organizationId) return;
    const prefix = personKey(organizationId, '');
    const people = [...this.#known.people]
      .filter(([key]) => key.startsWith(prefix))
      .map(([, { at, person }]) => ({
        at,
        person: { id: person.id, name: person.name, initials: person.initials },
      }))
      .toSorted((left, right) => right.at - left.at);
    try {
      const updatedAt = timestamp(this.#options.now);
      access.deviceState.set({ ...savedPeople(access.scope), value: people, updatedAt });
    } catch {
      // The names in memory go on serving.
    }
  }

  #openAccess(): LocalDataAccess | null {
    return activeAccess(this.#options.localData, this.#options.session);
  }

  #announce(): void {
    try {
      this.#options.localData.notifyPeopleChanged();
    } catch {
      // The views show the names at their next read.
    }
  }
}

function personKey(organizationId: string, userId: string): string {
  return `${organizationId}:${userId}`;
}

function savedPeople(scope: LocalDataScope) {
  return organizationRecord(scope, 'product-display', 'people', peopleDisplayCodec);
}
