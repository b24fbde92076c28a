import { lstat } from 'node:fs/promises';
import type { EngineToolPart } from '../../contracts/engine/parts.ts';
import {
  ABSENT,
  differences,
  placeOf,
  setEntries,
  type SnapshotRepository,
  type SnapshotStep,
} from './restore-files.ts';

/** Disks round their times, and an outside agent reports a call a little late. */
const TIME_TOLERANCE_MS = 1000;

const NAME_CHARACTER = /[\p{L}\p{N}_.-]/u;

/**
 * The part of a step that the tool calls have made. What others did to the files meanwhile counts as done before it.
 * A new file is only the agent's when a call names it: while a command runs for minutes, the member makes some, too.
 */
export async function ownStep(
  repository: SnapshotRepository,
  { before, after }: SnapshotStep,
  calls: readonly EngineToolPart[],
): Promise<SnapshotStep> {
  const changes = [...(await differences(repository, before, after))];
  const isOwn = await Promise.all(
    changes.map(async ([name, [earlier, later]]) => {
      const file = placeOf(repository.workTree, name);
      // Nothing tells when a missing file went.
      const changedAt = later.mode === ABSENT ? null : (await lstat(file)).ctimeMs;
      const mayBeUnnamed = earlier.mode !== ABSENT;
      return calls.some(
        (call) =>
          wasRunning(call, changedAt) && ((mayBeUnnamed && call.tool === 'bash') || names(call, file)),
      );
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

function wasRunning({ state }: EngineToolPart, time: number | null): boolean {
  if (state.status === 'pending') return false;
  if (time === null) return true;
  const start = Number(state.metadata?.['startedAt'] ?? state.time.start);
  const end = 'end' in state.time ? state.time.end : Infinity;
  return time >= start - TIME_TOLERANCE_MS && time <= end + TIME_TOLERANCE_MS;
}

function names({ state: { input } }: EngineToolPart, file: Buffer): boolean {
  const name = file.toString().split(/[\\/]/).at(-1)!;
  const text = JSON.stringify(input).replaceAll(/\\[\\nrt]/g, ' ');
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const around = [text.charAt(at - 1), text.charAt(at + name.length)];
    if (!around.some((character) => NAME_CHARACTER.test(character))) return true;
  }
  return false;
}
