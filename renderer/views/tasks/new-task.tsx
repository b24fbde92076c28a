/*
 * Shows the dialog for a new task and sends what it holds, or gives way to the template dialog
 * once a template is chosen. Each edit goes into a kept draft and renews its id, which is also the
 * id of the create command, so a repeated send can be told from a changed one. On submit the task
 * is created, or found to exist and edited, then offered to another owner if one was chosen; after
 * that the draft is cleared and the caller told. A refusal stops this early and leaves the draft
 * in the dialog.
 */
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { z } from 'zod';
import { TASK_EXECUTIONS } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import type { TaskCommand } from '../../../main/contracts/product-api/tasks/commands.ts';
import { TASK_PRIORITIES } from '../../../main/contracts/work-items/records.ts';
import { useAccount } from '../../app/account.tsx';
import { useCurrentProject } from '../../app/current-project.ts';
import { useDraft } from '../../app/drafts.tsx';
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { useNow } from '../../data/now.ts';
import { isRefusal, settle, type Outcome } from '../../data/outcome.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { DayPicker } from '../../parts/day-picker.tsx';
import { Dialog, DialogActions, DialogForm, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { TextArea, TextField } from '../../parts/field.tsx';
import { loadable } from '../../parts/loadable.tsx';
import menu from '../../parts/menu.module.css';
import { Select } from '../../parts/menu.tsx';
import { ProjectIcon } from '../../parts/project-icon.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { dayText } from '../../rules/days.ts';
import { provisionalTitle, useSuggestedTitle } from './agent/titles.ts';
import { CloudButton } from './cloud-button.tsx';
import { useTaskSteps } from './commands.ts';
import { faultText } from './faults.ts';
import css from './new-task.module.css';
import { OwnerChoice, ownerIn } from './owner-choice.tsx';
import { PrioritySelect } from './properties.tsx';
import type { Task } from './task.ts';
import { TemplateMenu } from './templates.tsx';

const MakeTask = loadable(async () => ({ default: (await import('../templates/make-dialog.tsx')).MakeTask }));

const DraftSchema = z.object({
  /** The identity of this task with this content: sent twice, even after a restart, it is made once. */
  id: z.uuid(),
  /** Null for the project that the dialog was opened in. */
  projectId: z.string().nullable(),
  /** Null for the member. Drafts of earlier versions name nobody. */
  ownerId: z.string().nullable().default(null),
  title: z.string(),
  description: z.string(),
  instructions: z.string(),
  execution: z.enum(TASK_EXECUTIONS),
  priority: z.enum(TASK_PRIORITIES),
  dueOn: z.string().nullable(),
});
type Draft = z.infer<typeof DraftSchema>;

/**
 * A function, since each draft needs an id of its own; with a shared one, the next task would pass
 * for the last.
 */
const emptyDraft = (): Draft => ({
  id: crypto.randomUUID(),
  projectId: null,
  ownerId: null,
  title: '',
  description: '',
  instructions: '',
  execution: 'user',
  priority: 'medium',
  dueOn: null,
});

/** An agent reads only its instructions, and nobody writes the same text twice. */
function instructed({
  execution,
  description,
  instructions,
}: Pick<Draft, 'execution' | 'description' | 'instructions'>) {
  // With 'Compare the offers' as description and blank instructions, an agent's task is sent with
  // an empty description and that text as instructions. The empty object, once spread, leaves both
  // texts as they are.
  return execution !== 'user' && instructions.trim() === ''
    ? { description: '', instructions: description }
    : {};
}

interface NewTaskProps {
  /** Without one the task is private until the member picks a project. */
  readonly projectId?: string;
  readonly onCreated: (taskId: string) => void;
  readonly onClose: () => void;
}

/** What was typed is there again when the dialog was closed without making the task. */
export function NewTask(props: NewTaskProps) {
  const [branchId, setBranchId] = useState<string | null>(null);
  if (branchId === null) return <BlankTask {...props} onTemplate={setBranchId} />;
  return (
    <MakeTask
      branchId={branchId}
      onMade={({ recordId }) => props.onCreated(recordId)}
      onClose={props.onClose}
    />
  );
}

function BlankTask({
  projectId: openedIn,
  onCreated,
  onTemplate,
  onClose,
}: NewTaskProps & { readonly onTemplate: (branchId: string) => void }) {
  const texts = useTexts();
  const { t } = texts;
  const { desktop } = useRuntime();
  const { userId } = useAccount();
  const now = useNow();
  const toast = useToast();
  const steps = useTaskSteps();
  const { draft, changeDraft, clearDraft, draftWarning } = useDraft(
    `new-task:${openedIn ?? ''}`,
    DraftSchema,
    emptyDraft,
  );
  const writable = useCurrentProject().projects.filter(({ role }) => role !== 'viewer');
  // The picked project, or the one opened in if none was picked, has to be writable; otherwise the
  // first writable project that is not shared is taken. With neither, project is undefined and the
  // task is sent without a place.
  const project =
    writable.find(({ id }) => id === (draft.projectId ?? openedIn)) ??
    writable.find(({ kind }) => kind !== 'shared');
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useRefusal();
  const isShown = useIsShown();
  const intent = useIntent();
  // Merges into the current draft, not the one of this render, so that create can call it after
  // waiting without undoing later typing. The new id keeps changed content from passing for what
  // was sent before.
  const change = (changed: Partial<Draft>) =>
    changeDraft((current) => ({ ...current, ...changed, id: crypto.randomUUID() }));
  const suggestTitle = useSuggestedTitle();
  // An agent's instructions count only when title and description give nothing. If the result is
  // empty, create returns early and the button is off.
  const title =
    draft.title.trim() ||
    provisionalTitle(draft.description) ||
    (draft.execution === 'user' ? '' : provisionalTitle(draft.instructions));
  // Derived on each render: if the project is changed to one with no place for the chosen person,
  // the member is the owner, yet the draft keeps the choice for when it is changed back.
  const ownerId = ownerIn(project, draft.ownerId, userId);
  // Takes the task from the outcome because the command has to name its latest revision. A null
  // from run counts as success.
  const offer = async ({ id: taskId, revision: expectedRevision }: Task) =>
    (await steps.run({ kind: 'reassign', taskId, expectedRevision, ownerId })) === null;
  const create = async () => {
    // The id goes along as the command's id, the project as place and the owner in a later
    // reassign, so none of them belongs to content.
    const { id, title: typed, projectId: _, ownerId: __, ...content } = draft;
    if (working || title === '') return;
    setWorking(true);
    // instructed has to come after content, whose texts it replaces.
    const task = { title, ...content, ...instructed(content), scheduledFor: null };
    const place = project?.kind === 'shared' ? { projectId: project.id } : {};
    const execute = async (command: TaskCommand, commandId: string) =>
      (await settle(desktop.product['tasks.execute']({ command }, commandId))) as Outcome<Task>;
    // Written by revise and read once the intent is done: the title to name is the one the task
    // was made with, not the one typed since.
    const existing: { title?: string } = {};
    const outcome = await intent.create(
      { id, task, place },
      {
        send: (sent) => execute({ kind: 'create', ...sent.task, ...sent.place }, sent.id),
        async revise({ id: taskId, revision: expectedRevision }, sent) {
          // Takes the content of this click, while `sent` holds the earlier one. It is a command
          // of its own and so gets a fresh id.
          const edit = { kind: 'edit', taskId, expectedRevision, ...task } as const;
          const revised = await execute(edit, crypto.randomUUID());
          // Somebody has begun it, and only they may change it now.
          if (!revised.ok && revised.fault !== 'saved' && !revised.retryable)
            existing.title = sent.task.title;
          // The edit carries no place, so a task made in another project stays there and the
          // member is told.
          if (revised.ok && sent.place.projectId !== place.projectId)
            toast({ tone: 'warning', text: t('common.createdBefore', { title }) });
          return revised;
        },
      },
    );
    // The fault `saved` goes on like a success, but without a task to open or offer.
    if (!outcome.ok && outcome.fault !== 'saved') {
      setWorking(false);
      const isShut = outcome.fault === 'forbidden' || outcome.fault === 'not_found';
      // An existing task goes first: there, forbidden is about the edit and not about adding to
      // the project.
      setRefusal(
        existing.title !== undefined
          ? t('common.createdBefore', { title: existing.title })
          : isShut && project
            ? t('tasks.projectRefuses', { project: project.name })
            : faultText(t, outcome.fault),
      );
      // After a refusal the next try has to be a new command, so the id is renewed though nothing
      // else changes. With other faults it stays, and a repeat is known as the same.
      if (isRefusal(outcome.fault)) change({});
      return;
    }
    // A failed offer only brings a toast, and the draft is cleared all the same. A `saved` outcome
    // with another owner brings it too.
    if (ownerId !== userId && !(outcome.ok && (await offer(outcome.value)))) {
      toast({ tone: 'critical', text: t('tasks.notOffered') });
    }
    setWorking(false);
    clearDraft();
    if (outcome.ok && typed.trim() === '') void suggestTitle(outcome.value);
    // The draft is cleared before this, so it goes even if the dialog was closed meanwhile; only
    // leading to the task needs the dialog to be shown.
    if (!isShown()) return;
    if (outcome.ok) onCreated(outcome.value.id);
    onClose();
  };
  // Cancelling clears nothing. Instructions typed for an agent stay in the draft, and are sent,
  // while their field is hidden.
  return (
    <Dialog title={t('tasks.newTask')} width={560} onClose={onClose}>
      <DialogForm onSubmit={() => void create()}>
        <TextField
          autoFocus
          label={t('tasks.titleField')}
          placeholder={t('taskAgent.titleHint')}
          maxLength={512}
          value={draft.title}
          onChange={(event) => change({ title: event.currentTarget.value })}
        />
        <TextArea
          label={t('tasks.description')}
          rows={3}
          maxLength={32_768}
          value={draft.description}
          onChange={(event) => change({ description: event.currentTarget.value })}
        />
        <div className={css.choices}>
          {project && (
            <Select
              label={t('tasks.project')}
              value={project.id}
              options={writable.map((one) => ({
                value: one.id,
                label: one.name,
                icon: <ProjectIcon project={one} size={14} />,
              }))}
              onChange={(projectId) => change({ projectId })}
            />
          )}
          <Select
            label={t('tasks.doneBy')}
            value={draft.execution}
            options={TASK_EXECUTIONS.map((value) => ({ value, label: t(`tasks.executions.${value}`) }))}
            onChange={(execution) => change({ execution })}
          />
          <OwnerChoice
            project={project}
            ownerId={ownerId}
            onChoose={(chosen) => change({ ownerId: chosen })}
          />
          <PrioritySelect value={draft.priority} onChange={(priority) => change({ priority })} />
          <DayPicker
            label={t('tasks.due')}
            value={draft.dueOn}
            none={t('tasks.removeDate')}
            button={
              <button type="button" className={menu.select}>
                <span>
                  <span className="visually-hidden">
                    {t('common.pair', { label: t('tasks.due'), value: '' })}
                  </span>
                  {draft.dueOn ? dayText(draft.dueOn, now, texts) : t('tasks.noDate')}
                </span>
                <ChevronDown size={14} strokeWidth={1.75} aria-hidden="true" />
              </button>
            }
            onChoose={(dueOn) => change({ dueOn })}
          />
        </div>
        {draft.execution !== 'user' && (
          <TextArea
            label={t('tasks.instructions')}
            placeholder={t('tasks.instructionsHint')}
            rows={3}
            maxLength={131_072}
            value={draft.instructions}
            onChange={(event) => change({ instructions: event.currentTarget.value })}
          />
        )}
        {draftWarning}
        {refusal && <FaultLine>{refusal}</FaultLine>}
        <DialogActions>
          <span className={css.template}>
            <TemplateMenu onChoose={onTemplate} />
          </span>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <CloudButton type="submit" look="filled" off={title === ''} working={working}>
            {t('tasks.create')}
          </CloudButton>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}
