/*
 * Turns a path from the model into a file page, a folder listing or an attachment. The path is
 * resolved and put to the permission check before anything of it is opened. Lines then stream into
 * a pager that stops at the first one that no longer fits. How far a file was shown goes to the
 * shared `KnownTexts`, on which the writing tools rely, and rule files met on the way up are
 * appended once for each set of shown rules.
 */
import { createReadStream } from 'node:fs';
import { lstat, readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { tool, type ToolContext, type ToolResult } from '../../main/contracts/engine/tool.ts';
import { MAX_MEDIA_BYTES } from '../../main/contracts/media/types.ts';
import { cutText, cutWhole } from '../../main/contracts/values/text.ts';
import { isInside } from '../../main/support/contained-path.ts';
import { atExactPath } from '../../main/support/exact-path.ts';
import { isPathMissing } from '../../main/support/missing-file.ts';
import { nativeMediaType } from '../../main/support/native-media.ts';
import type { KnownTexts } from './known-texts.ts';
import type { ToolOutputs } from './output.ts';
import { judgedTarget, requireReach, shortPath } from './paths.ts';

const MAX_LINE_LENGTH = 2_000;
const RULES_FILE = 'AGENTS.md';
const MAX_RULES_LENGTH = 12_000;
const MAX_RULES_BYTES = 1024 * 1024;

/**
 * The name only decides whether an attachment is tried. The type itself comes from the bytes, and
 * a text under such a name falls through to the paging below.
 */
const ATTACHED_NAME = /\.(?:png|jpe?g|gif|webp|pdf)$/i;

/** `shownRules` holds the rule files that the model has in its context already. */
export function readTool(outputs: ToolOutputs, shownRules: Set<string>, known: KnownTexts) {
  return tool({
    description: `Read a file, or list a folder.
- Lines come numbered, as "12: text". At most ${outputs.maxLines} are returned; go on with offset.
- Lines longer than ${MAX_LINE_LENGTH} characters are cut.
- Images and PDFs are returned as attachments; read_media, where offered, also reads large ones.
- Read several files at once when you know that you need them.`,
    args: {
      filePath: z.string().min(1).describe('Absolute, or relative to the working folder'),
      offset: z.int().min(0).optional().describe('The first line to read, counted from 1'),
      limit: z.int().positive().optional().describe('How many lines to read'),
    },
    // An offset of 0 passes the schema and is raised to 1 later. The infinite limit is brought
    // down to `maxLines` there too.
    async execute({ filePath, offset = 1, limit = Infinity }, context): Promise<ToolResult> {
      const file = path.resolve(context.directory, filePath);
      const real = await judgedTarget(file, context);
      await requireReach(file, context, outputs.folder);
      await context.ask({ permission: 'read', patterns: [file], always: ['*'], metadata: {} });
      const read = (place: string) => readPlace(place, { file, real }, { offset, limit }, context);
      return atExactPath(real, read).catch((error: unknown) => {
        throw isPathMissing(error) ? new Error(`File not found: ${file}`) : error;
      });
    },
  });

  /** `place` leads to the file that `file` names, which is `real`. */
  async function readPlace(
    place: string,
    { file, real }: { readonly file: string; readonly real: string },
    { offset, limit }: { readonly offset: number; readonly limit: number },
    context: ToolContext,
  ): Promise<ToolResult> {
    // Taken before the content is read, so `known.saw` gets the state of the file from before its
    // first line was read.
    const found = await stat(place);
    // A pipe or a device would never end.
    if (!found.isFile() && !found.isDirectory()) throw new Error(`Not a regular file: ${file}`);

    const title = shortPath(file, context);
    const heading = `<path>${file}</path>`;
    if (found.isFile() && ATTACHED_NAME.test(file)) {
      // Checked before `readFile`, which would load the whole file into memory.
      if (found.size > MAX_MEDIA_BYTES)
        throw new Error(`The file is too large to be attached: ${file}\nTry read_media.`);
      const bytes = await readFile(place);
      const mime = nativeMediaType(bytes);
      if (mime) {
        const url = `data:${mime};base64,${bytes.toString('base64')}`;
        const attachment = { type: 'file', mime, url, filename: path.basename(file) } as const;
        return { title, output: `${heading}\nThe file is attached.`, attachments: [attachment] };
      }
      // An error page that was saved under a picture's name can still be read.
      if (bytes.includes(0))
        throw new Error(`The file is cut off, damaged or not of the type that its name says: ${file}`);
    }

    // The generator does not run until `readPage` iterates it, so a binary file is refused there
    // and not here.
    const [tag, lines] = found.isFile()
      ? ['content', linesOf(place, file, context.abort)]
      : ['entries', await entriesOf(place)];
    const span = {
      first: Math.max(1, offset),
      count: Math.min(limit, outputs.maxLines),
      bytes: outputs.maxBytes,
    };
    const page = await readPage(lines, span, found.isFile());
    // The range ends before `next`. With ten lines a page, a file of 15 lines gives 1 to 11 at
    // first, then 11 to Infinity with offset 11. Attachments have returned earlier and are not
    // recorded.
    if (found.isFile()) known.saw(context.sessionID, real, found, [span.first, page.next]);
    // Comes after the page, since it marks rules as shown: a read that fails must not use them up.
    const rules = found.isFile() ? await unseenRules(file, context, shownRules) : [];
    return {
      title,
      output: [
        heading,
        `<${tag}>`,
        ...page.lines,
        `</${tag}>`,
        page.footer,
        ...rules.map(({ text }) => text),
      ].join('\n'),
      metadata: { truncated: page.truncated, rules: rules.map(({ file }) => file) },
    };
  }
}

async function readPage(
  source: AsyncIterable<string> | Iterable<string>,
  span: { readonly first: number; readonly count: number; readonly bytes: number },
  numbered: boolean,
) {
  const lines: string[] = [];
  let number = 0;
  let firstCut = Infinity;
  let room = span.bytes;
  for await (const line of source) {
    number += 1;
    if (number < span.first) continue;
    const shown = (numbered ? `${number}: ` : '') + cutText(line, MAX_LINE_LENGTH);
    // The extra byte is the line break that `join` adds: "12: text" costs 9.
    room -= Buffer.byteLength(shown) + 1;
    // Tested only once a further line has arrived, so a file of exactly `count` lines counts as
    // ended. The first line passes even if it alone exceeds the bytes; otherwise the next offset
    // would never move on.
    if (lines.length === span.count || (room < 0 && lines.length > 0)) {
      const footer = `(There is more. Go on with offset ${number}.)`;
      return { lines, truncated: true, footer, next: Math.min(firstCut, number) };
    }
    // A cut line was not seen whole, so the range reported as seen stops before it, though the
    // page goes on.
    if (line.length > MAX_LINE_LENGTH) firstCut = Math.min(firstCut, number);
    lines.push(shown);
  }
  if (span.first > Math.max(1, number))
    throw new Error(`The offset is beyond the end: there are ${number} lines.`);
  return { lines, truncated: false, footer: `(End. Lines in all: ${number}.)`, next: firstCut };
}

/** Holds no more of a line than can be shown, however long it is. */
async function* linesOf(place: string, file: string, signal: AbortSignal): AsyncGenerator<string> {
  let rest = '';
  for await (const chunk of createReadStream(place, { encoding: 'utf8', signal }) as AsyncIterable<string>) {
    if (chunk.includes('\0')) throw new Error(`This is a binary file, which cannot be read as text: ${file}`);
    const lines = (rest + chunk).split(/\r?\n/);
    // Keeps the unfinished line for the next chunk, also when "\r" and "\n" are torn apart. Two
    // characters more than can be shown leave 2,001 after a closing "\r" is split off, so the line
    // still counts as cut.
    rest = (lines.pop() ?? '').slice(0, MAX_LINE_LENGTH + 2);
    yield* lines;
  }
  // A final line break leaves nothing here: "a\nb\n" has two lines, as "a\nb" has.
  if (rest) yield rest;
}

async function entriesOf(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  // Sorted because pages are asked for by offset and need the same order each time. A link to a
  // folder gets no slash, as the entry describes the link itself.
  return entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
}

/** The rules of the subfolders above the file. Those of the working folder itself are in the system prompt. */
async function unseenRules(file: string, { directory }: ToolContext, shown: Set<string>) {
  const found: { file: string; text: string }[] = [];
  // Climbs from the innermost folder outwards, while `unshift` puts the outermost rules first, so
  // the closest ones are read last.
  for (let folder = path.dirname(file); isInside(directory, folder); folder = path.dirname(folder)) {
    const rulesFile = path.join(folder, RULES_FILE);
    // The tool policy has not judged this file, so a link to somewhere else is not followed.
    const entry = await lstat(rulesFile).catch(() => undefined);
    if (!entry?.isFile() || entry.size > MAX_RULES_BYTES || rulesFile === file || shown.has(rulesFile))
      continue;
    // Marked before the file is awaited, so that parallel reads with the same set do not show the
    // rules twice.
    shown.add(rulesFile);
    const rules = cutWhole(await readFile(rulesFile, 'utf8').catch(() => ''), MAX_RULES_LENGTH).trim();
    if (rules)
      found.unshift({
        file: rulesFile,
        text: `<system-reminder>\nRules from ${rulesFile}:\n${rules}\n</system-reminder>`,
      });
  }
  return found;
}
