/*
 * Replaces the files inside a tool's result with references to saved copies. Blocks under
 * `content` are handled by their type; other members are walked recursively, as is JSON found in a
 * text block. What proves to be a file goes to `ResultFiles.store` inside `safely`, which leaves a
 * failure where the file stood. The walker awaits one member at a time, so content met twice finds
 * its first copy and the limits are counted in order. If a failure was recorded, the finished
 * result is marked as an error.
 */
import { isUtf8 } from 'node:buffer';
import { ConnectorFailureEnvelopeSchema } from '../../contracts/agents/connector-failures.ts';
import { fieldsOf, isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { isVerbatimNumber, parseVerbatimJson } from '../../support/exact-json.ts';
import { decodeAttachmentData } from './encoding.ts';
import { AttachmentFailure } from './failure.ts';
import { ResultFiles } from './result-files.ts';
import type { AttachmentContext } from './save.ts';
import { isMimeType, signature } from './types.ts';

const MAX_LINKS = 100;
const MAX_LINK_CONTENTS = 100;
const MAX_INLINE_BASE64_LENGTH = 4096;
const MAX_DEPTH = 100;
const MIN_LEGACY_TEXT_BYTES = 32;

const ENCODED_KEYS: readonly string[] = ['data', 'blob', 'base64'];
const DATA_URL = /^data:([^;,]*);base64,/;
const OUTSIDE_BASE64 = /[^\w+/=-]/;

/** Returns the result of "resources/read". */
type ResourceReader = (uri: string) => Promise<unknown>;

/**
 * Saves every file in a tool's result and returns the result with references in their place.
 * The tool has run by now, so only a cancellation rejects: a file that cannot be saved is reported where it stood.
 */
export async function materializeConnectorResult(
  result: PlainRecord,
  context: AttachmentContext,
  readResource: ResourceReader,
): Promise<PlainRecord> {
  const failed = result['isError'] === true;
  const files = new ResultFiles(context, failed ? 'failed' : 'succeeded');
  const walker = new ResultWalker(files, context, readResource);
  const members: [string, unknown][] = [];
  for (const [key, value] of Object.entries(result)) {
    // `_meta` does not pass through: only a valid connector failure is kept from it, and only when
    // the tool itself reported an error.
    if (key === '_meta') {
      const { data } = ConnectorFailureEnvelopeSchema.safeParse(fieldsOf(value)['connectorFailure']);
      if (failed && data) members.push([key, { connectorFailure: data }]);
    } else {
      const isContent = key === 'content' && Array.isArray(value);
      members.push([key, await (isContent ? walker.blocks(value) : walker.walk(value, 0))]);
    }
  }
  // Work that succeeds does not look at the signal afterwards, so a cancellation during the last
  // save is noticed here.
  context.signal.throwIfAborted();
  const { lastFailure, execution } = files;
  // The failure members are spread last and so win over members of the same name. `isError` can be
  // true while `execution` says "succeeded": the tool ran, but a file of its result is not
  // available.
  return {
    ...Object.fromEntries(members),
    ...(lastFailure && { isError: true, error: lastFailure.error, execution }),
  };
}

class ResultWalker {
  readonly #files: ResultFiles;
  readonly #context: AttachmentContext;
  readonly #readResource: ResourceReader;
  /**
   * What each link became, by its URI. Failures are kept too, so a link that could not be read is
   * not tried again in this result.
   */
  readonly #links = new Map<string, unknown>();

  constructor(files: ResultFiles, context: AttachmentContext, readResource: ResourceReader) {
    this.#files = files;
    this.#context = context;
    this.#readResource = readResource;
  }

  async blocks(content: readonly unknown[]): Promise<unknown[]> {
    const blocks: unknown[] = [];
    for (const block of content) {
      // Blocks that are no records or are not meant for the assistant are dropped, so the list can
      // come out shorter.
      if (isPlainRecord(block) && isVisible(block)) blocks.push(await this.#block(block));
    }
    return blocks;
  }

  async walk(value: unknown, depth: number): Promise<unknown> {
    if (typeof value === 'string') return this.#dataUrl(value);
    if (!isContainer(value)) return value;
    this.#context.signal.throwIfAborted();
    // The outermost value has depth 0, so the 102nd container in a nest is the first to be
    // replaced by a failure.
    if (depth > MAX_DEPTH) return this.#files.failure(new AttachmentFailure('nesting_limit'));
    if (!isPlainRecord(value)) {
      const items: unknown[] = [];
      for (const item of value) items.push(isPlain(item) ? item : await this.walk(item, depth + 1));
      return items;
    }
    // Only file types get to `#block` from here, never "text", so it does not call `walk` again
    // and the depth cannot start over. A hidden block becomes null, which keeps the positions of
    // its neighbours in an array.
    if (isFileBlock(value)) return isVisible(value) ? this.#block(value) : null;
    if (isText(value['uri']) && isText(value['blob'])) return this.#resource(value, value['name']);
    const members: (readonly [string, unknown])[] = [];
    let file: unknown;
    for (const [key, member] of Object.entries(value)) {
      const encoded = ENCODED_KEYS.includes(key) && isText(member) && (await this.#encoded(member, value));
      // A saved file takes its encoded member out and is added as `file` after the others. Any
      // other outcome stays under the member's own key.
      if (encoded && 'file' in encoded) file = encoded.file;
      else members.push([key, encoded || (isPlain(member) ? member : await this.walk(member, depth + 1))]);
    }
    // Defined and not assigned, so that a key "__proto__" stays a key.
    return Object.fromEntries(file === undefined ? members : [...members, ['file', file]]);
  }

  async #block(block: PlainRecord): Promise<unknown> {
    const { type, text, data, resource, uri, name, mimeType } = block;
    switch (type) {
      case 'text':
        return textBlock(await this.#text(isText(text) ? text : ''));
      case 'image':
      case 'audio':
        return attachmentsBlock(
          await this.#files.safely(() => {
            // Checked inside the callback because `safely` also catches what is thrown before
            // there is a promise; outside it, one bad block would reject the whole result.
            if (!isMimeType(mimeType)) throw new AttachmentFailure('invalid_mime_type');
            return this.#files.store(decodeAttachmentData(data), undefined, mimeType);
          }),
        );
      case 'resource':
        return attachmentsBlock(await this.#resource(resource, fieldsOf(resource)['name']));
      case 'resource_link':
        if (!isText(uri))
          return attachmentsBlock(this.#files.failure(new AttachmentFailure('invalid_resource')));
        // A web link is passed on as a link and is not read.
        if (/^https?:\/\//i.test(uri)) return { type, uri, name, mimeType };
        if (!this.#links.has(uri))
          this.#links.set(uri, await this.#files.safely(() => this.#link(uri, name)));
        return attachmentsBlock(this.#links.get(uri));
      default:
        return textBlock('Unsupported MCP content block.');
    }
  }

  async #text(text: string): Promise<string> {
    // Only text that starts like an object or an array is parsed, so a plain number or a quoted
    // word stays as it came.
    if (!/^\s*[[{]/.test(text)) return text;
    let value: unknown;
    try {
      value = parseVerbatimJson(text);
    } catch {
      return text;
    }
    // The text is written anew, so its spacing may change. Verbatim numbers keep their digits:
    // 1234567890123456789 would be rounded as a double.
    return JSON.stringify(await this.walk(value, 0));
  }

  async #dataUrl(text: string): Promise<unknown> {
    // For "data:image/png;base64,iVBO" the head ends at the comma and the type is "image/png". A
    // URL with a parameter between type and "base64" does not match and stays text.
    const [head, mimeType] = DATA_URL.exec(text) ?? [];
    if (head === undefined) return text;
    return this.#files.safely(() =>
      this.#files.store(decodeAttachmentData(text.slice(head.length)), undefined, mimeType),
    );
  }

  /** Null for contents that are meant for the member only. */
  async #resource(contents: unknown, name: unknown): Promise<unknown> {
    const { uri, blob, text, mimeType } = fieldsOf(contents);
    if (!isVisible(fieldsOf(contents))) return null;
    return this.#files.safely(() => {
      // The blob goes before the text. An empty text still gives a Buffer, which is truthy, so it
      // is saved as an empty file; only contents with neither are refused.
      const bytes = isText(blob) ? decodeAttachmentData(blob) : isText(text) && Buffer.from(text);
      if (!isText(uri) || !bytes) throw new AttachmentFailure('invalid_resource');
      return this.#files.store(bytes, isText(name) ? name : lastSegment(uri), mimeType);
    });
  }

  async #link(uri: string, name: unknown): Promise<unknown[]> {
    // The map gains an entry only after this method ends, so with 100 links stored, the next new
    // URI is refused without being read.
    if (this.#links.size >= MAX_LINKS) throw new AttachmentFailure('attachment_limit');
    // Asked before the read, so that a call that has lost its right to write does not fetch
    // contents it could not save. The signal may fire during that wait, hence the second look.
    await this.#context.authorize();
    this.#context.signal.throwIfAborted();
    const { contents } = fieldsOf(await this.#readResource(uri));
    if (!Array.isArray(contents) || contents.length === 0 || contents.length > MAX_LINK_CONTENTS) {
      throw new AttachmentFailure('invalid_resource');
    }
    const saved: unknown[] = [];
    // Each entry has its own `safely` inside `#resource`, so one bad entry leaves the others
    // saved.
    for (const entry of contents) saved.push(await this.#resource(entry, name));
    return saved.filter((file) => file !== null);
  }

  /** What becomes of a member that may hold base64; false when it is ordinary data. */
  async #encoded(text: string, { filename, name, mimeType }: PlainRecord) {
    if (OUTSIDE_BASE64.test(text)) return false;
    const files = this.#files;
    const bytes = tryDecode(text);
    // Such a type also stands beside plain words, and many a word is valid base64.
    if (isText(mimeType) && mimeType.startsWith('text/') && !(bytes && isReadable(bytes))) return false;
    const shown = bytes && signature(bytes);
    // A known signature, a file name or a type beside the data marks it as a file; `name` alone
    // does not, since ordinary records have one too. Marked data that cannot be decoded is
    // reported as a failure and not passed on.
    if (shown || isText(filename) || isText(mimeType)) {
      const save = (content: Buffer) =>
        files.store(content, isText(filename) ? filename : name, isText(mimeType) ? mimeType : shown);
      const file = bytes
        ? await files.safely(() => save(bytes))
        : files.failure(new AttachmentFailure('invalid_attachment'));
      return { file };
    }
    // Unmarked base64 stays in place up to 4096 characters. Beyond that its text is saved
    // undecoded: 4000 bytes, for instance, make 5336 characters.
    if (!bytes || text.length <= MAX_INLINE_BASE64_LENGTH) return false;
    return {
      encodedSource: await files.safely(() =>
        files.store(Buffer.from(text), 'encoded-data.txt', 'text/plain'),
      ),
      encoding: /[-_]/.test(text) ? 'base64url' : 'base64',
      decoded: false,
    };
  }
}

/** UTF-8, or UTF-16 with its mark, or an older encoding: any few bytes could be text in one of those. */
function isReadable(bytes: Buffer): boolean {
  // Looked for before the control characters, because UTF-16 text has zero bytes in its Latin
  // letters.
  if (bytes.length >= 2 && [0xfeff, 0xfffe].includes(bytes.readUInt16BE(0))) return true;
  // oxlint-disable-next-line no-control-regex
  if (/[\0-\x08\x0e-\x1f]/.test(bytes.toString('latin1'))) return false;
  // The word "Text" is valid base64 for the bytes 4D EC 6D. They are not UTF-8 and are fewer than
  // 32, so the word is left alone.
  return isUtf8(bytes) || bytes.length >= MIN_LEGACY_TEXT_BYTES;
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isContainer(value: unknown): value is PlainRecord | readonly unknown[] {
  // A verbatim number may be an object too, and walking into it would take the number apart.
  return Array.isArray(value) || (isPlainRecord(value) && !isVerbatimNumber(value));
}

/** Holds no file. Most values are such, and waiting for each of them would be most of the work. */
function isPlain(value: unknown): boolean {
  return isText(value) ? !value.startsWith('data:') : !isContainer(value);
}

/** Many services use these type names for data of their own, so the block's members must be there too. */
function isFileBlock({ type, data, mimeType, resource, uri }: PlainRecord): boolean {
  if (type === 'image' || type === 'audio') return isText(data) && isText(mimeType);
  return type === 'resource' ? isPlainRecord(resource) : type === 'resource_link' && isText(uri);
}

function isVisible({ annotations }: PlainRecord): boolean {
  const { audience } = fieldsOf(annotations);
  // Without an audience list a block is visible; an empty list hides it.
  return !Array.isArray(audience) || audience.includes('assistant');
}

function tryDecode(text: string): Buffer | null {
  try {
    // "+" or "/" selects the standard alphabet, otherwise the URL-safe one is used. A text that
    // mixes both fails the strict comparison and gives null.
    return decodeAttachmentData(text, !/[+/]/.test(text));
  } catch {
    return null;
  }
}

function lastSegment(uri: string): string {
  const segment = (URL.parse(uri)?.pathname ?? uri).split('/').at(-1) ?? '';
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

const textBlock = (text: string) => ({ type: 'text', text });
const attachmentsBlock = (attachments: unknown) => textBlock(JSON.stringify({ attachments }));
