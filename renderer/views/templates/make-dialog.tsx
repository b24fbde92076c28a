/*
 * Offers two dialogs that turn a template into something real: one makes a task, the other starts
 * a workflow. Each opens the template through its editor hook and shows a conflict notice, a form,
 * or the state of a failed or pending read. The shared form gathers title, variable values, people
 * and project, and hands them as an order to the dialog. The dialog first saves pending edits of
 * the template, then builds the input from the saved version and sends it through the intent. The
 * outcome goes back to the form, which shows a fault, points to something made earlier, or clears
 * the draft and closes.
 */
import { ListChecks } from 'lucide-react';
import { useId, useState, type ComponentProps, type ReactNode } from 'react';
import { z } from 'zod';
import type { TemplateMaterializationResult } from '../../../main/contracts/product-api/templates/materialization.ts';
import {
  templateVariables,
  type TemplateVariableValues,
} from '../../../main/contracts/product-api/templates/variables.ts';
import { cutText } from '../../../main/contracts/values/text.ts';
import { useAccount } from '../../app/account.tsx';
import { useDraft } from '../../app/drafts.tsx';
import { useRuntime } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { settle, type Outcome } from '../../data/outcome.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { DayPicker } from '../../parts/day-picker.tsx';
import { Dialog, DialogActions, DialogForm, DialogText, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { PersonPicker } from '../../parts/person-picker.tsx';
import { Empty } from '../../parts/states.tsx';
import { hasEveryValue, valuesOf, VariableFields } from '../../parts/variable-fields.tsx';
import { dayText } from '../../rules/days.ts';
import { boardFaultText } from '../boards/faults.ts';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { dueDateOf, launchOf } from './agent-setup.ts';
import { MAX_TITLE_LENGTH, textsOf } from './content.ts';
import { useIntent } from '../../data/intent.ts';
import { ProjectChoice, useProjectChoice } from './project-choice.tsx';
import css from './templates.module.css';
import { unsavedText } from './standing.tsx';
import { Unopened } from './unopened.tsx';
import { useTaskEditor, useWorkflowEditor } from './use-editor.ts';
import { fillVariables, VariableLine } from './variables.tsx';

/**
 * What the form hands to onMade. With isEarlier set, the form stays open and lets the member
 * decide whether to open the result.
 */
interface Made extends TemplateMaterializationResult {
  /** An earlier try had made it, and it lacks some of what the member changed since. */
  readonly isEarlier?: boolean;
}

interface MakeProps {
  readonly branchId: string;
  readonly onMade: (made: Made) => void;
  readonly onClose: () => void;
}

/** What is the same for a task and a workflow. */
interface Order {
  readonly title: string;
  readonly ownerId: string;
  readonly reviewerId: string;
  readonly projectId?: string;
  /**
   * Left out when neither the title nor the texts name a variable.
   */
  readonly variableValues?: TemplateVariableValues;
}

/** Makes a task from a task template. */
export function MakeTask({ branchId, onMade, onClose }: MakeProps) {
  const texts = useTexts();
  const { t } = texts;
  const { product } = useRuntime().desktop;
  const now = useNow();
  const intent = useIntent();
  const { store, state, reload } = useTaskEditor(branchId);
  // Three states: undefined until the member chooses, when the template's own date counts; a date
  // once chosen; null once the date was removed. A test with ?? would bring the template's date
  // back after its removal.
  const [chosenDue, setDueOn] = useState<string | null>();
  // The same for each try, or it would be another task.
  const [madeAt] = useState(() => Date.now());
  const { draft } = state;
  // Counted from the same moment as the start in make(), so the deadline and the start do not
  // drift apart while the dialog stays open.
  const usualDue = draft && dueDateOf(draft.agentConfiguration, madeAt);
  const dueOn = chosenDue === undefined ? usualDue : chosenDue;
  const make = async ({ reviewerId, ...order }: Order): Promise<Outcome<Made>> => {
    // Pending edits are saved first, because the revision and hash sent below must belong to a
    // stored version. The base is read after the flush, as one read before it could carry the
    // older revision.
    const base = (await store.flush()) ? store.get().base : null;
    if (!base) return NOT_SAVED;
    // The reviewer goes along only for 'agent_review', whatever the form holds. A task that a user
    // carries out gets no start time; other kinds get the one their configuration yields from
    // madeAt.
    const input = {
      ...order,
      branchId,
      templateId: base.templateId,
      expectedRevision: base.revision,
      expectedContentHash: base.contentHash,
      targetWorkflowId: null,
      reviewerId: base.execution === 'agent_review' ? reviewerId : null,
      scheduledFor: base.execution === 'user' ? null : launchOf(base.agentConfiguration, madeAt),
      dueOn,
    };
    // The two callbacks split the work: send makes the task under the id it is given, while revise
    // takes a task that was already made, with the input sent for it, and brings it closer to the
    // present input.
    return intent.create(input, {
      send: (sent, id) => settle(product['library.taskTemplate.materialize']({ input: sent }, id)),
      async revise(made, sent) {
        const { recordId: taskId } = made;
        // Loaded anew because the edit must name the revision the task has now, and it may have
        // changed since it was made.
        const task = await settle(product['tasks.load']({ taskId, fresh: true }));
        if (!task.ok) return task;
        const changed = { title: input.title, dueOn };
        // The edit covers the title and the due date. Other changes, such as another owner, are
        // not carried over, which the comparison below detects.
        const command = { kind: 'edit', taskId, expectedRevision: task.value.revision, ...changed } as const;
        const revised = await settle(product['tasks.execute']({ command }, crypto.randomUUID()));
        // The fault 'saved' is treated like a success. Of the other faults, a retryable one goes
        // back to the form so the member can send again; a final one yields the task as it was
        // made, marked as earlier.
        if (!revised.ok && revised.fault !== 'saved') {
          return revised.retryable ? revised : { ok: true, value: { ...made, isEarlier: true } };
        }
        // Lays the edited values over what was sent and compares with what is wanted now. If the
        // title alone changed, both texts are equal and the result is false; if the owner changed
        // too, they differ and it is true. Overwriting existing keys keeps their place, which
        // matters because JSON text depends on key order.
        const isEarlier = JSON.stringify({ ...sent, ...changed }) !== JSON.stringify(input);
        return { ok: true, value: { ...made, title: input.title, isEarlier } };
      },
    });
  };
  return (
    <Dialog title={t('templates.makeTask')} width={520} onClose={onClose}>
      {state.phase === 'conflict' ? (
        <InConflict onClose={onClose} />
      ) : draft ? (
        <OrderForm
          branchId={branchId}
          title={draft.title}
          texts={[draft.title, draft.description, draft.instructions]}
          reviewed={draft.execution === 'agent_review'}
          standalone
          unsaved={() => unsavedText(t, store.get())}
          action={t('tasks.create')}
          onSend={make}
          onMade={onMade}
          onClose={onClose}
        >
          <div className={css.field}>
            <span>{t('tasks.due')}</span>
            <DayPicker
              label={t('tasks.due')}
              value={dueOn}
              none={t('tasks.removeDate')}
              button={<Button>{dueOn ? dayText(dueOn, now, texts) : t('tasks.noDate')}</Button>}
              onChoose={setDueOn}
            />
          </div>
        </OrderForm>
      ) : (
        <NotRead state={state} onRetry={reload} onClose={onClose} />
      )}
    </Dialog>
  );
}

/** Starts a workflow from a template without stages. */
export function StartWorkflow({ branchId, onMade, onClose }: MakeProps) {
  const { t } = useTexts();
  const { product } = useRuntime().desktop;
  const intent = useIntent();
  const { store, state, reload } = useWorkflowEditor(branchId);
  // A draft without nodes is checked for before the general case below, as it would otherwise
  // reach the form and offer a start.
  const { draft } = state;
  // The two people are taken out of the order because a workflow has no such fields of its own:
  // they go into the assignments, task by task. The rest, title and project, is passed on as it
  // is.
  const start = async ({
    ownerId,
    reviewerId,
    variableValues = {},
    ...order
  }: Order): Promise<Outcome<Made>> => {
    // As with a task, the template is saved before its revision and hash are read, and a failed
    // flush ends here without a request.
    const base = (await store.flush()) ? store.get().base : null;
    if (!base) return NOT_SAVED;
    const { templateId, description, settings, nodes } = base;
    // The backend fills in only the variables of the tasks.
    const used = templateVariables(...nodes.flatMap(textsOf));
    // A variable that appears in the title alone is not in used: its value is already part of the
    // finished title. If the tasks name no variables, the key is left out altogether.
    const input = {
      ...order,
      ...(used.length > 0 && { variableValues: valuesOf(used, variableValues) }),
      branchId,
      templateId,
      description,
      settings,
      expectedRevision: base.revision,
      expectedContentHash: base.contentHash,
      assignments: nodes.map(({ id: nodeId, defaultOwnerId, execution }) => ({
        nodeId,
        ownerId: defaultOwnerId ?? ownerId,
        reviewerId: execution === 'agent_review' ? reviewerId : null,
      })),
    };
    return intent.create(input, {
      send: (sent, id) => settle(product['library.workflowTemplate.materialize']({ input: sent }, id)),
      // What runs cannot be renamed.
      revise: async (made) => ({ ok: true, value: { ...made, isEarlier: true } }),
    });
  };
  return (
    <Dialog title={t('templates.startWorkflow')} width={520} onClose={onClose}>
      {state.phase === 'conflict' ? (
        <InConflict onClose={onClose} />
      ) : draft?.nodes.length === 0 ? (
        <>
          <Empty small icon={ListChecks} title={t('templates.noTasks')} />
          <DialogActions>
            <Button onClick={onClose}>{t('common.close')}</Button>
          </DialogActions>
        </>
      ) : draft ? (
        <OrderForm
          branchId={branchId}
          title={draft.title}
          texts={draft.nodes.flatMap(textsOf)}
          reviewed={draft.nodes.some(({ execution }) => execution === 'agent_review')}
          unsaved={() => unsavedText(t, store.get())}
          action={t('templates.startWorkflow')}
          onSend={start}
          onMade={onMade}
          onClose={onClose}
        />
      ) : (
        <NotRead state={state} onRetry={reload} onClose={onClose} />
      )}
    </Dialog>
  );
}

interface NotReadProps extends Pick<ComponentProps<typeof Unopened>, 'state' | 'onRetry'> {
  readonly onClose: () => void;
}

/**
 * Adds a way out below the state of the read; state and onRetry pass through unchanged.
 */
function NotRead({ onClose, ...props }: NotReadProps) {
  const { t } = useTexts();
  return (
    <>
      <Unopened {...props} rows={4} />
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </>
  );
}

/** Nobody knows which of the two versions to begin with. */
function InConflict({ onClose }: Pick<MakeProps, 'onClose'>) {
  const { t } = useTexts();
  return (
    <>
      <DialogText>{t('templates.chooseVersion')}</DialogText>
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </>
  );
}

/**
 * The fault 'stale' is what makes the form ask unsaved() for its message in place of the general
 * text for a fault.
 */
const NOT_SAVED = { ok: false, fault: 'stale', retryable: true } as const;

/** The title is null until the member changes the template's. */
const TypedSchema = z.object({ title: z.string().nullable(), values: z.record(z.string(), z.string()) });

interface OrderFormProps {
  readonly branchId: string;
  readonly title: string;
  /** Whatever may name variables. */
  readonly texts: readonly string[];
  readonly reviewed: boolean;
  /** In the Private project it stays the member's own; a colleague gets it as an offer, from its panel. */
  readonly standalone?: boolean;
  /** Why the template is not saved. */
  readonly unsaved: () => string;
  readonly action: string;
  readonly onSend: (order: Order) => Promise<Outcome<Made>>;
  readonly onMade: (made: Made) => void;
  readonly onClose: () => void;
  readonly children?: ReactNode;
}

/**
 * Holds what the member enters and decides when it may be sent; how the thing is made is left to
 * onSend. The title and variable values live in a draft, while owner, reviewer and the sending
 * state last as long as the form is mounted.
 */
function OrderForm(props: OrderFormProps) {
  const { texts, reviewed, standalone = false, unsaved, action, onSend, onMade, onClose, children } = props;
  const { t } = useTexts();
  const { userId } = useAccount();
  const projectChoice = useProjectChoice();
  const { project } = projectChoice;
  const titleId = useId();
  // The key holds the branch, so what is typed for one template does not show up in another. The
  // draft is cleared in finish() and not by cancelling or by a failed try.
  const { draft, setDraft, clearDraft, draftWarning } = useDraft(
    `from-template:${props.branchId}`,
    TypedSchema,
    () => ({ title: null, values: {} }),
  );
  const { values } = draft;
  // An emptied title is '' and not null, so it stays empty and is reported as needed; the
  // template's title does not come back.
  const title = draft.title ?? props.title;
  const [chosenOwner, setOwnerId] = useState(userId);
  const [reviewerId, setReviewerId] = useState(userId);
  const isOwn = standalone && project?.kind === 'private';
  // The chosen owner is set aside, not overwritten: switching from the Private project to another
  // brings the earlier choice back together with its picker.
  const ownerId = isOwn ? userId : chosenOwner;
  // Turns on the faults for an empty title and missing values. It stays on after the first try, so
  // they follow the typing.
  const [sent, setSent] = useState(false);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useRefusal();
  const [earlier, setEarlier] = useState<Made | null>(null);
  const isShown = useIsShown();
  // Taken from the title as it stands now, so typing {{city}} into it asks for a value, and
  // deleting that marker drops the question unless another text names it too.
  const variables = templateVariables(title, ...texts);
  const untitled = sent && title.trim() === '';
  // Ends the form after a success. The draft is cleared even if the dialog is gone by then, or the
  // old text would greet the member next time; the callbacks run only while it is shown. A null
  // means that it was made but there is no result to hand over.
  const finish = (made: Made | null) => {
    clearDraft();
    if (!isShown()) return;
    onClose();
    if (made) onMade(made);
  };
  const send = async (form: HTMLFormElement) => {
    // Submitting with the Enter key arrives here too, so a second submit during a running one is
    // dropped.
    if (working) return;
    setSent(true);
    if (title.trim() === '' || !hasEveryValue(variables, values)) {
      // The fields are marked invalid by the render that setSent causes. Waiting for the next
      // frame lets the query find that mark, and the first faulty field gets the focus.
      requestAnimationFrame(() => form.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus());
      return;
    }
    setWorking(true);
    // Takes the button for the earlier result away during a new try, which may end differently.
    setEarlier(null);
    // The title is cut last because filling in can lengthen it: 'Answer: {{complaint}}' has 21
    // characters, but 308 with a value of 300. The variable values themselves are passed on
    // separately and are not cut here.
    const outcome = await onSend({
      // What is typed for a variable may be longer than a title, and have several lines.
      title: cutText(fillVariables(title, values).replace(/\s+/g, ' ').trim(), MAX_TITLE_LENGTH),
      ownerId,
      reviewerId,
      ...(project && { projectId: project.id }),
      ...(variables.length > 0 && { variableValues: valuesOf(variables, values) }),
    });
    setWorking(false);
    // The fault 'saved' does not count as a failure: it passes both checks and reaches finish()
    // with null. Other faults keep the form open with what was typed.
    if (!outcome.ok && outcome.fault !== 'saved') {
      const { fault } = outcome;
      setRefusal(fault === 'stale' ? unsaved() : boardFaultText(t, fault));
      return;
    }
    // Something exists already but lacks some of the changes, so the member is told instead of
    // being sent on. The draft stays until the extra button calls finish() with this result.
    if (outcome.ok && outcome.value.isEarlier) {
      setRefusal(t('common.createdBefore', { title: outcome.value.title }));
      setEarlier(outcome.value);
      return;
    }
    finish(outcome.ok ? outcome.value : null);
  };
  return (
    <DialogForm noValidate onSubmit={(event) => void send(event.currentTarget)}>
      <div className={css.field}>
        <label htmlFor={titleId}>{t('tasks.titleField')}</label>
        <VariableLine
          autoFocus
          required
          id={titleId}
          aria-invalid={untitled || undefined}
          maxLength={MAX_TITLE_LENGTH}
          value={title}
          className={classes(css.description, css.line)}
          onFocus={({ currentTarget }) => currentTarget.select()}
          onChange={(typed) => setDraft({ title: typed, values })}
        />
        {untitled && <FaultLine>{t('boards.needed')}</FaultLine>}
      </div>
      <VariableFields
        variables={variables}
        values={values}
        sent={sent}
        onChange={(typed) => setDraft({ ...draft, values: typed })}
      />
      <div className={css.pair}>
        {!isOwn && (
          <div className={css.field}>
            <span>{t('tasks.owner')}</span>
            <PersonPicker
              label={t('tasks.owner')}
              personId={ownerId}
              onChoose={(id) => {
                // A cleared choice is ignored, because an order must name an owner; the former one
                // stays.
                if (id !== null) setOwnerId(id);
              }}
            />
          </div>
        )}
        {reviewed && (
          <div className={css.field}>
            <span>{t('tasks.reviewer')}</span>
            <PersonPicker
              label={t('tasks.reviewer')}
              personId={reviewerId}
              onChoose={(id) => {
                // The reviewer is kept in the same way, starting with the member's own id.
                if (id !== null) setReviewerId(id);
              }}
            />
          </div>
        )}
        {children}
        <ProjectChoice {...projectChoice} />
      </div>
      {draftWarning}
      {refusal && <FaultLine>{refusal}</FaultLine>}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        {earlier && <Button onClick={() => finish(earlier)}>{t('templates.open')}</Button>}
        <CloudButton type="submit" look="filled" working={working}>
          {action}
        </CloudButton>
      </DialogActions>
    </DialogForm>
  );
}
