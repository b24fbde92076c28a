import { readdir, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { EngineMessage, EnginePart } from '../../main/contracts/engine/parts.ts';
import { SAVED_OUTPUT_POINTER } from '../../main/contracts/engine/plugin.ts';
import { ensurePrivateFolder, PRIVATE_FILE_MODE } from '../../main/support/private-file.ts';
import type { Configuration } from '../configuration.ts';
import { createId } from '../identifiers.ts';

const RETENTION_MS = 7 * 86_400_000;
/** Nobody guesses such a name. */
const FILE_NAME = /\btool_[\da-f]{32}\b/g;

/** Keeps tool results small enough for a model; the whole of a long one goes to a file that it can read. */
export class ToolOutputs {
  readonly folder: string;
  readonly maxBytes: number;
  readonly maxLines: number;

  constructor(dataFolder: string, limits: Configuration['tool_output']) {
    this.folder = path.join(dataFolder, 'tool-output');
    this.maxBytes = limits.max_bytes;
    this.maxLines = limits.max_lines;
  }

  async fit(output: string, keep: 'start' | 'end'): Promise<string> {
    const kept = this.#cut(output, keep);
    if (kept === output) return output;
    const file = path.join(this.folder, createId('tool'));
    let pointer = SAVED_OUTPUT_POINTER + file;
    try {
      await ensurePrivateFolder(this.folder);
      await writeFile(file, output, { mode: PRIVATE_FILE_MODE, flag: 'wx' });
    } catch {
      // The tool has run; failing the call now would make the model run it again.
      pointer = 'The full output could not be saved.';
    }
    return `${kept}\n\n(Only the ${keep} of the output is shown.) ${pointer}`;
  }

  /** The saved ones of which a chat was told, be it by its own tools or by the chat that gave it its task. */
  namedIn(history: readonly EngineMessage[]): string[] {
    const texts = history.flatMap(({ parts }) => parts.map(textOf));
    const names = new Set(texts.flatMap((text) => text.match(FILE_NAME) ?? []));
    return Array.from(names, (name) => path.join(this.folder, name));
  }

  async removeOld(): Promise<void> {
    for (const name of await readdir(this.folder).catch(() => [])) {
      const file = path.join(this.folder, name);
      if ((await stat(file)).mtimeMs < Date.now() - RETENTION_MS) await rm(file, { force: true });
    }
  }

  #cut(output: string, keep: 'start' | 'end'): string {
    const bytes = Buffer.from(output);
    let text = output;
    if (bytes.length > this.maxBytes) {
      const piece = keep === 'start' ? bytes.subarray(0, this.maxBytes) : bytes.subarray(-this.maxBytes);
      // The cut may fall inside a character.
      text = piece.toString().replace(/^\uFFFD+|\uFFFD$/g, '');
    }
    const lines = text.split('\n');
    return (keep === 'start' ? lines.slice(0, this.maxLines) : lines.slice(-this.maxLines)).join('\n');
  }
}

function textOf(part: EnginePart): string {
  if (part.type === 'text') return part.text;
  if (part.type !== 'tool') return '';
  const { state } = part;
  return state.status === 'completed' ? state.output : state.status === 'error' ? state.error : '';
}
