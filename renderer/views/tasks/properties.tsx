/*
 * Lays out a task's facts as rows of a label and a value, and puts an editing control in place of
 * the value where the member may change it. A row shows the pending value of its field if there is
 * one, else the task's own, so a choice appears before the task itself has changed. Choices go to
 * `changes.save` together with the task as it was shown, and a new owner passes through the send
 * check first. The pickers for people and for the start keep a little state of their own: the
 * members read so far, and a time typed but not yet saved.
 */
import { useState, type ReactNode } from 'react';
import { TASK_EXECUTIONS } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import type { EligibleTaskMemberView } from '../../../main/contracts/product-api/people/people.ts';
import { TASK_PRIORITIES } from '../../../main/contracts/work-items/records.ts';
import { useAccount } from '../../app/account.tsx';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { DayPicker } from '../../parts/day-picker.tsx';
import { TimeField } from '../../parts/time-field.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { Select } from '../../parts/menu.tsx';
import { PersonPicker } from '../../parts/person-picker.tsx';
import { PriorityIcon, StatusIcon } from '../../parts/status.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { dayText, localClock, localDay, momentText } from '../../rules/days.ts';
import { shownStatus } from '../../rules/tasks.ts';
import { useSendCheck } from '../folders/use-send-check.tsx';
import { AgentProperties } from './agent/properties.tsx';
import { ChangeNote } from './change-note.tsx';
import { fieldOf, type Changes, type TaskChanges, type TaskField, type TaskFields } from './changes.ts';
import { faultText } from './faults.ts';
import css from './panel.module.css';
import { RetriesProperty } from './retries.tsx';
import { isOverdue, may, statusGroup, type Task } from './task.ts';

interface PropertiesProps {
  readonly task: Task;
  readonly changes: TaskChanges;
  readonly pending: Changes;
}

/** The facts of a task. Those that the member may change show a field on hover and focus, and save at once. */
export function Properties({ task, changes, pending }: PropertiesProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { userId } = useAccount();
  const online = !useIsOffline();
  // The pending entry is tested, not its value, because null is a real choice. If the task has a
  // due date and the pending change is `{ value: null }`, the result is null and the row says that
  // there is no date.
  const valueOf = <Field extends TaskField>(field: Field) =>
    (pending[field] ? pending[field].value : fieldOf(task, field)) as TaskFields[Field];
  const save = <Field extends TaskField>(field: Field, value: TaskFields[Field]) =>
    changes.save(field, value, task);
  // The owner is saved by this callback; the picker itself calls only `sendCheck.send`. The
  // check's dialog has to be rendered too, which the owner row does beside the picker.
  const sendCheck = useSendCheck(task, (id) => save('ownerId', id));
  // Offline, every control falls back to plain text. The owner needs `reassign` instead of `edit`,
  // the due date takes either `edit` or `edit_due_date`, and the execution needs
  // `change_execution` on top of `edit`.
  const edit = online && may(task, 'edit');
  // These are the values as chosen, pending ones included. The reviewer row goes by this
  // `execution`, so it can appear as soon as another one is picked, while the agent's rows below
  // go by `task.execution` and wait until the task itself has changed.
  const [dueOn, starts, execution, priority] = [
    valueOf('dueOn'),
    valueOf('scheduledFor'),
    valueOf('execution'),
    valueOf('priority'),
  ];
  const day = (value: string | null) => (value === null ? t('tasks.noDate') : dayText(value, now, texts));
  const start = (value: string | null) =>
    value === null ? t('tasks.anyTime') : momentText(new Date(value), now, texts);
  // `children` show the pending value, while `theirs` is the task's own value as text. Callers
  // must therefore build `theirs` from `task`, not from `valueOf`, or the note could not tell the
  // two apart.
  const row = (field: TaskField, label: string, theirs: string, children: ReactNode) => (
    <div className={css.property}>
      <dt>{label}</dt>
      <dd>
        {children}
        <ChangeNote field={field} change={pending[field]} changes={changes} theirs={theirs} />
      </dd>
    </div>
  );
  // While the due date can be edited, lateness is judged with the chosen date put into a copy of
  // the task, so moving an overdue task to a later day clears the mark at once. The retries row is
  // for the owner alone, and only while the task is neither in error nor done.
  return (
    <dl className={css.properties}>
      <StatusProperty task={task} />
      {row(
        'execution',
        t('tasks.doneBy'),
        t(`tasks.executions.${task.execution}`),
        edit && may(task, 'change_execution') ? (
          <Select
            look="property"
            label={t('tasks.doneBy')}
            value={execution}
            options={TASK_EXECUTIONS.map((value) => ({ value, label: t(`tasks.executions.${value}`) }))}
            onChange={(value) => save('execution', value)}
          />
        ) : (
          t(`tasks.executions.${execution}`)
        ),
      )}
      {row(
        'priority',
        t('tasks.priority'),
        t(`tasks.priorities.${task.priority}`),
        edit ? (
          <PrioritySelect look="property" value={priority} onChange={(value) => save('priority', value)} />
        ) : (
          <span className={css.value}>
            <PriorityIcon priority={priority} />
            {t(`tasks.priorities.${priority}`)}
          </span>
        ),
      )}
      {row(
        'ownerId',
        t('tasks.owner'),
        task.owner.name,
        <>
          <PersonProperty
            task={task}
            role="owner"
            chosen={valueOf('ownerId')}
            editable={online && may(task, 'reassign')}
            onChoose={(id) => id !== null && void sendCheck.send(id)}
          />
          {sendCheck.dialog}
        </>,
      )}
      {row(
        'dueOn',
        t('tasks.due'),
        day(task.dueOn),
        edit || (online && may(task, 'edit_due_date')) ? (
          <DayPicker
            label={t('tasks.due')}
            value={dueOn}
            none={t('tasks.removeDate')}
            button={
              <button
                type="button"
                className={classes(css.field, isOverdue({ ...task, dueOn }, localDay(now)) && css.late)}
              >
                <span className="visually-hidden">
                  {t('common.pair', { label: t('tasks.due'), value: '' })}
                </span>
                {day(dueOn)}
              </button>
            }
            onChoose={(value) => save('dueOn', value)}
          />
        ) : (
          <span className={isOverdue(task, localDay(now)) ? css.late : undefined}>{day(dueOn)}</span>
        ),
      )}
      {(execution !== 'user' || task.reviewer) &&
        row(
          'reviewerId',
          t('tasks.reviewer'),
          task.reviewer?.name ?? t('common.nobody'),
          <PersonProperty
            task={task}
            role="reviewer"
            chosen={valueOf('reviewerId')}
            editable={edit}
            onChoose={(id) => save('reviewerId', id)}
          />,
        )}
      {row(
        'scheduledFor',
        t('tasks.starts'),
        start(task.scheduledFor),
        edit ? (
          <StartPicker
            value={starts}
            text={start(starts)}
            onChoose={(value) => save('scheduledFor', value)}
          />
        ) : (
          start(starts)
        ),
      )}
      {task.execution !== 'user' && <AgentProperties task={task} />}
      {task.retryEnabled &&
        task.execution !== 'user' &&
        task.owner.id === userId &&
        task.status !== 'error' &&
        statusGroup(task) !== 'done' && <RetriesProperty task={task} />}
    </dl>
  );
}

function StatusProperty({ task }: { readonly task: Task }) {
  const { t } = useTexts();
  const shown = shownStatus(task.status, statusGroup(task), task.skippedAt);
  const label = t(shown.label);
  // The icon already carries the label, so the same word beside it is hidden from screen readers
  // and not read twice.
  return (
    <div className={classes(css.property, css.wide)}>
      <dt>{t('tasks.status')}</dt>
      <dd>
        <span className={css.value}>
          <StatusIcon status={shown.status} label={label} />
          <span aria-hidden="true">{label}</span>
        </span>
      </dd>
    </div>
  );
}

interface PrioritySelectProps {
  readonly look?: 'property';
  readonly value: Task['priority'];
  readonly onChange: (value: Task['priority']) => void;
}

export function PrioritySelect({ look, value, onChange }: PrioritySelectProps) {
  const { t } = useTexts();
  // `look` is spread in only when given, so that `Select` gets no such prop at all otherwise,
  // rather than one that is undefined.
  return (
    <Select
      {...(look && { look })}
      label={t('tasks.priority')}
      value={value}
      options={TASK_PRIORITIES.map((priority) => ({
        value: priority,
        label: t(`tasks.priorities.${priority}`),
        icon: <PriorityIcon priority={priority} />,
      }))}
      onChange={onChange}
    />
  );
}

interface PersonPropertyProps {
  readonly task: Task;
  readonly role: 'owner' | 'reviewer';
  /**
   * May be a pending choice, and so neither the task's present owner nor its reviewer.
   */
  readonly chosen: string | null;
  readonly editable: boolean;
  readonly onChoose: (id: string | null) => void;
}

function PersonProperty({ task, role, chosen, editable, onChoose }: PersonPropertyProps) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  // Undefined until a read succeeds. An empty list counts as read.
  const [members, setMembers] = useState<readonly EligibleTaskMemberView[]>();
  // The task's own people come first, so a name can be shown before any member is read. With
  // `chosen` null nobody matches, since a missing reviewer yields an undefined id, not null.
  const known = [task.owner, task.reviewer, ...(members ?? [])].find((person) => person?.id === chosen);
  if (!editable) {
    return (
      <span className={css.value}>
        {known && <PersonMark person={known} size={18} />}
        <span className={css.name} title={known?.name}>
          {known?.name ?? t('common.nobody')}
        </span>
      </span>
    );
  }
  // Runs whenever the picker opens, but reads nothing once the members are there. A failed read
  // leaves them undefined, so the next opening tries again; the fault is told in a toast unless it
  // is `saved`.
  const readMembers = async () => {
    if (members) return;
    const outcome = await settle(desktop.product['tasks.eligibleMembers']({ taskId: task.id }));
    if (outcome.ok) setMembers(outcome.value);
    else if (outcome.fault !== 'saved') toast({ tone: 'critical', text: faultText(t, outcome.fault) });
  };
  // The chosen person is left out here because the next step puts them in front. With a, b and c
  // all eligible and b chosen, the list becomes b, a, c; without the filter b would stand there
  // twice.
  const eligible = members?.filter(
    ({ id, canOwnTask, canReviewTask }) => id !== chosen && (role === 'owner' ? canOwnTask : canReviewTask),
  );
  // The chosen person stays in the list even if no longer eligible, so the picker can still show
  // who it is.
  const people = [...(known ? [known] : []), ...(eligible ?? [])];
  // Only a reviewer can be taken away, so only that role offers the choice of nobody. The owner's
  // handler ignores null accordingly.
  return (
    <PersonPicker
      look="property"
      label={t(role === 'owner' ? 'tasks.owner' : 'tasks.reviewer')}
      personId={chosen}
      {...(role === 'reviewer' && { none: t('common.nobody') })}
      among={{ people, onOpen: () => void readMembers() }}
      onChoose={onChoose}
    />
  );
}

interface StartPickerProps {
  /**
   * An instant that `Date` can parse, or null when the task may start at any time.
   */
  readonly value: string | null;
  readonly text: string;
  readonly onChoose: (value: string | null) => void;
}

/**
 * Fills in when a day is chosen while no start is set, or while the time field is empty.
 */
const USUAL_START = '09:00';

function StartPicker({ value, text, onChoose }: StartPickerProps) {
  const { t } = useTexts();
  // Null means that the time is untouched. An emptied field is '' and stays empty on screen,
  // because `??` passes over null but not over ''.
  const [typed, setTyped] = useState<string | null>(null);
  const time = typed ?? (value === null ? USUAL_START : localClock(new Date(value)));
  const day = value === null ? null : localDay(new Date(value));
  // A day and time without an offset are read as local time and then saved in UTC: 09:00 chosen
  // two hours ahead of UTC is stored as 07:00Z. A null day clears the start. Resetting `typed`
  // first does no harm, as `time` still holds this render's value.
  const choose = (chosenDay: string | null) => {
    setTyped(null);
    onChoose(chosenDay && new Date(`${chosenDay}T${time || USUAL_START}`).toISOString());
  };
  return (
    <DayPicker
      label={t('tasks.starts')}
      value={day}
      none={t('tasks.anyTime')}
      button={
        <button type="button" className={css.field}>
          <span className="visually-hidden">{t('common.pair', { label: t('tasks.starts'), value: '' })}</span>
          {text}
        </button>
      }
      onChoose={choose}
    >
      <TimeField
        label={t('tasks.time')}
        value={time}
        onChange={setTyped}
        onBlur={() => {
          // Leaving the field saves only a time that was typed and has a day to belong to. Without
          // a day it stays in `typed` until one is chosen.
          if (day !== null && typed !== null) choose(day);
        }}
      />
    </DayPicker>
  );
}
