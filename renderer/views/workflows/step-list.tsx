/*
 * Draws the steps of a workflow as a list of buttons that report the id of the pressed task. Icon,
 * label and the done look come from the rules in steps.ts, so the list agrees with the drawing of
 * the same workflow.
 */
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { PersonMark } from '../../parts/marks.tsx';
import { StatusIcon } from '../../parts/status.tsx';
import { dayText, localDay } from '../../rules/days.ts';
import css from './step-list.module.css';
import { shownStep, stepGroup, type Step } from './steps.ts';

/**
 * These are the fields that the rows and the two step rules read, so a caller need not have a
 * whole step.
 */
type Listed = Pick<
  Step,
  'id' | 'title' | 'status' | 'execution' | 'runStatus' | 'skippedAt' | 'dueOn' | 'owner'
>;

interface StepListProps {
  readonly steps: readonly Listed[];
  readonly onOpen: (taskId: string) => void;
}

/** The tasks of a workflow, one line each. */
export function StepList({ steps, onOpen }: StepListProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  // The comparison with this day is strict: a task that is due today is not late yet, one due
  // yesterday is.
  const today = localDay(now);
  return (
    <ul className={css.steps}>
      {steps.map((step) => {
        const { id, title, dueOn, owner } = step;
        // A done task loses its due date, so it cannot look late.
        const isDone = stepGroup(step) === 'done';
        const { status, label } = shownStep(step);
        return (
          <li key={id}>
            <button type="button" data-step onClick={() => onOpen(id)}>
              <StatusIcon status={status} label={t(label)} />
              <span className={classes(css.title, isDone && css.done)} title={title}>
                {title}
              </span>
              {dueOn && !isDone && (
                <span className={classes(css.due, dueOn < today && css.late)}>
                  {dayText(dueOn, now, texts)}
                </span>
              )}
              <PersonMark person={owner} size={18} />
            </button>
          </li>
        );
      })}
    </ul>
  );
}
