import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { OpaqueWorkspaceHandleIdSchema } from '../../contracts/harness/identifiers.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import { OrganizationRecords, type DeviceAccess } from '../../local-data/device-records.ts';
import { DeviceStateDecodeError } from '../../local-data/device-state.ts';
import { timestamp } from '../../support/clock.ts';
import { DirectoryIdentitySchema } from '../markers/folder-identity.ts';
import { WorkspaceMarkerSchema } from '../markers/marker.ts';

export const MAX_LABEL_LENGTH = 120;
const MAX_ROOTS = 100;
const MAX_ENTRIES = 1000;
/** Each new task writes them all. */
const MAX_FOLDER_CHOICES = 1000;
const STATE_KEY = 'state';

const folderPath = z
  .string()
  .max(32_768)
  .refine((folder) => !folder.includes('\0') && path.isAbsolute(folder));

const EntrySchema = z.object({
  directory: folderPath,
  label: z.string().max(MAX_LABEL_LENGTH),
  /** As last verified, with the members that the cloud confirmed. */
  marker: WorkspaceMarkerSchema,
  directoryIdentity: DirectoryIdentitySchema.nullable().default(null),
  /** The catalogue's handle; null for a folder that was found but not added. */
  localId: OpaqueWorkspaceHandleIdSchema.nullable(),
});
export type SharedEntry = Readonly<z.output<typeof EntrySchema>>;
export type LinkedEntry = SharedEntry & { readonly localId: NonNullable<SharedEntry['localId']> };

const StateSchema = z.object({
  /** Folders that the member chose to search in, newest last. */
  roots: z.array(folderPath).max(MAX_ROOTS),
  entries: z.array(EntrySchema).max(MAX_ENTRIES),
  /** Where each task runs on this device. Null is a decision too: without a shared folder. */
  choices: z.record(
    z.string().regex(SHA256_HEX_PATTERN),
    z.unknown().transform((workspace) => taskExecutionPreferences({ workspace }).workspace),
  ),
});
type State = z.output<typeof StateSchema>;

const records = new OrganizationRecords<State>('shared-workspaces', {
  schemaVersion: 1,
  encode: (state) => state as unknown as JsonValue,
  decode(value, schemaVersion) {
    if (schemaVersion !== 1) throw new TypeError('Invalid workspace state');
    return StateSchema.parse(value);
  },
});

export const isLinked = (entry: SharedEntry | undefined): entry is LinkedEntry => Boolean(entry?.localId);

/** What this device knows of one organization's shared folders. Decoded once, and written through at every change. */
export class SharedWorkspaceState {
  readonly #access: () => DeviceAccess;
  readonly #onLinked: () => void;
  #loaded: State | undefined;

  /** `access` throws once the member has left; `onLinked` is called for a folder that was linked or has moved. */
  constructor(access: () => DeviceAccess, onLinked: () => void) {
    this.#access = access;
    this.#onLinked = onLinked;
  }

  get roots(): readonly string[] {
    return this.#state.roots;
  }

  get entries(): readonly SharedEntry[] {
    return this.#state.entries;
  }

  entry(sharedId: string): SharedEntry | undefined {
    return this.entries.find(({ marker }) => marker.workspaceId === sharedId);
  }

  link(sharedId: string): LinkedEntry | undefined {
    const entry = this.entry(sharedId);
    return isLinked(entry) ? entry : undefined;
  }

  linkOfHandle(handle: string): LinkedEntry | undefined {
    return this.entries.filter(isLinked).find(({ localId }) => localId === handle);
  }

  /** Undefined while the task is undecided. */
  choice(key: string): WorkspaceSelection | null | undefined {
    return this.#state.choices[key];
  }

  /** Undefined also for a state that this version cannot read: that must not keep the member from their tasks. */
  shownChoice(key: string): WorkspaceSelection | null | undefined {
    try {
      return this.choice(key);
    } catch (error) {
      if (error instanceof DeviceStateDecodeError) return undefined;
      throw error;
    }
  }

  addRoot(folder: string): void {
    this.#save({ roots: [...new Set([...this.roots, folder])].slice(-MAX_ROOTS) });
  }

  /** Replaces the entry of the same shared identity. */
  putEntry(entry: SharedEntry): void {
    const others = this.entries.filter(({ marker }) => marker.workspaceId !== entry.marker.workspaceId);
    this.setEntries([...others, entry].slice(-MAX_ENTRIES));
  }

  setEntries(entries: readonly SharedEntry[]): void {
    const before = new Set(this.entries.filter(isLinked).map(linkKey));
    this.#save({ entries: [...entries] });
    if (entries.filter(isLinked).some((entry) => !before.has(linkKey(entry)))) this.#onLinked();
  }

  setChoice(key: string, choice: WorkspaceSelection | null): void {
    if (isDeepStrictEqual(this.choice(key), choice)) return;
    const all = Object.entries({ ...this.#state.choices, [key]: choice });
    // Every task adds a choice. A folder is found again; a decision against one would be lost.
    const forgotten = new Set(
      all.filter(([other, folder]) => folder !== null && other !== key).slice(0, 1 - MAX_FOLDER_CHOICES),
    );
    this.#save({ choices: Object.fromEntries(all.filter((entry) => !forgotten.has(entry))) });
  }

  get #state(): State {
    const access = this.#access();
    return (this.#loaded ??= records.get(access, STATE_KEY) ?? { roots: [], entries: [], choices: {} });
  }

  #save(changes: Partial<State>): void {
    const next = { ...this.#state, ...changes };
    if (isDeepStrictEqual(next, this.#loaded)) return;
    records.set(this.#access(), STATE_KEY, next, timestamp());
    this.#loaded = next;
  }
}

const linkKey = ({ marker, localId, directory }: LinkedEntry) =>
  `${marker.workspaceId}\0${localId}\0${directory}`;
