/*
 * Gives the model three ways to change files: replace a whole file, swap a piece of text, or apply
 * a patch across several files. All three go through change, which checks reach, asks for
 * permission and then queues the work, so that reading the old text and storing the new one form a
 * single queue entry. The new text is worked out in full first, and only then does writeText put
 * it on disk. What the chat has seen of a file is kept in known: replacing a file that holds text
 * depends on it, and a write brings it up to date.
 */
import { constants, lstat, open, readFile, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import type { FoundFiles } from '../../main/contracts/engine/parts.ts';
import { tool, type ToolContext, type ToolDefinition } from '../../main/contracts/engine/tool.ts';
import { messageOf } from '../../main/contracts/values/errors.ts';
import { atExactPath } from '../../main/support/exact-path.ts';
import { ignoreMissing } from '../../main/support/missing-file.ts';
import { UMASK_FILE_MODE, writeNewFile } from '../../main/support/new-file.ts';
import type { SerialQueue } from '../../main/support/serial-queue.ts';
import type { KnownTexts } from './known-texts.ts';
import { judgedTarget, realTarget, requireReach, shortPath, statOf } from './paths.ts';
import { applyHunks, inFormOf, parsePatch, replaceText, type FileChange } from './text-changes.ts';

/** Not every system can refuse a link while opening. */
const OVERWRITE = constants.O_RDWR | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

const filePath = z.string().min(1).describe('Absolute, or relative to the working folder');

/** Calls of one answer run side by side; `changes` keeps two edits of a file from undoing each other. */
export function writingTools(changes: SerialQueue, known: KnownTexts): Record<string, ToolDefinition> {
  // Reach and permission are settled for all files before the work enters the queue, so an open
  // question does not hold up other edits.
  async function change<Value>(
    files: string[],
    context: ToolContext,
    work: () => Promise<Value>,
  ): Promise<Value> {
    for (const file of files) await requireReach(file, context);
    await context.ask({ permission: 'edit', patterns: files, always: ['*'], metadata: { files } });
    return changes.run(async () => {
      // The turn may have been stopped while the question was open or the work was queued, so this
      // comes before anything is touched.
      context.abort.throwIfAborted();
      // It was moved, renamed or deleted. Made again, it would hide the files from the member.
      if (!(await statOf(context.directory))?.isDirectory())
        throw new Error(`The working folder does not exist: ${context.directory}`);
      return work();
    });
  }

  return {
    write: tool({
      description:
        'Write a file, and create the folders above it. An existing file is replaced: read it to its end first.',
      args: { filePath, content: z.string().describe('The whole text of the file') },
      async execute(args, context) {
        const file = path.resolve(context.directory, args.filePath);
        const found = await change([file], context, async () =>
          writeText(file, await replacement(file, args.content, context, known), context, known),
        );
        return {
          title: shortPath(file, context),
          output: `Wrote ${file}`,
          metadata: { filepath: file, found },
        };
      },
    }),

    edit: tool({
      description:
        'Replace a piece of text in a file. oldString must match exactly, without the line numbers that read ' +
        'shows, and only once unless replaceAll is set.',
      args: {
        filePath,
        oldString: z.string().min(1).describe('The text to replace'),
        newString: z.string().describe('What to put in its place'),
        replaceAll: z.boolean().optional().describe('Replace every occurrence'),
      },
      async execute({ oldString, newString, replaceAll = false, ...args }, context) {
        const file = path.resolve(context.directory, args.filePath);
        // Read, replace and write share one queue entry. With the read outside it, a second edit
        // of the same file could start from the text before the first edit and undo it.
        const found = await change([file], context, async () =>
          writeText(
            file,
            replaceText(await readText(file, context), oldString, newString, replaceAll),
            context,
            known,
          ),
        );
        return {
          title: shortPath(file, context),
          output: `Edited ${file}`,
          metadata: { filepath: file, found },
        };
      },
    }),

    apply_patch: tool({
      description: `Add, change, move and delete several files in one step. When a part does not fit, nothing is changed.
*** Begin Patch
*** Add File: new.txt
+every line begins with a plus
*** Update File: old.txt
*** Move to: optional-new-name.txt
@@ optional line above the place
 unchanged line
-removed line
+added line
*** Delete File: gone.txt
*** End Patch`,
      args: { patchText: z.string().min(1).describe('The whole patch') },
      async execute({ patchText }, context) {
        // Parsed ahead of change, because the permission question has to list each file that the
        // patch names.
        const patch = parsePatch(patchText);
        const resolve = (name: string) => path.resolve(context.directory, name);
        // A move touches two files, so its new name needs the reach check and the permission as
        // well: moving a.txt to b.txt puts both in named.
        const moved = patch.flatMap((entry) =>
          entry.kind === 'update' && entry.moveTo ? resolve(entry.moveTo) : [],
        );
        const named = [...patch.map((entry) => resolve(entry.path)), ...moved];
        const { files, found } = await change(named, context, async () => {
          // Planning only reads. A hunk that does not fit or a missing file throws here, before
          // carryOut has touched the disk.
          const outcome = await planPatch(patch, resolve, context, known);
          // An added file is reported as "update" too. Moving a.txt to b.txt gives a "delete" of
          // a.txt and an "update" of b.txt.
          const types = [...outcome].map(([filePath, text]) => ({
            filePath,
            type: text === null ? 'delete' : 'update',
          }));
          return { files: types, found: await carryOut(outcome, new Set(moved), context, known) };
        });
        return {
          title: files.map((file) => shortPath(file.filePath, context)).join(', '),
          output: files
            .map((file) => `${file.type === 'delete' ? 'Deleted' : 'Wrote'} ${file.filePath}`)
            .join('\n'),
          metadata: { files, found },
        };
      },
    }),
  };
}

/** The new text of every file that the patch touches; null for one that goes. */
async function planPatch(
  patch: readonly FileChange[],
  resolve: (name: string) => string,
  context: ToolContext,
  known: KnownTexts,
) {
  // The state of the files as the patch would leave them so far: no entry means untouched, a
  // string is the coming text, and null means gone. Later entries of the patch build on it instead
  // of on the disk.
  const outcome = new Map<string, string | null>();
  const exists = async (file: string) =>
    outcome.has(file) ? outcome.get(file) !== null : Boolean(await statOf(file));
  for (const entry of patch) {
    const file = resolve(entry.path);
    if (entry.kind === 'add') {
      const text = entry.lines.map((line) => `${line}\n`).join('');
      // A file that this patch has already deleted may be added again without the check in
      // replacement. Each line gets its own line end, so the lines "a" and "b" become "a\nb\n".
      outcome.set(file, outcome.get(file) === null ? text : await replacement(file, text, context, known));
      continue;
    }
    if (!(await exists(file))) throw new Error(`File not found: ${file}`);
    if (entry.kind === 'delete') {
      // Folders are refused while planning, so that the failure comes before the first write.
      if ((await statOf(file))?.isDirectory()) throw new Error(`Not a regular file: ${file}`);
      outcome.set(file, null);
      continue;
    }
    // A file changed earlier in the patch continues from its planned text, even an empty one,
    // which ?? keeps. Null cannot get here, since exists has already refused it.
    const text = applyHunks(outcome.get(file) ?? (await readText(file, context)), entry.hunks);
    const target = resolve(entry.moveTo ?? entry.path);
    // Also catches another spelling of the same file, which the deletion would take along.
    if (target !== file && (await exists(target))) throw new Error(`The new name is taken: ${target}`);
    // The order matters. Without a move, target equals file and the second set replaces the null.
    // With a move, both entries stay: the old name is null and the new one has the text.
    outcome.set(file, null).set(target, text);
  }
  return outcome;
}

/**
 * Carries out the plan in two passes, writes and then deletions. Nothing is rolled back when a
 * later file fails, so the error names the files that were already written.
 */
async function carryOut(
  outcome: ReadonlyMap<string, string | null>,
  moved: ReadonlySet<string>,
  context: ToolContext,
  known: KnownTexts,
): Promise<FoundFiles> {
  const found: FoundFiles = {};
  const written: string[] = [];
  try {
    for (const [file, text] of outcome) {
      if (text === null) continue;
      // Of a moved file, the chat may have seen no more than the lines that it changes.
      Object.assign(found, await writeText(file, text, context, known, !moved.has(file)));
      written.push(file);
    }
    // Deletions last: a move that fails half-way must not lose the file.
    for (const [file, text] of outcome) if (text === null) await remove(file, context);
    return found;
  } catch (error) {
    if (written.length === 0) throw error;
    throw new Error(`${messageOf(error)}\nWritten before that: ${written.join(', ')}`, { cause: error });
  }
}

async function readText(file: string, context: ToolContext): Promise<string> {
  const found = await statOf(file);
  // Comes before the read, because opening a named pipe could wait without end.
  if (!found?.isFile()) throw new Error(`${found ? 'Not a regular file' : 'File not found'}: ${file}`);
  const bytes = await atExactPath(await judgedTarget(file, context), (place) => readFile(place));
  try {
    // With fatal, invalid bytes throw instead of turning into replacement characters that would
    // then be written back. With ignoreBOM, a leading byte order mark stays in the text and so
    // survives the edit.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new Error(`The file is not UTF-8 text, and editing would damage it: ${file}`);
  }
}

/** The whole new text of a file. What the member wrote into it since the chat read it would be lost for good. */
async function replacement(
  file: string,
  text: string,
  context: ToolContext,
  known: KnownTexts,
): Promise<string> {
  const real = await judgedTarget(file, context);
  const earlier = await statOf(real);
  // A missing or empty file has nothing to lose, so the text is taken as it is.
  if (!earlier?.size) return text;
  // Read ahead of the check below, so that a file that is not UTF-8 fails with that reason and not
  // with the advice to read it to its end.
  const replaced = await readText(file, context);
  if (known.has(context.sessionID, real, earlier)) return inFormOf(replaced, text);
  throw new Error(
    `The file exists, and you have not seen all that it holds now. Nothing was changed: ${file}\n` +
      'Read it to its end first. Lines that are too long to be shown can only be changed with edit.',
  );
}

async function writeText(
  file: string,
  text: string,
  context: ToolContext,
  known: KnownTexts,
  isKnownWhenNew = true,
): Promise<FoundFiles> {
  const real = await judgedTarget(file, context);
  const earlier = await statOf(real);
  // Undefined means that there is no file yet, and passes.
  if (earlier?.isFile() === false) throw new Error(`Not a regular file: ${file}`);
  // Asked before the write, which changes the file's state. Editing a file that the chat knows
  // only in part does not make it known; a new file is known, unless the caller says otherwise, as
  // for a move.
  const isKnown = earlier ? known.has(context.sessionID, real, earlier) : isKnownWhenNew;
  const content = Buffer.from(text);
  const write = (folder: string) => {
    const place = path.join(folder, path.basename(real));
    return earlier ? overwrite(place, content) : writeNewFile(place, content, undefined, UMASK_FILE_MODE);
  };
  await atExactPath(path.dirname(real), write, { makeFolders: true });
  // The state is taken anew, since the write has changed it; with the old one, the next
  // replacement would be compared with a file that no longer exists in that form.
  const written = isKnown && (await statOf(real));
  if (written) known.saw(context.sessionID, real, written, [1, Infinity]);
  // The change time from before the write. A new file adds no entry.
  return earlier ? { [real]: earlier.ctimeMs } : {};
}

/**
 * A new file in its place would lose the owner, the attributes and the hard links. So it is the same file that gets the
 * new content, and its old content again when that fails, as on a full disk.
 */
async function overwrite(place: string, content: Uint8Array): Promise<void> {
  // One handle serves to read the old content and to write the new, and is closed on leaving the
  // function. The flags do not create a file, so one that vanished since the check makes the open
  // fail.
  await using handle = await open(place, OVERWRITE);
  const earlier = await handle.readFile();
  try {
    await setContent(handle, content);
  } catch (error) {
    // After a successful restore the first error goes on to the caller. Only a failed restore
    // replaces it, since the file may then hold a mixture.
    await setContent(handle, earlier).catch((cause: unknown) => {
      throw new Error('Writing failed, and what the file held before could not be put back.', { cause });
    });
    throw error;
  }
}

async function setContent(handle: FileHandle, content: Uint8Array): Promise<void> {
  // A write may take fewer bytes than offered, so the loop goes on from where it stopped.
  // Truncating drops the rest of a longer old text: with 10 old bytes and 4 new ones, bytes 4 to 9
  // remain until then. Empty content skips the loop and is handled by the truncation alone.
  for (let done = 0; done < content.length;)
    done += (await handle.write(content, done, content.length - done, done)).bytesWritten;
  await handle.truncate(content.length);
  // Network drives only notice here that they are full.
  await handle.sync();
}

/** Of a link, only the link itself. */
async function remove(file: string, context: ToolContext): Promise<void> {
  const real = await judgedTarget(file, context);
  // Only the folder is resolved, and the last name is kept as given, so that a link can be told
  // from what it points to.
  const parent = await realTarget(path.dirname(file));
  await atExactPath(parent, async (folder) => {
    const place = path.join(folder, path.basename(file));
    const isLink = (await lstat(place).catch(ignoreMissing))?.isSymbolicLink();
    // Anything but a link goes only if its place is exactly the judged path: with the parent
    // /srv/data and the name notes.txt, real must be /srv/data/notes.txt. Otherwise nothing is
    // removed.
    if (isLink || path.join(parent, path.basename(file)) === real) await rm(place, { force: true });
  });
}
