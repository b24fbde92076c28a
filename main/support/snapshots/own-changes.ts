import { lstat, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { toolsOfKind } from '../../contracts/agents/tool-kinds.ts';
import type { EngineToolPart, FoundFiles } from '../../contracts/engine/parts.ts';
import { fileUse } from './file-use.ts';
import {
  ABSENT,
  differences,
  placeOf,
  setEntries,
  type SnapshotRepository,
  type SnapshotStep,
} from './restore-files.ts';

/** Disks round their times, and an outside agent reports a call a little late. */
const TIME_TOLERANCE_MS = 250;
/** A longer command leaves the member time to save a file that it names. */
const MAX_BRIEF_MS = 3_000;
const MAX_SCRIPT_BYTES = 256 * 1024;

const READING_TOOLS = toolsOfKind('reads files');
const WRITING_TOOLS = toolsOfKind('changes files');

const WORD = /[\p{L}\p{N}_.-]+/gu;

/**
 * The part of a step that is sure to come from the tool calls; all else counts as done before it. No system tells which
 * program has written a file, and an agent's file that stays is less of a loss than a member's line that goes.
 */
export async function ownStep(
  repository: SnapshotRepository,
  { before, after }: SnapshotStep,
  calls: readonly EngineToolPart[],
): Promise<SnapshotStep> {
  const since = repository.takenAt(before);
  const changes = [...(await differences(repository, before, after))];
  const callsNaming = callsByName(calls.map((call) => [call, argumentsOf(call)]));
  const callsRunning = callsByName(
    await Promise.all(calls.map(async (call) => [call, await scriptsOf(call)] as const)),
  );
  const isOwn = await Promise.all(
    changes.map(async ([name, [earlier, later]]) => {
      const file = placeOf(repository.workTree, name);
      const fileName = path.basename(file.toString());
      const naming = callsNaming(fileName);
      // Nothing tells when a missing file went, but nobody loses anything when it comes back.
      if (later.mode === ABSENT) return naming.length > 0 || calls.some(({ tool }) => tool === 'bash');
      const isNew = earlier.mode === ABSENT;
      if (!isNew || naming.length > 0) return isMadeBy(naming, file, { since, isNew });
      return isMadeBy(callsRunning(fileName), file, { since, isNew: false });
    }),
  );
  if (!isOwn.includes(false)) return { before, after };
  const own = changes.filter((_, index) => isOwn[index]);
  // The index holds the files as they are now, and does so again afterwards.
  await setEntries(
    repository,
    own.map(([name, [earlier]]) => ({ name, ...earlier })),
  );
  const others = (await repository.run(['write-tree'])).toString().trim();
  await setEntries(
    repository,
    own.map(([name, [, later]]) => ({ name, ...later })),
  );
  return { before: others, after };
}

/** True when every change to the file that is known of may come from one of the calls. */
async function isMadeBy(
  calls: readonly EngineToolPart[],
  place: Buffer,
  { since, isNew }: { readonly since: number; readonly isNew: boolean },
): Promise<boolean> {
  const facts = calls.length > 0 && (await lstat(place).catch(() => null));
  if (!facts) return false;
  const fileName = path.basename(place.toString());
  const foundAt = (call: EngineToolPart) => foundBy(call)[place.toString()];
  const earlier = calls.flatMap((call) => foundAt(call) ?? []).filter((time) => time > since);
  return [facts.ctimeMs, ...earlier].every((time) =>
    calls.some((call) =>
      mayHaveChanged(call, time, { fileName, isNew: isNew && foundAt(call) === undefined }),
    ),
  );
}

function mayHaveChanged(
  { tool, state }: EngineToolPart,
  time: number,
  { fileName, isNew }: { readonly fileName: string; readonly isNew: boolean },
): boolean {
  if (state.status === 'pending' || READING_TOOLS.has(tool)) return false;
  // What fails without any output has been refused.
  if (state.status === 'error' && state.metadata?.['output'] === undefined) return false;
  const start = Number(state.metadata?.['startedAt'] ?? state.time.start);
  const end = 'end' in state.time ? state.time.end : Infinity;
  if (time < start - TIME_TOLERANCE_MS || time > end + TIME_TOLERANCE_MS) return false;
  if (isNew || WRITING_TOOLS.has(tool)) return true;
  const { command } = state.input;
  const use = typeof command === 'string' ? fileUse(command, fileName) : 'unknown';
  if (use === 'read') return false;
  // What was last changed so soon after the start has no later change of the member's either.
  return (use === 'written' ? time : end) - start <= MAX_BRIEF_MS;
}

function foundBy({ state }: EngineToolPart): FoundFiles {
  return (state.status !== 'pending' && (state.metadata?.['found'] as FoundFiles | undefined)) || {};
}

function argumentsOf({ state: { input } }: EngineToolPart): string {
  return JSON.stringify(input['filePath'] ?? input).replaceAll(/\\[\\nrt]/g, ' ');
}

/** The texts that a command names, one of which may be the script that it runs. */
async function scriptsOf(call: EngineToolPart): Promise<string> {
  if (call.tool !== 'bash') return '';
  const texts = Object.keys(foundBy(call)).map(async (file) => {
    const facts = await stat(file);
    // Whoever opens a pipe waits for its other end, and some files of the system, which say 0 bytes, never end.
    const isText = facts.isFile() && facts.size > 0 && facts.size <= MAX_SCRIPT_BYTES;
    return isText ? readFile(file, 'utf8') : '';
  });
  return (await Promise.allSettled(texts))
    .map((text) => (text.status === 'fulfilled' ? text.value : ''))
    .join('\n');
}

/** Returns a function that finds the calls in whose text a file's name stands. */
function callsByName(texts: readonly (readonly [EngineToolPart, string])[]) {
  const words = texts.flatMap(([call, text]) =>
    Array.from(new Set(text.match(WORD)), (word) => ({ word, call })),
  );
  const byWord = Map.groupBy(words, ({ word }) => word);
  return (fileName: string): readonly EngineToolPart[] => {
    if (fileName.replaceAll(WORD, '') === '') return (byWord.get(fileName) ?? []).map(({ call }) => call);
    // More than one word, such as "my notes.txt".
    return texts.filter(([, text]) => text.includes(fileName)).map(([call]) => call);
  };
}
