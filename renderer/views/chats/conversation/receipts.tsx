/*
 * Draws cards for what an agent saved: tasks, workflow runs, automations and templates. Each kind
 * chooses its icon, facts and destination and leaves the layout to `Receipt`. Facts are written as
 * conditions whose empty results `Receipt` drops. Nearly everything comes from the card as it was
 * saved; only the name of a workflow run and the project of an automation are looked up afresh.
 */
import { ChevronRight, LayoutTemplate, Repeat2, SquareCheck, Workflow } from 'lucide-react';
import type { ReactNode } from 'react';
import type {
  AutomationNavigationCard,
  TaskNavigationCard,
  WorkflowRunNavigationCard,
} from '../../../../main/contracts/chat/cards.ts';
import type { TemplateNavigationCard } from '../../../../main/contracts/templates/results.ts';
import { useCurrentProject } from '../../../app/current-project.ts';
import { useNavigation } from '../../../app/route.tsx';
import { useReading } from '../../../data/context.tsx';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { PriorityIcon, StatusIcon } from '../../../parts/status.tsx';
import { dayText, momentText } from '../../../rules/days.ts';
import { shownStatus, taskStatusGroup } from '../../../rules/tasks.ts';
import css from './receipts.module.css';

interface ReceiptProps {
  readonly icon: ReactNode;
  readonly title: string;
  /** Empty ones are left out. */
  readonly facts: readonly (string | false | null | undefined)[];
  /**
   * Without it the title is plain text and the arrow is left out.
   */
  readonly onOpen?: () => void;
  readonly children?: ReactNode;
}

/** What an agent saved, as it was at that moment. The whole card opens the item. */
export function Receipt({ icon, title, facts, onOpen, children }: ReceiptProps) {
  // The filter drops false, null, undefined and empty strings before joining, so 'Created', false
  // and 'Due Monday' give 'Created · Due Monday' without a stray dot.
  return (
    <div role="group" aria-label={title} className={css.card}>
      <span className={css.icon}>{icon}</span>
      <div className={css.text}>
        {onOpen ? (
          <button type="button" className={css.title} onClick={onOpen}>
            {title}
          </button>
        ) : (
          <span className={css.title}>{title}</span>
        )}
        <p className={css.facts}>{facts.filter(Boolean).join(' · ')}</p>
        {children}
      </div>
      {onOpen && <ChevronRight className={css.arrow} size={16} strokeWidth={1.75} aria-hidden="true" />}
    </div>
  );
}

export function TaskCard({ card }: { readonly card: TaskNavigationCard }) {
  const texts = useTexts();
  const { t } = texts;
  const { go } = useNavigation();
  const now = useNow();
  // A card without an action or status reads as a task just created and not started.
  const { taskId, title, action = 'created', status = 'not_started', executionType, priority, dueOn } = card;
  // The group depends on whether the task is left to the user alone, so the same status can have
  // another icon and label where an agent takes part.
  const shown = shownStatus(status, taskStatusGroup(status, executionType !== 'user'));
  // 'finished' with 'needs_attention' becomes 'submitted', because the work still waits for
  // someone's review; 'finished' with 'completed' stays as it is. A suggestion overrides both in
  // the facts below.
  const done = action === 'finished' && status === 'needs_attention' ? 'submitted' : action;
  // Only a high or critical priority is mentioned.
  return (
    <Receipt
      icon={<StatusIcon status={shown.status} label={t(shown.label)} />}
      title={title}
      facts={[
        t(card.suggestion ? 'receipts.suggested' : `receipts.task.${done}`),
        executionType !== 'user' && t(`tasks.executions.${executionType}`),
        dueOn && t('receipts.due', { day: dayText(dueOn, now, texts) }),
      ]}
      onOpen={() => go({ view: 'tasks', taskId })}
    >
      {card.description && <p className={css.description}>{card.description}</p>}
      {(priority === 'high' || priority === 'critical') && (
        <p className={css.priority}>
          <PriorityIcon priority={priority} />
          {t(`tasks.priorities.${priority}`)}
        </p>
      )}
    </Receipt>
  );
}

export function WorkflowRunCard({ card }: { readonly card: WorkflowRunNavigationCard }) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const { workflowRunId, action, stage, stages, fieldCount } = card;
  // The card carries no name for the run. Until the reading has a value, or if it never gets one,
  // this is undefined.
  const name = useReading('workflows.load', { workflowId: workflowRunId }).value?.title;
  const done = t(`receipts.run.${action}`);
  // Without a name, what was done becomes the title, and `name && done` then keeps it out of the
  // facts so that it is not said twice. A field count of 0 is still shown, since only undefined
  // leaves it out.
  return (
    <Receipt
      icon={<Workflow size={16} strokeWidth={1.75} aria-hidden="true" />}
      title={name ?? done}
      facts={[
        name && done,
        stage && t('receipts.stage', { stage }),
        fieldCount !== undefined && t('receipts.fields', { count: fieldCount }),
      ]}
      onOpen={() => go({ view: 'workflows', workflowId: workflowRunId })}
    >
      {stages && (
        <ol className={css.stages} aria-label={t('receipts.stages')}>
          {[...stages.entries()].map(([place, { name, current }]) => (
            <li key={place} aria-current={current ? 'step' : undefined}>
              {name}
            </li>
          ))}
        </ol>
      )}
    </Receipt>
  );
}

interface AutomationCardProps {
  readonly card: AutomationNavigationCard;
  /** The chat's project; none for the Private one. */
  readonly chatProjectId: string | null | undefined;
}

export function AutomationCard({ card, chatProjectId }: AutomationCardProps) {
  const { go } = useNavigation();
  const { projects, choose } = useCurrentProject();
  const { value: own } = useReading('tasks.recurrences', { taskId: null });
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { automationId, title, outcome, active, nextRunAt } = card;
  // The automation's own project comes first, then the chat's, then the private one. If the
  // recurrences are not read yet and `chatProjectId` is null, the private project's id is the
  // result.
  const projectId =
    own?.find(({ id }) => id === automationId)?.projectId ??
    chatProjectId ??
    projects.find(({ kind }) => kind === 'private')?.id;
  // A missing time becomes an invalid date. Any comparison with it is false, so `next > now`
  // leaves out the next run just as it does for a time that has passed.
  const next = new Date(nextRunAt ?? Number.NaN);
  return (
    <Receipt
      icon={<Repeat2 size={16} strokeWidth={1.75} aria-hidden="true" />}
      title={title}
      facts={[
        t(`receipts.automation.${outcome}`),
        active
          ? next > now && t('projects.nextRun', { time: momentText(next, now, texts) })
          : t('receipts.paused'),
      ]}
      onOpen={() => {
        // The project is chosen before the view changes, so that the automations open in the right
        // one. If none is known, the current project stays.
        if (projectId !== undefined) choose(projectId);
        go({ view: 'automations', automationId });
      }}
    />
  );
}

export function TemplateCard({ card }: { readonly card: TemplateNavigationCard }) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const {
    kind,
    branchId,
    title,
    outcome = 'created',
    description,
    execution,
    stepCount,
    states = [],
    steps = [],
  } = card;
  // Whatever is not a workflow template gets the icon of a task.
  const Icon = kind === 'workflow_template' ? LayoutTemplate : SquareCheck;
  // A single state would say little, so the steps are listed instead: one state with three steps
  // gives three step titles, two states give their two names.
  const outline = states.length > 1 ? states.map(({ name }) => name) : steps.map((step) => step.title);
  // A task count of 0 is shown, and an execution by the user alone goes unmentioned. With neither
  // states nor steps to list, the outline is left out.
  return (
    <Receipt
      icon={<Icon size={16} strokeWidth={1.75} aria-hidden="true" />}
      title={title}
      facts={[
        t(`receipts.${kind}.${outcome}`),
        stepCount !== undefined && t('receipts.taskCount', { count: stepCount }),
        execution && execution !== 'user' && t(`tasks.executions.${execution}`),
      ]}
      onOpen={() => go({ view: 'library', libraryItem: { id: branchId, componentType: kind } })}
    >
      {description && <p className={css.description}>{description}</p>}
      {outline.length > 0 && (
        <ol className={css.stages}>
          {[...outline.entries()].map(([place, name]) => (
            <li key={place}>{name}</li>
          ))}
        </ol>
      )}
    </Receipt>
  );
}
