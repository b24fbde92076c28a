/*
 * Draws the content of a task as labelled text without a single input of its own. `TaskFacts`
 * takes the same `TaskContent` value that the form edits, turns its choices into translated labels
 * and has the variables in both long texts marked. The deadline and the delay are first read out
 * of the setup by `deadlineOf` and `delayOf`, then put into words by the two helpers at the end.
 */
import type { ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { Texts } from '../../i18n/texts.ts';
import { deadlineOf, delayOf } from './agent-setup.ts';
import type { TaskContent } from './content.ts';
import { MayUse } from './may-use.tsx';
import css from './templates.module.css';
import { markVariables } from './variables.tsx';

interface TaskFactsProps {
  readonly value: TaskContent;
  /** Stands beside the priority. */
  readonly owner?: ReactNode;
  /** Stands between the instructions and the owner. */
  readonly children?: ReactNode;
}

/** The content of a task form as plain text, for somebody who cannot change it. */
export function TaskFacts({ value, owner, children }: TaskFactsProps) {
  const texts = useTexts();
  const { t } = texts;
  const { execution, priority, instructions, description, agentConfiguration: setup } = value;
  // Work done by the user has no agent, so what the agent may use and when it starts are left out,
  // even if the setup still holds a delay.
  const withAgent = execution !== 'user';
  return (
    <>
      <Fact label={t('tasks.doneBy')}>{t(`templates.executions.${execution}`)}</Fact>
      {instructions.trim() !== '' && (
        <Fact label={t('tasks.instructions')}>{markVariables(instructions)}</Fact>
      )}
      {withAgent && <MayUse setup={setup} editable={false} />}
      {children}
      <div className={css.pair}>
        {owner}
        <Fact label={t('tasks.priority')}>{t(`tasks.priorities.${priority}`)}</Fact>
      </div>
      <Fact label={t('tasks.due')}>{dueText(setup, texts)}</Fact>
      {withAgent && <Fact label={t('tasks.starts')}>{startText(setup, texts)}</Fact>}
      {description.trim() !== '' && <Fact label={t('tasks.description')}>{markVariables(description)}</Fact>}
    </>
  );
}

export function Fact({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <div className={css.field}>
      <span>{label}</span>
      <div className={css.fact}>{children}</div>
    </div>
  );
}

type Setup = TaskContent['agentConfiguration'];

function dueText(setup: Setup, { t }: Texts): string {
  const { days: count, day_kind: kind } = deadlineOf(setup);
  // Zero days has its own wording. Other counts choose the text by the kind of day, so 2
  // `business` days reads "2 working days after the start".
  return count === 0 ? t('templates.dueIn.sameDay') : t(`templates.dueIn.${kind}`, { count });
}

function startText(setup: Setup, { t, date }: Texts): string {
  const delay = delayOf(setup);
  if (!delay) return t('templates.starts.atOnce');
  const { days: count, time } = delay;
  const day = count === 0 ? t('templates.startsIn.sameDay') : t('templates.startsIn.later', { count });
  // The day in the string is only there to make a valid date, as just the time is printed. Without
  // a zone suffix it is parsed as local time, so no zone shifts the hour.
  return time === '' ? day : `${day}, ${date(new Date(`2000-01-01T${time}`), 'time')}`;
}
