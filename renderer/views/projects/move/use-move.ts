/*
 * Carries a project move through the steps choosing, running, unanswered and done. `send` executes
 * the command while progress events fill in the running step. A fault other than 'saved' leads
 * back to choosing, unless it is retryable and the files were all copied; then the command is held
 * for a repeat.
 */
import { useEffect, useRef, useState } from 'react';
import type { ProjectCommand } from '../../../../main/contracts/product-api/projects/commands.ts';
import type { ProjectMoveProgress } from '../../../../main/contracts/product-api/projects/moves.ts';
import { useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { settleFolderCall } from '../folder-calls.ts';

type MoveCommand = Extract<ProjectCommand, { readonly kind: 'move' }>;

type MoveState =
  | { readonly step: 'choosing'; readonly refusal: string | null }
  | { readonly step: 'running'; readonly command: MoveCommand; readonly progress: ProjectMoveProgress | null }
  /** The files are copied and the cloud's answer is missing: only the very same command may follow. */
  | { readonly step: 'unanswered'; readonly command: MoveCommand; readonly refusal: string | null }
  | { readonly step: 'done'; readonly command: MoveCommand; readonly projectId: string | null };

export function useMove() {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const [state, setState] = useState<MoveState>({ step: 'choosing', refusal: null });
  // A ref, because `send` reads it after its awaits, when state from its own render would be out
  // of date.
  const copied = useRef(new Set<string>());
  useEffect(
    () =>
      desktop.onProjectMoveProgress((progress) => {
        if (progress.copied === progress.total) copied.current.add(progress.moveId);
        // Events for another move, or ones that come after the running step, leave the state as it
        // is.
        setState((now) =>
          now.step === 'running' && now.command.moveId === progress.moveId ? { ...now, progress } : now,
        );
      }),
    [desktop],
  );
  const send = async (command: MoveCommand) => {
    const { moveId } = command;
    setState({ step: 'running', command, progress: null });
    const outcome = await settleFolderCall(t, desktop.product['projects.execute']({ command }, moveId));
    // Awaited whatever the outcome, so the done step appears only after the project list was asked
    // again.
    await readings.reloadAll('projects.list');
    // The fault 'saved' counts as success but carries no project, hence the null id.
    if (outcome.ok || outcome.fault === 'saved') {
      setState({ step: 'done', command, projectId: outcome.ok ? (outcome.value?.id ?? null) : null });
    } else if (outcome.fault === 'cancelled') {
      setState({ step: 'choosing', refusal: t('files.move.cancelled') });
    } else if (outcome.retryable && copied.current.has(moveId)) {
      setState({ step: 'unanswered', command, refusal: outcome.refusal });
    } else {
      setState({ step: 'choosing', refusal: outcome.refusal });
    }
  };
  return {
    state,
    send: (command: MoveCommand) => void send(command),
    cancel: (moveId: string) => void settle(desktop.product['projects.cancelMove']({ moveId })),
  };
}
