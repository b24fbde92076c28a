import { randomUUID } from 'node:crypto';
import {
  createReadStream,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import type { ConnectorOutgoingFileReference } from '../../../main/contracts/agents/connector-files.ts';
import { PRACTICE_DOWNLOAD_ORIGIN } from '../../../main/contracts/links/cloud-folder.ts';
import { BoundedMap } from '../../../main/contracts/values/recent-map.ts';
import { sha256 } from '../../../main/support/digest.ts';
import type { Reply } from '../../backend/http/calls.ts';
import { ToolRefusal } from '../tool-refusal.ts';

/** Named as the sync clients name them, so a member "syncs" the drives when they lie in their Library/CloudStorage. */
export const DRIVE_ROOTS = {
  oneDrive: 'OneDrive-Northfold',
  libraries: 'OneDrive-SharedLibraries-Northfold',
  myDrive: 'GoogleDrive-northfold/My Drive',
  sharedDrives: 'GoogleDrive-northfold/Shared drives',
} as const;

/** A disk holds one entry of a name; further items of that name carry a number. */
const SAME_NAME_ENDING = /~\d+$/;
const MAX_LINKS = 1000;

export interface DriveItem {
  readonly id: string;
  readonly name: string;
  /** Below the drives' folder. */
  readonly place: string;
  readonly isFolder: boolean;
  readonly size: number;
  readonly version: string;
  readonly modified: string;
}

/** A provider's refusal; its message is the tool's result. */
export class DriveError extends ToolRefusal {}

type TakeUpload = (userId: string, file: ConnectorOutgoingFileReference) => Uint8Array | undefined;

const idOf = (place: string) => sha256(place).slice(0, 32);

/** The cloud drives of the practice organization: a real folder, which anybody may also change on disk. */
export class Drives {
  readonly #folder: string;
  readonly #takeUpload: TakeUpload;
  readonly #places = new Map<string, string>();
  readonly #links = new BoundedMap<string, string>(MAX_LINKS);

  constructor(folder: string, takeUpload: TakeUpload) {
    this.#folder = folder;
    this.#takeUpload = takeUpload;
  }

  root(name: keyof typeof DRIVE_ROOTS): DriveItem {
    mkdirSync(this.#file(DRIVE_ROOTS[name]), { recursive: true });
    return this.#require(DRIVE_ROOTS[name]);
  }

  /** An item that lies in `within`, or is that folder itself. */
  find(id: string, within: string): DriveItem {
    if (!this.#places.has(id)) this.#index(within);
    const place = this.#places.get(id);
    return this.#require(place !== undefined && `${place}/`.startsWith(`${within}/`) ? place : null);
  }

  children({ place, isFolder }: DriveItem): DriveItem[] {
    if (!isFolder) throw new DriveError('not_a_folder');
    return this.#names(place).flatMap((name) => this.#item(`${place}/${name}`) ?? []);
  }

  /** The token is the last name given, so that a change between two pages makes no listing skip an item. */
  page({ place, isFolder }: DriveItem, size: number, token: string | undefined) {
    if (!isFolder) throw new DriveError('not_a_folder');
    const after = Buffer.from(token ?? '', 'base64url').toString();
    const rest = this.#names(place).filter((name) => name > after);
    const names = rest.slice(0, size);
    return {
      items: names.flatMap((name) => this.#item(`${place}/${name}`) ?? []),
      ...(rest.length > size && { nextPageToken: Buffer.from(names.at(-1) ?? '').toString('base64url') }),
    };
  }

  read({ place }: DriveItem): Buffer {
    return readFileSync(this.#file(place));
  }

  replace(
    item: DriveItem,
    expectedVersion: string,
    userId: string,
    file: ConnectorOutgoingFileReference,
  ): DriveItem {
    if (item.isFolder) throw new DriveError('not_a_file');
    if (item.version !== expectedVersion) throw new DriveError('file_changed: the file has a newer version');
    return this.#write(item.place, userId, file);
  }

  /** `sameName` is what the provider does when the folder already has an item of that name. */
  create(
    parent: DriveItem,
    userId: string,
    file: ConnectorOutgoingFileReference,
    sameName: 'refuse' | 'keep both',
  ) {
    let place = this.#placeIn(parent, file.name, sameName);
    for (let number = 2; this.#item(place); number += 1) place = `${parent.place}/${file.name}~${number}`;
    return this.#write(place, userId, file);
  }

  createFolder(parent: DriveItem, name: string): DriveItem {
    const place = this.#placeIn(parent, name, 'refuse');
    mkdirSync(this.#file(place));
    return this.#require(place);
  }

  downloadLink({ place }: DriveItem): string {
    const token = randomUUID();
    this.#links.set(token, place);
    return `${PRACTICE_DOWNLOAD_ORIGIN}/${token}`;
  }

  /** The link is its own authorization, as a real one is. */
  download(token: string): Reply {
    const place = this.#links.get(token);
    if (place === undefined || !this.#item(place)) return { status: 404 };
    // Opened at once: the file may be deleted before anybody reads.
    return { status: 200, stream: createReadStream('', { fd: openSync(this.#file(place), 'r') }) };
  }

  #placeIn({ place, isFolder }: DriveItem, name: string, sameName: 'refuse' | 'keep both'): string {
    if (!isFolder) throw new DriveError('not_a_folder');
    if (/^\.{0,2}$|[/\\]/.test(name)) throw new DriveError('invalid_name');
    const isTaken = this.#names(place).some((other) => other.toLowerCase() === name.toLowerCase());
    if (isTaken && sameName === 'refuse') throw new DriveError('name_already_exists');
    return `${place}/${name}`;
  }

  #write(place: string, userId: string, file: ConnectorOutgoingFileReference): DriveItem {
    const bytes = this.#takeUpload(userId, file);
    if (bytes === undefined || sha256(bytes) !== file.sha256) throw new DriveError('file_not_uploaded');
    const temporary = this.#file(`.upload-${randomUUID()}`);
    writeFileSync(temporary, bytes);
    renameSync(temporary, this.#file(place));
    return this.#require(place);
  }

  #index(place: string): void {
    const item = this.#item(place);
    if (item?.isFolder) for (const name of this.#names(place)) this.#index(`${place}/${name}`);
  }

  #names(place: string): string[] {
    return readdirSync(this.#file(place)).toSorted();
  }

  #require(place: string | null): DriveItem {
    const item = place === null ? null : this.#item(place);
    if (item === null) throw new DriveError('item_not_found');
    return item;
  }

  #item(place: string): DriveItem | null {
    const facts = lstatSync(this.#file(place), { bigint: true, throwIfNoEntry: false });
    if (!facts || !(facts.isFile() || facts.isDirectory())) return null;
    const id = idOf(place);
    this.#places.set(id, place);
    return {
      id,
      place,
      name: path.basename(place).replace(SAME_NAME_ENDING, ''),
      isFolder: facts.isDirectory(),
      size: facts.isFile() ? Number(facts.size) : 0,
      version: `${facts.mtimeNs}-${facts.ino}-${facts.size}`,
      modified: facts.mtime.toISOString(),
    };
  }

  #file(place: string): string {
    return path.join(this.#folder, place);
  }
}
