/*
 * Makes Office files readable by swapping the path of a read call for a temporary text file, and
 * puts the real path back when the call ends. The before hook obtains the text and leaves a
 * `Redirect` under the chat and call id; the after hook takes it to restore arguments, output and
 * title. Texts are cached by content, so several calls and files can share one. Disposal drops the
 * redirects and deletes the folder.
 */
import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Hooks, ToolCallInput } from '../../contracts/engine/plugin.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { extractOffice } from '../../office/file-text.ts';
import {
  MAX_OFFICE_SOURCE_BYTES,
  OfficeTextError,
  officeTextKind,
  type OfficeTextKind,
} from '../../office/office-kinds.ts';
import { sha256 } from '../../support/digest.ts';
import { inExactFolder } from '../../support/exact-path.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { FileChangedError, readSteadyFile } from '../../support/steady-file.ts';
import type { PluginContext } from '../entry/context.ts';

/**
 * Bounds the redirects of calls whose after hook never comes.
 */
const MAX_PENDING = 256;
const DESCRIPTION_LINE =
  '- This tool also reads Word (.docx), Excel (.xlsx) and PowerPoint (.pptx) files, returning their text, cell values and slide text. Legacy .doc, .xls and .ppt files are not supported.';
/**
 * The after hook appends ", not edit or write." to these texts, so they must not end with a full
 * stop.
 */
const WAYS_ON: Readonly<Record<OfficeTextKind, string>> = {
  document: 'To create or change it, use skill:document',
  presentation: 'To create or change it, use skill:presentation',
  spreadsheet:
    'Before doing more with this workbook (reading cells in pages, creating or changing it), load toolset:ostrel.excel and use its tools',
};

interface Extraction {
  readonly file: string;
  readonly lines: number;
  /**
   * Size on disk, compared later to tell whether the cached file is still whole.
   */
  readonly bytes: number;
}

interface Redirect {
  /**
   * The very object the before hook changed, kept so that the path can be restored in it.
   */
  readonly args: Record<string, unknown>;
  /**
   * The path as the model wrote it, perhaps relative; `source` is its absolute form.
   */
  readonly given: string;
  readonly source: string;
  readonly cached: string;
  readonly kind: OfficeTextKind;
}

/** Models number their calls, so two chats may use the same call id at once. */
const keyOf = ({ sessionID, callID }: ToolCallInput) => `${sessionID}/${callID}`;

/** Lets the engine's read tool read Office files, by pointing it at their text. Runs after the policy. */
export function createOfficeReadHooks({ directory, options }: PluginContext): Hooks {
  // Without a policy there are no hooks at all, so the read tool's description promises nothing
  // about Office files either.
  if (!options.toolPolicy) return {};
  const texts = new ExtractedTexts();
  const redirects = new BoundedMap<string, Redirect>(MAX_PENDING);
  return {
    async 'tool.execute.before'(call, output) {
      const { args, files } = output;
      const { filePath: given, offset } = args;
      if (call.tool !== 'read' || typeof given !== 'string') return;
      // An earlier call under this id may have failed before its end.
      redirects.delete(keyOf(call));
      const kind = officeTextKind(path.extname(given));
      if (!kind) return;
      const source = path.resolve(directory, given);
      const text = await texts.of(source, kind, files).catch((cause: unknown) => {
        // Only these two errors are worded for the model; others pass through unchanged.
        if (!(cause instanceof OfficeTextError || cause instanceof FileChangedError)) throw cause;
        throw new Error(`Cannot read ${given.split(/[/\\]/).at(-1)}: ${cause.message}`, { cause });
      });
      if (!text) return;
      // Judged by the extracted text before anything is redirected, so a refusal leaves nothing to
      // undo. For a text of 3 lines, offset 4 is refused.
      if (typeof offset === 'number' && offset > text.lines)
        throw new Error(`Offset ${offset} is out of range for this file (${text.lines} lines)`);
      redirects.set(keyOf(call), { args, given, source, cached: text.file, kind });
      args['filePath'] = text.file;
      // The file list has to follow the path, since the text file is what will be opened.
      output.files = [text.file];
    },

    'tool.execute.after'(call, result) {
      const redirect = redirects.get(keyOf(call));
      if (call.tool !== 'read' || !redirect) return;
      redirects.delete(keyOf(call));
      const { given, source, cached, kind } = redirect;
      // The call may end with another arguments object than it began with, so both get the given
      // path back.
      for (const args of [redirect.args, call.args]) args['filePath'] = given;
      // The replacement is a function because a string would expand patterns such as `$&` in a
      // file name.
      const output = (result.output ?? '').replace(`<path>${cached}</path>`, () => `<path>${source}</path>`);
      result.output = `${output}\n\n(Text extracted from this file by Ostrel; the file itself is unchanged. ${WAYS_ON[kind]}, not edit or write.)`;
      // On Windows, a file on another drive has no relative form and yields an absolute path; the
      // title then shows the source itself.
      const relative = path.relative(directory, source);
      result.title = relative === '' || path.isAbsolute(relative) ? source : relative;
      const display = result.metadata?.['display'];
      if (isPlainRecord(display)) Object.assign(display, { path: source });
    },

    'tool.definition'({ toolID }, output) {
      if (toolID === 'read') output.description = `${output.description.trimEnd()}\n${DESCRIPTION_LINE}\n`;
    },

    dispose() {
      redirects.clear();
      return texts.clear();
    },
  };
}

/** The text of each distinct content, as a file in a private temporary folder. */
class ExtractedTexts {
  /**
   * Extractions run one after another, so a second call for the same content finds the first one's
   * result. Clearing waits in the same queue and cannot remove the folder during a write.
   */
  readonly #queue = new SerialQueue();
  readonly #known = new Map<string, Extraction>();
  #folder: string | undefined;

  /** Undefined for whatever is no readable plain file: the engine's read reports on that. */
  async of(
    source: string,
    kind: OfficeTextKind,
    judged: readonly string[] | undefined,
  ): Promise<Extraction | undefined> {
    const real = await realpath(source).catch(() => undefined);
    // Links are resolved first, so the comparison concerns the file that will be read. With no
    // list, `judged?.includes` gives undefined, not false, and the check is passed.
    if (real === undefined || judged?.includes(real) === false) return undefined;
    const read = (place: string) => readSteadyFile(place, MAX_OFFICE_SOURCE_BYTES);
    // A file that changed during reading is reported; other read errors end as undefined.
    const bytes = await inExactFolder(real, read).catch((error: unknown) => {
      if (error instanceof FileChangedError) throw error;
    });
    if (bytes === undefined) return undefined;
    // Null means too large, unlike undefined, which leaves the file to the engine.
    if (bytes === null)
      throw new OfficeTextError('The file is larger than 64 MB and cannot be extracted as text.');
    return this.#queue.run(() => this.#extract(bytes, kind));
  }

  clear(): Promise<void> {
    return this.#queue.run(async () => {
      this.#known.clear();
      if (this.#folder !== undefined) await removeTree(this.#folder).catch(() => undefined);
      this.#folder = undefined;
    });
  }

  async #extract(content: Uint8Array, kind: OfficeTextKind): Promise<Extraction> {
    // The kind is part of the key because the same bytes are extracted differently as a document
    // and as a workbook.
    const key = `${sha256(content)}-${kind}`;
    const known = this.#known.get(key);
    const entry = known && (await lstatIfPresent(known.file));
    // A file that was deleted, replaced by something else or cut short is extracted again.
    if (known && entry?.isFile() && entry.size === known.bytes) return known;
    const text = await extractOffice(content, kind);
    // Made at the first extraction and again after a clear. The system's temporary folder may
    // itself be a link, so the resolved path is kept.
    this.#folder ??= await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-office-read-')));
    const file = path.join(this.#folder, `${key}.txt`);
    await replacePrivateFile(file, text);
    // Counts line breaks: "a\nb\n" splits into three pieces, giving 2 lines. Bytes are counted
    // rather than characters, because "ü" takes two in the file and the size check would otherwise
    // fail.
    const extraction = { file, lines: text.split('\n').length - 1, bytes: Buffer.byteLength(text) };
    this.#known.set(key, extraction);
    return extraction;
  }
}
