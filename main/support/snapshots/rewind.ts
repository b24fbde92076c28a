import type { RestoreRange, SnapshotStep } from './restore-files.ts';

/** What a chat keeps about its files while it is set back to an earlier message. */
export interface FileRewind {
  /** The files before the first rewind that stands. */
  readonly snapshot?: string | null | undefined;
  /** What the rewinds did, oldest first. Missing when the last one was cut short. */
  readonly steps?: readonly SnapshotStep[] | undefined;
}

/** The folder of one chat. Both fail as Git does, and give null where there is nothing to do. */
export interface ChatFiles {
  track(): Promise<string | null>;
  restore(range: RestoreRange): Promise<string | null>;
}

/** What the rewinds that stand did. `target` holds the files as the last one was to leave them. */
export function rewindSteps(
  { snapshot, steps }: FileRewind,
  target: string | null | undefined,
): readonly SnapshotStep[] {
  if (steps || !snapshot) return steps ?? [];
  // Cut short, it may have reached any of the files.
  return target ? [{ before: snapshot, after: target }] : [];
}

/** Undoes what the turns did. Without Git, or when it fails, the files stay as they are. */
export async function rewindFiles(
  files: ChatFiles,
  turns: readonly SnapshotStep[],
  rewound: FileRewind & { readonly steps: readonly SnapshotStep[] },
  save: (rewind: FileRewind) => unknown,
  onFailure: (error: unknown) => unknown,
): Promise<void> {
  const steps = [...turns, ...rewound.steps];
  const attempt = (work: Promise<string | null>) =>
    work.catch((error: unknown) => {
      onFailure(error);
      return null;
    });
  const current = steps.length > 0 ? await attempt(files.track()) : null;
  const snapshot = rewound.snapshot ?? current;
  // Saved before any file changes, so that a crash or a full disk cannot take away the way back.
  await save({ snapshot, steps: current === null ? rewound.steps : undefined });
  if (current === null) return;
  const after = await attempt(files.restore({ current, steps }));
  if (after !== null) await save({ snapshot, steps: [...rewound.steps, { before: current, after }] });
}

/** Undoes the rewinds. Fails when the files could not be put back: the chat then has to keep its way back. */
export async function bringBackFiles(files: ChatFiles, steps: readonly SnapshotStep[]): Promise<void> {
  const current = steps.length > 0 ? await files.track() : null;
  if (current !== null) await files.restore({ current, steps });
}
