/*
 * Draws the head of a stage with its icon, its name and, where items do not stay, a short note
 * saying so. It is a button when the stage can be opened and plain content otherwise.
 */
import { useId, type ReactNode } from 'react';
import { runOn, stageLook } from '../../../main/contracts/boards/board-rules.ts';
import { useTexts } from '../../i18n/context.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import type { Board, Stage } from './board.ts';
import css from './templates.module.css';

interface StageHeadProps {
  readonly board: Board;
  readonly stage: Stage;
  /** Absent for somebody who cannot change the stage. */
  readonly onOpen: (() => void) | undefined;
}

export function StageHead({ board, stage, onOpen }: StageHeadProps) {
  const { t } = useTexts();
  // Since aria-label replaces the button's content as its name, the note reaches screen readers
  // through this id as the description.
  const noteId = useId();
  const passing = passingOf(board, stage.id);
  const content: ReactNode = (
    <>
      <StageIcon look={stageLook(stage, board)} />
      <span>
        {stage.name}
        {passing && <small id={noteId}>{t(`templates.${passing}`)}</small>}
      </span>
    </>
  );
  if (!onOpen) return <div className={css.head}>{content}</div>;
  return (
    <button
      type="button"
      aria-label={stage.name}
      aria-describedby={passing ? noteId : undefined}
      className={css.head}
      onClick={onOpen}
    >
      {content}
    </button>
  );
}

/** What happens to an item in a stage without tasks, where nothing waits. */
function passingOf(board: Board, stageId: string): 'runsThrough' | 'endsHere' | null {
  const end = runOn(board, stageId);
  // If runOn starting at stage A ends in stage B, the note on A says that items run through.
  if (end.stateId !== stageId) return 'runsThrough';
  // Null means that no note is shown.
  return end.finishes ? 'endsHere' : null;
}
