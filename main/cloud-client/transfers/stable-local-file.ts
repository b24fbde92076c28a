/*
 * Opens a local file for sending and guards it until it is closed. openStableLocalFile resolves
 * the path, refuses links and other chats' temporary files, opens the file and settles its name
 * and type. The resulting object wraps a SteadyFile and turns its report of a change into a
 * failure that the agent can read. Callers must run hash before they use sha256, and close the
 * file when done.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import {
  connectorOutgoingFileNameSchema,
  type ConnectorLocalFileSource,
} from '../../contracts/agents/connector-files.ts';
import { mimeTypeFor } from '../../contracts/media/file-types.ts';
import { isInside } from '../../support/contained-path.ts';
import { inExactFolder } from '../../support/exact-path.ts';
import { isPathMissing } from '../../support/missing-file.ts';
import { FileChangedError, NoPlainFileError, SteadyFile } from '../../support/steady-file.ts';
import { ConnectorFileFailure, fileProblem } from './connector-file-failure.ts';

export interface ChatFolders {
  /** Holds the temporary folders of all chats. */
  readonly root: string;
  /** This chat's own. */
  readonly directory: string;
}

interface Description {
  readonly position: string;
  readonly shown: string;
  readonly name: string;
  readonly mimeType: string;
}

/** A local file that an agent sends through a connector. What is sent is what was hashed, or nothing. */
export class StableLocalFile {
  readonly position: string;
  readonly shown: string;
  readonly name: string;
  readonly mimeType: string;
  readonly #file: SteadyFile;
  #sha256: string | undefined;

  constructor(file: SteadyFile, { position, shown, name, mimeType }: Description) {
    this.#file = file;
    this.position = position;
    this.shown = shown;
    this.name = name;
    this.mimeType = mimeType;
  }

  get size(): number {
    return this.#file.size;
  }

  get sha256(): string {
    if (this.#sha256 === undefined) throw new Error('The file has not been read yet.');
    return this.#sha256;
  }

  async hash(signal: AbortSignal): Promise<void> {
    // Assigned only once hashing has succeeded; after a first hash that fails, the sha256 getter
    // still throws.
    this.#sha256 = await this.#steady(this.#file.hash(signal));
  }

  read(position: number, length: number, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
    return this.#steady(this.#file.read(position, length, signal));
  }

  assertUnchanged(): Promise<void> {
    return this.#steady(this.#file.assertUnchanged());
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  /**
   * Receives work already started and translates only a detected change; an abort or a disk error
   * passes through.
   */
  async #steady<Value>(work: Promise<Value>): Promise<Value> {
    try {
      return await work;
    } catch (error) {
      throw error instanceof FileChangedError ? fileProblem.changed(this.shown, error) : error;
    }
  }
}

export async function openStableLocalFile(
  position: string,
  source: ConnectorLocalFileSource,
  temporary?: ChatFolders,
): Promise<StableLocalFile> {
  const shown = JSON.stringify(source.path);
  // Declared outside the try block so that a failure after opening, such as an unusable name, can
  // still close the file.
  let file: SteadyFile | undefined;
  try {
    const place = path.resolve(source.path);
    // Only the parent folder is resolved. The last part stays as written, so a link in that place
    // is not followed here; accessFailure has a case for it when the opening reports one.
    const real = path.join(await realpath(path.dirname(place)), path.basename(place));
    // With the root /tmp/chats and the directory /tmp/chats/a, the file /tmp/chats/b/x.pdf is
    // refused. This precedes the link check, so a link into another chat's folder gets the more
    // exact message.
    if (temporary && isInside(temporary.root, real) && !isInside(temporary.directory, real)) {
      throw fileProblem.otherChat(shown);
    }
    // The tool policy has judged the path. A link in it has come in since.
    if (real !== place) throw fileProblem.link(shown);
    file = await inExactFolder(real, (exact) => SteadyFile.open(exact));
    // The source's own name wins over the file's. A failed parse leaves data undefined, which the
    // next line refuses.
    const { data: name } = connectorOutgoingFileNameSchema.safeParse(source.name ?? path.basename(place));
    if (name === undefined) throw fileProblem.noName(shown);
    return new StableLocalFile(file, { position, shown, name, mimeType: mimeTypeOf(name, place) });
  } catch (error) {
    await file?.close();
    throw accessFailure(shown, error);
  }
}

/** A name given for the recipient may lack the ending that the file itself has. */
function mimeTypeOf(name: string, place: string): string {
  // If the name "Offer" gives only the general type, the path /docs/offer.pdf decides.
  const type = mimeTypeFor(name);
  return type === 'application/octet-stream' ? mimeTypeFor(place) : type;
}

/**
 * Failures already worded for the agent pass unchanged; anything unknown ends as unreadable, so
 * opening rejects with one kind of error.
 */
function accessFailure(shown: string, error: unknown): ConnectorFileFailure {
  if (error instanceof ConnectorFileFailure) return error;
  if (error instanceof FileChangedError) return fileProblem.changed(shown, error);
  if (error instanceof NoPlainFileError) {
    const { found } = error;
    return found === 'link'
      ? fileProblem.link(shown)
      : fileProblem[found === 'folder' ? 'folder' : 'noFile'](shown);
  }
  if (isPathMissing(error)) return fileProblem.missing(shown, error);
  // ELOOP is the system's code for a link where none may be followed, or for too many of them.
  return (error as NodeJS.ErrnoException).code === 'ELOOP'
    ? fileProblem.link(shown, error)
    : fileProblem.unreadable(shown, error);
}
