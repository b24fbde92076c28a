import { useCallback, useEffect, useRef, useState } from 'react';
import { useAccount } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import type { Step } from '../workflows/steps.ts';
import css from './item.module.css';
import type { MoveEffects } from './move-effects.ts';

interface Question extends MoveEffects {
  readonly title: string;
  readonly stage: string;
}

/** Asks before a move that skips or reopens a colleague's task. */
export function useMoveConfirmation() {
  const { t } = useTexts();
  const { userId } = useAccount();
  const [open, setOpen] = useState<Question | null>(null);
  const mounted = useRef(false);
  const answer = useRef<(agreed: boolean) => void>(() => undefined);
  // A move that nobody can confirm any more is declined, or its card would stay in the air.
  useEffect(() => {
    const decline = () => answer.current(false);
    mounted.current = true;
    return () => {
      mounted.current = false;
      decline();
    };
  }, []);
  const confirm = useCallback(
    (question: Question): Promise<boolean> => {
      const { skipped, reopened } = question;
      if ([...skipped, ...reopened].every(({ owner }) => owner.id === userId)) return Promise.resolve(true);
      if (!mounted.current) return Promise.resolve(false);
      answer.current(false);
      setOpen(question);
      return new Promise((resolve) => {
        answer.current = resolve;
      });
    },
    [userId],
  );
  const dialog = open && (
    <Confirmation
      title={t('boards.moveTitle', { title: open.title, stage: open.stage })}
      text={t('boards.moveText')}
      action={t('boards.move')}
      onConfirm={() => answer.current(true)}
      onClose={() => {
        answer.current(false);
        setOpen(null);
      }}
    >
      <AffectedTasks label={t('boards.moveSkips')} steps={open.skipped} />
      <AffectedTasks label={t('boards.moveReopens')} steps={open.reopened} />
    </Confirmation>
  );
  return { confirm, dialog };
}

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
