/*
 * Holds a move back until the member has agreed to its effects. confirm returns a promise: a move
 * without further effects resolves at once, another opens the dialog and leaves its resolve
 * function in a ref that the dialog calls later. One question waits at a time, and a newer one
 * declines it. The caller must render the returned dialog, or nobody can answer.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useAccount } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import type { Step } from '../workflows/steps.ts';
import css from './item.module.css';
import type { MoveEffects } from './move-effects.ts';
import type { BoardShape } from './requests.ts';

type Stage = BoardShape['states'][number];

interface Question extends MoveEffects {
  readonly title: string;
  readonly stage: Stage;
}

/** Asks before a move that runs on, finishes the item, or changes a colleague's task. */
export function useMoveConfirmation(stages: readonly Stage[]) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const [open, setOpen] = useState<Question | null>(null);
  const mounted = useRef(false);
  // Starts as a function that does nothing, so it can be called before any question was asked.
  const answer = useRef<(agreed: boolean) => void>(() => undefined);
  // A move that nobody can confirm any more is declined, or its card would stay in the air.
  useEffect(() => {
    const decline = () => answer.current(false);
    // Set here and not just as the initial value, because React may run an effect's cleanup and
    // then the effect again on the same component.
    mounted.current = true;
    return () => {
      mounted.current = false;
      decline();
    };
  }, []);
  const confirm = useCallback(
    (question: Question): Promise<boolean> => {
      // An item dropped on stage B that ends in B unfinished, with no colleague's task touched,
      // moves without a question.
      const staysThere = question.end.stateId === question.stage.id && !question.end.finishes;
      if (staysThere && !touchesOthers(question, userId)) return Promise.resolve(true);
      if (!mounted.current) return Promise.resolve(false);
      // Must come before the ref is overwritten, or the promise of the earlier question would
      // never settle.
      answer.current(false);
      setOpen(question);
      return new Promise((resolve) => {
        answer.current = resolve;
      });
    },
    [userId],
  );
  const textOf = (question: Question) => {
    const { stage, end } = question;
    const names = { stage: stage.name, end: stages.find(({ id }) => id === end.stateId)?.name ?? '' };
    // At least one part holds whenever the dialog opens, since confirm lets moves without any of
    // the three pass.
    return [
      end.stateId !== stage.id && t('boards.moveGoesOn', names),
      end.finishes && t('boards.moveFinishes', names),
      touchesOthers(question, userId) && t('boards.moveText'),
    ]
      .filter(Boolean)
      .join(' ');
  };
  const dialog = open && (
    <Confirmation
      title={t('boards.moveTitle', { title: open.title, stage: open.stage.name })}
      text={textOf(open)}
      critical={open.end.finishes}
      action={t('boards.move')}
      onConfirm={() => answer.current(true)}
      onClose={() => {
        // A promise keeps its first answer, so a false that follows the true of onConfirm changes
        // nothing.
        answer.current(false);
        setOpen(null);
      }}
    >
      <AffectedTasks label={t('boards.moveSkips')} steps={open.skipped} />
      <AffectedTasks label={t('boards.moveReopens')} steps={open.reopened} />
      <AffectedTasks label={t('boards.moveWithdraws')} steps={open.withdrawn} />
      <AffectedTasks label={t('boards.moveAwaits')} steps={open.awaited} />
    </Confirmation>
  );
  return { confirm, dialog };
}

/**
 * Awaited steps are listed in the dialog but do not by themselves lead to a question.
 */
const touchesOthers = ({ skipped, reopened, withdrawn }: MoveEffects, userId: string): boolean =>
  [...skipped, ...reopened, ...withdrawn].some(({ owner }) => owner.id !== userId);

function AffectedTasks({ label, steps }: { readonly label: string; readonly steps: readonly Step[] }) {
  if (steps.length === 0) return null;
  return (
    <section className={css.affected}>
      <h2>{label}</h2>
      <ul>
        {steps.map(({ id, title, owner }) => (
          <li key={id}>
            <PersonMark person={owner} size={22} />
            <p>
              {title}
              <small>{owner.name}</small>
            </p>
          </li>
        ))}
      </ul>
    </section>
  );
}
