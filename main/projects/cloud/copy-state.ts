import { z } from 'zod';
import type { JsonValue } from '../../contracts/values/json.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
} from '../../local-data/device-records.ts';
import { timestamp } from '../../support/clock.ts';
import { sha256 } from '../../support/digest.ts';
import { isLeftAlone, isPlainName, joinPath, nameOf, parentOf, spellingKey } from './copy-names.ts';

const INVALID_STATE = 'Invalid project copy state';
const KEY_PAGE_SIZE = 200;

/** The file on disk as it was when it was last downloaded or sent. */
const LocalFileSchema = z.object({
  /** The cloud's version that it equalled. */
  version: z.string(),
  sha256: z.string(),
  size: z.number(),
  /** 0 while the file was too fresh for its time to prove anything. */
  mtimeMs: z.number(),
  usedAt: z.number(),
});
export type LocalFile = Readonly<z.infer<typeof LocalFileSchema>>;

const ItemSchema = z.object({
  id: z.string(),
  path: z.string().refine((path) => path.split('/').every(isPlainName)),
  /** Where the name here has another case. */
  cloudName: z.string().exactOptional(),
  folder: z.boolean(),
  size: z.number(),
  version: z.string(),
  precondition: z.string(),
  local: LocalFileSchema.exactOptional(),
  /** Written before the file is swapped or removed. After a crash, the disk tells whether this or `local` holds. */
  pending: LocalFileSchema.exactOptional(),
  /** The version that the member deleted here, which is not brought back. */
  removedHere: z.string().exactOptional(),
});
export type ProjectCopyItem = Readonly<z.infer<typeof ItemSchema>>;

const states = new OrganizationRecords<readonly ProjectCopyItem[]>('project-cloud-copies', {
  schemaVersion: 1,
  encode: (items) => ({ version: 1, items }) as JsonValue,
  decode(value, schemaVersion) {
    const state = z.object({ items: z.array(z.unknown()) }).safeParse(value).data;
    if (schemaVersion !== 1 || !state) throw new TypeError(INVALID_STATE);
    return state.items.flatMap((item) => ItemSchema.safeParse(item).data ?? []);
  },
});

/** One small record for each item that has changed since the whole state was written. */
const journal = new OrganizationRecords(
  'project-cloud-copy-journal',
  firstVersionCodec(ItemSchema, INVALID_STATE),
);

/** What one copy holds. A transfer is on disk before the next one begins, so a pass may be killed at any point. */
export class ProjectCopyState {
  readonly #access: DeviceAccess;
  readonly #projectId: string;
  readonly #items = new Map<string, ProjectCopyItem>();
  /** The path of one item for each spelling key. */
  readonly #spellings = new Map<string, string>();
  readonly #journalKeys = new Set<string>();
  #isStored: boolean;
  #isDirty = false;

  constructor(access: DeviceAccess, projectId: string) {
    this.#access = access;
    this.#projectId = projectId;
    const stored = states.get(access, projectId);
    this.#isStored = stored !== null;
    for (const item of stored ?? []) if (!isLeftAlone(item.path)) this.#keep(item);
    for (const key of this.#storedJournalKeys()) {
      this.#journalKeys.add(key);
      const item = journal.find(access, key);
      if (item && !isLeftAlone(item.path)) this.set(item);
    }
  }

  /** False until the cloud folder was listed once, however empty. */
  get isListed(): boolean {
    return this.#isStored || this.#items.size > 0;
  }

  get size(): number {
    return this.#items.size;
  }

  get items(): ProjectCopyItem[] {
    return [...this.#items.values()];
  }

  get(path: string): ProjectCopyItem | undefined {
    return this.#items.get(path);
  }

  /** The item of that path; if there is none, one whose name differs only in its case. */
  alike(path: string): ProjectCopyItem | undefined {
    return this.get(path) ?? this.get(this.#spellings.get(spellingKey(path)) ?? '');
  }

  /** For what the next pass would find out again. Kept in memory until `save`. */
  set(item: ProjectCopyItem): void {
    this.#keep(item);
    this.#isDirty = true;
  }

  delete(path: string): void {
    this.#isDirty = this.#items.delete(path) || this.#isDirty;
    const key = spellingKey(path);
    if (this.#spellings.get(key) === path) this.#spellings.delete(key);
  }

  /** Gives an item another name here, with all that is below it. To be saved before the next `commit`. */
  rename(item: ProjectCopyItem, name: string): void {
    const { cloudName = nameOf(item.path), ...named } = item;
    const path = joinPath(parentOf(item.path), name);
    const below = item.folder ? this.items.filter((other) => other.path.startsWith(`${item.path}/`)) : [];
    for (const { path: old } of [item, ...below]) this.delete(old);
    this.set({ ...named, path, ...(cloudName !== name && { cloudName }) });
    for (const other of below) this.set({ ...other, path: path + other.path.slice(item.path.length) });
  }

  /** For what must outlive a crash. */
  commit(item: ProjectCopyItem): void {
    const key = `${this.#projectId}:${sha256(item.path)}`;
    journal.set(this.#access, key, item, timestamp());
    this.#journalKeys.add(key);
    this.set(item);
  }

  markListed(): void {
    this.#isDirty ||= !this.#isStored;
  }

  save(): void {
    if (!this.#isDirty) return;
    const items = this.items.toSorted((left, right) => compareCodeUnits(left.path, right.path));
    this.#access.deviceState.transaction(() => {
      states.set(this.#access, this.#projectId, items, timestamp());
      for (const key of this.#journalKeys) journal.delete(this.#access, key);
    });
    this.#journalKeys.clear();
    this.#isStored = true;
    this.#isDirty = false;
  }

  #keep(item: ProjectCopyItem): void {
    this.#items.set(item.path, item);
    this.#spellings.set(spellingKey(item.path), item.path);
  }

  *#storedJournalKeys(): Generator<string> {
    const prefix = `${this.#projectId}:`;
    for (let after = prefix; ;) {
      const keys = journal
        .keyPage(this.#access, after, KEY_PAGE_SIZE)
        .filter((key) => key.startsWith(prefix));
      yield* keys;
      if (keys.length < KEY_PAGE_SIZE) return;
      after = keys.at(-1) ?? prefix;
    }
  }
}
