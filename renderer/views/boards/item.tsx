/*
 * Shows one item of a board from two readings, its board context and its workflow. ItemPanel shows
 * what the card already knows until both have arrived, then hands them to ItemDetails. That sorts
 * the steps by stage once and feeds the task list, the timeline and the comments from the result.
 * Dates, next step, note and history are parts with their own small rules.
 */
import { lazy, Suspense, useMemo, type ReactNode } from 'react';
import { stageLook } from '../../../main/contracts/boards/board-rules.ts';
import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { Fold } from '../../parts/fold.tsx';
import shared from '../../parts/panel.module.css';
import { PanelBar } from '../../parts/panel.tsx';
import { Pill, StatusIcon } from '../../parts/status.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { dayText, localDay } from '../../rules/days.ts';
import { ItemChatButton } from '../chats/area/project-chat.tsx';
import { runningFlow, stepsInOrder } from '../workflows/flow.ts';
import { StepList } from '../workflows/step-list.tsx';
import { nextStep, stepGroup, type Step, type Workflow } from '../workflows/steps.ts';
import { WorkflowMenu } from '../workflows/workflow-menu.tsx';
import { boardFaultText } from './faults.ts';
import { ItemHistory } from './history.tsx';
import { ItemComments } from './item-comments.tsx';
import { ItemFields } from './item-fields.tsx';
import css from './item.module.css';
import { ItemNote } from './note.tsx';
import { itemRequest, type Card } from './requests.ts';

/**
 * Loaded when it is first drawn; the Suspense around it has no fallback, so its place stays empty
 * until then.
 */
const ItemTimeline = lazy(() => import('./timeline/timeline.tsx'));

interface ItemPanelProps {
  readonly workflowId: string;
  /** What the board has of the item, shown until all of it has been read. */
  readonly known: Card | undefined;
  readonly onTask: (taskId: string) => void;
  readonly onClose: () => void;
}

/** Everything about one item of a board. */
export function ItemPanel({ workflowId, known, onTask, onClose }: ItemPanelProps) {
  const { t } = useTexts();
  const board = useReading('workflowBoards.request', itemRequest(workflowId));
  const work = useReading('workflows.load', { workflowId });
  const item = board.value?.context;
  const workflow = work.value;
  // Matters only while one of the two values is missing, since the details are drawn as soon as
  // both are there. A 'saved' fault is not shown as a failure and leaves the skeleton.
  const fault = board.fault ?? work.fault;
  // The name of the entity comes from the card until the item is read; with neither, the bar names
  // no place.
  const entity = item?.definition.entity ?? known?.entity;
  return (
    <div className={classes(shared.panel, css.item)}>
      <PanelBar place={entity ? [entity.name] : []} onClose={onClose}>
        {workflow && <ItemChatButton />}
        {workflow && <WorkflowMenu workflow={workflow} />}
      </PanelBar>
      <h2 className={classes(shared.title, css.title)}>{workflow?.title ?? known?.title}</h2>
      {item && workflow ? (
        <ItemDetails item={item} workflow={workflow} startedAt={known?.createdAt} onTask={onTask} />
      ) : fault && fault !== 'saved' ? (
        <Failure
          title={t('boards.itemFailed')}
          text={boardFaultText(t, fault)}
          onRetry={() => {
            // Both are read again, because the merged fault does not tell which of them failed.
            board.reload();
            work.reload();
          }}
        />
      ) : (
        <SkeletonRows count={6} />
      )}
    </div>
  );
}

interface ItemDetailsProps {
  readonly item: WorkflowBoardContext;
  readonly workflow: Workflow;
  /**
   * Undefined when the board had no card of the item at hand.
   */
  readonly startedAt: string | undefined;
  readonly onTask: (taskId: string) => void;
}

function ItemDetails({ item, workflow, startedAt, onTask }: ItemDetailsProps) {
  const { t } = useTexts();
  const { definition, stateId } = item;
  const stage = definition.states.find(({ id }) => id === stateId);
  // A finished or archived item has no next step, whatever its steps say.
  const next = workflow.completedAt || workflow.archivedAt ? null : nextStep(workflow);
  const steps = useMemo(() => {
    const running = runningFlow(workflow, item, { end: '', afterFailure: '' });
    // The lane of a step is the id of its stage, which the lookup by stage id below relies on.
    // Within a lane the order of stepsInOrder is kept.
    return Map.groupBy(stepsInOrder(running), ({ laneId }) => laneId);
  }, [item, workflow]);
  // Runs lane by lane, lanes in the order in which they first occur: a in lane 1, b in lane 2 and
  // c in lane 1 give a, c, b.
  const ordered = [...steps.values()].flat().map(({ step }) => step);
  // Follows the order of the definition. A stage without steps gets an empty array: the task list
  // skips it, while the timeline still receives it.
  const stages = definition.states.map(({ id, name }) => ({
    id,
    name,
    steps: steps.get(id)?.map(({ step }) => step) ?? [],
  }));
  // The step whose comments are open for writing. Without a next step it is the last one that is
  // not blocked; if there is none, the comments are left out.
  const current = next ?? ordered.findLast(({ status }) => status !== 'blocked');
  return (
    <>
      <p className={css.stage}>
        {stage && (
          <>
            <StageIcon look={stageLook(stage, definition)} />
            {stage.name}
          </>
        )}
        {workflow.archivedAt ? (
          <Pill>{t('workflows.archived')}</Pill>
        ) : (
          workflow.completedAt && <Pill tone="success">{t('boards.finished')}</Pill>
        )}
      </p>
      {workflow.description !== '' && <p className={css.description}>{workflow.description}</p>}
      <ItemDates workflow={workflow} startedAt={startedAt} />
      {next && <NextStep step={next} onOpen={() => onTask(next.id)} />}
      <ItemFields item={item} />
      <Section label={t('workflows.tasks')}>
        {stages.map(
          ({ id, name, steps: here }) =>
            here.length > 0 && (
              <div key={id} className={css.group}>
                <h4>{name}</h4>
                <StepList steps={here} onOpen={onTask} />
              </div>
            ),
        )}
      </Section>
      <Suspense>
        <ItemTimeline workflow={workflow} stages={stages} />
      </Suspense>
      {current && (
        <Section label={t('tasks.comments')}>
          <ItemComments steps={ordered} current={current} />
        </Section>
      )}
      <Section label={t('boards.note')}>
        <ItemNote workflowId={workflow.id} />
      </Section>
      <Fold folded label={t('boards.history')}>
        <ItemHistory workflowId={workflow.id} />
      </Fold>
    </>
  );
}

function ItemDates({ workflow, startedAt }: Pick<ItemDetailsProps, 'workflow' | 'startedAt'>) {
  const texts = useTexts();
  const now = useNow();
  const { id: workflowId, nodes, completedAt } = workflow;
  // Only the card and the history know when an item was started.
  const history = useReading('workflows.history', { workflowId }).value;
  // The card's own date wins over the history. If both are missing, the row is left out.
  const started = startedAt ?? history?.events.find(({ kind }) => kind === 'created')?.at;
  // The earliest due day among the steps that are not done. A done step due on the 3rd and open
  // ones due on the 9th and the 5th of a month give the 5th. Steps without a day add nothing, and
  // with no day left due is undefined. Sorting and the later comparison treat days as text, so
  // they must be written from the year down to the day.
  const [due] = nodes.flatMap((step) => (stepGroup(step) === 'done' ? [] : (step.dueOn ?? []))).toSorted();
  const dates = [
    { label: 'boards.started', day: started && localDay(new Date(started)) },
    { label: 'boards.nextDue', day: completedAt ? null : due },
    { label: 'boards.finished', day: completedAt && localDay(new Date(completedAt)) },
  ] as const;
  // A row without a day is dropped. The next due day counts as late only when it lies before
  // today; due today is not late.
  return (
    <dl className={css.dates}>
      {dates.map(
        ({ label, day }) =>
          day && (
            <div key={label}>
              <dt>{texts.t(label)}</dt>
              <dd className={classes(label === 'boards.nextDue' && day < localDay(now) && css.late)}>
                {dayText(day, now, texts)}
              </dd>
            </div>
          ),
      )}
    </dl>
  );
}

function NextStep({ step, onOpen }: { readonly step: Step; readonly onOpen: () => void }) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const group = stepGroup(step);
  // A review waits for the reviewer, or for the owner if no reviewer is set; any other step waits
  // for its owner.
  const person = step.attentionKind === 'review' ? (step.reviewer ?? step.owner) : step.owner;
  // Decides between the plain state and the state with a name, and fills the button. The
  // highlighted frame also needs the group 'needs_someone', so a step of one's own in another
  // group stays plain.
  const mine = person.id === userId;
  const label = t(`tasks.groups.${group}`);
  return (
    <section
      aria-label={t('tasks.nextStep')}
      className={classes(css.next, group === 'needs_someone' && mine && css.waiting)}
    >
      <StatusIcon status={group} label={label} />
      <div>
        <h3>{step.title}</h3>
        <p>{mine ? label : t('boards.with', { state: label, name: person.name })}</p>
      </div>
      <Button small look={mine ? 'filled' : 'outlined'} onClick={onOpen}>
        {t('boards.openTask')}
      </Button>
    </section>
  );
}

function Section({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <section className={css.section}>
      <h3>{label}</h3>
      {children}
    </section>
  );
}
