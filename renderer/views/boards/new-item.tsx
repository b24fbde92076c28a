/*
 * Collects what a new workflow item needs and starts it. NewItem reads the template and the
 * entity's fields, and shows skeletons or a fault until both are there; ItemForm then edits a
 * stored draft, checks it and launches it through startItem. The draft's id ties the steps
 * together: it stays the same while the content does, so a repeated launch counts as the same one,
 * and it is replaced when the content changes or another item is wanted. What the launch answers
 * decides whether the form stays open with a message or clears the draft, closes and opens the
 * item.
 */
import { useId, useState, type ReactNode } from 'react';
import { z } from 'zod';
import {
  WorkflowEntityDataSchema,
  type WorkflowEntityData,
} from '../../../main/contracts/boards/definition.ts';
import type { WorkflowIdentityMatch } from '../../../main/contracts/boards/responses.ts';
import { templateVariables } from '../../../main/contracts/product-api/templates/variables.ts';
import { cutText } from '../../../main/contracts/values/text.ts';
import { useCurrentProject } from '../../app/current-project.ts';
import { useDraft } from '../../app/drafts.tsx';
import { useIsOffline, useReading, useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { isRefusal } from '../../data/outcome.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogForm, DialogText, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { TextField } from '../../parts/field.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { hasEveryValue, valuesOf, VariableFields } from '../../parts/variable-fields.tsx';
import { ProjectChoice, useProjectChoice } from '../templates/project-choice.tsx';
import { boardFaultText } from './faults.ts';
import css from './fields.module.css';
import { newItemText } from './names.ts';
import { boardRequest } from './requests.ts';
import { startItem } from './start-item.ts';
import { ValueField } from './value-field.tsx';
import { missingFields, valueText, type Field } from './values.ts';

/**
 * Limits each value in the toast about values that were not taken over, so that one long text does
 * not crowd out the rest.
 */
const MAX_SHOWN_VALUE = 100;

const DraftSchema = z.object({
  /** The identity of this item with this content: sent twice, even after a restart, it is started once. */
  id: z.uuid(),
  title: z.string(),
  data: WorkflowEntityDataSchema,
  variables: z.record(z.string(), z.string()),
});
type Draft = z.infer<typeof DraftSchema>;

/**
 * A function, not a constant, so that each new draft gets an id of its own.
 */
const emptyDraft = (): Draft => ({
  id: crypto.randomUUID(),
  title: '',
  data: {},
  variables: {},
});

interface NewItemProps {
  readonly branchId: string;
  /** On a board, the item begins in the board's project; elsewhere the member chooses one. */
  readonly onBoard?: boolean;
  /**
   * Called after onClose, and only if the id of the item is known.
   */
  readonly onCreated: (workflowId: string) => void;
  readonly onClose: () => void;
}

/** Asks for what an item needs to begin. */
export function NewItem({ branchId, onBoard = false, onCreated, onClose }: NewItemProps) {
  const texts = useTexts();
  const { t } = texts;
  const projectId = useCurrentProject().project?.id;
  const projectChoice = useProjectChoice();
  const template = useReading('library.workflowTemplate.load', { branchId });
  // Items that start now get the fields that the template has now.
  const used = useReading('workflowBoards.request', {
    ...boardRequest({ projectId, branchId, search: '', mine: false }),
    includeEntityDefinition: true,
  });
  // A second source for the entity, for a template whose board answer holds no pipeline.
  const unused = useReading('workflowBoards.request', { action: 'template.status', branchId });
  const entity = used.value?.pipeline?.definition.entity ?? unused.value?.boardCompatibility?.entity;
  // A fault of this last reading counts only while no entity is known; if the board already named
  // it, the form can do without.
  const fault = template.fault ?? used.fault ?? (entity ? null : unused.fault);
  // Waits for used.value even when the second source has answered first, because the board's own
  // entity takes precedence and could otherwise replace the fields of a form already open.
  const ready = template.value && entity && used.value;
  return (
    <Dialog title={newItemText(texts, entity?.name)} width={520} onClose={onClose}>
      {ready ? (
        <ItemForm
          template={template.value}
          fields={entity.fields}
          projectId={onBoard ? projectId : projectChoice.project?.id}
          projectField={!onBoard && <ProjectChoice {...projectChoice} />}
          onCreated={onCreated}
          onClose={onClose}
        />
      ) : fault ? (
        <>
          <DialogText>{boardFaultText(t, fault)}</DialogText>
          <DialogActions>
            <Button onClick={onClose}>{t('common.close')}</Button>
            <Button
              look="filled"
              onClick={() => {
                // All three are read again, since the fault shown may come from any of them.
                template.reload();
                used.reload();
                unused.reload();
              }}
            >
              {t('common.retry')}
            </Button>
          </DialogActions>
        </>
      ) : (
        <>
          <SkeletonRows count={4} />
          <DialogActions>
            <Button look="quiet" onClick={onClose}>
              {t('common.cancel')}
            </Button>
          </DialogActions>
        </>
      )}
    </Dialog>
  );
}

interface ItemFormProps extends Omit<NewItemProps, 'branchId' | 'onBoard'> {
  /**
   * Undefined when there is no project; the launch then leaves the key out.
   */
  readonly projectId: string | undefined;
  readonly projectField: ReactNode;
  readonly template: ValueOf<'library.workflowTemplate.load'>;
  readonly fields: readonly Field[];
}

function ItemForm({ template, fields, projectId, projectField, onCreated, onClose }: ItemFormProps) {
  const texts = useTexts();
  const { t } = texts;
  const { desktop, readings } = useRuntime();
  const toast = useToast();
  const offline = useIsOffline();
  // Prefix for the ids that tie labels to fields, so that a field id used elsewhere on the page
  // does not clash.
  const id = useId();
  // revision and contentHash go along with the launch as the expected state of the template that
  // this form was built from.
  const { templateId, branchId, revision, contentHash } = template;
  const { draft, changeDraft, clearDraft, draftWarning } = useDraft(
    `new-item:${branchId}`,
    DraftSchema,
    emptyDraft,
  );
  // Set at the first attempt to start. Empty required fields are not marked before that.
  const [sent, setSent] = useState(false);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useRefusal();
  // The item that an earlier launch with this draft's id had already started; while it is set, a
  // button offers to open it.
  const [earlierId, setEarlierId] = useState<string | null>(null);
  const isShown = useIsShown();
  const intent = useIntent();
  // Every change draws a new id, because an id stands for one content. Called with {} it keeps the
  // content and replaces just the id, which makes the next launch a separate one.
  const change = (changed: Partial<Draft>) =>
    changeDraft((current) => ({ ...current, ...changed, id: crypto.randomUUID() }));
  // The texts of every step are searched, so a variable that occurs only in some instructions is
  // asked for too.
  const variables = templateVariables(
    ...template.nodes.flatMap(({ title, description, instructions }) => [title, description, instructions]),
  );
  // A switch that nobody touched says no.
  const switches = fields.filter(({ type, required }) => required && type === 'boolean');
  // A field that only repeats the item's name is not asked for again. New boards begin with one, named in English.
  const nameField = fields.find(
    ({ name, type }) => type === 'text' && ['Name', t('boards.title')].includes(name),
  );
  // Later entries win: an untouched required switch is false, a value from the draft replaces
  // that, and the name field takes the trimmed title whatever the draft holds. With switch f1 and
  // name field f2, the title " Cacao " and an empty draft give { f1: false, f2: 'Cacao' }.
  const data: WorkflowEntityData = {
    ...Object.fromEntries(switches.map((field) => [field.id, false])),
    ...draft.data,
    ...(nameField && { [nameField.id]: draft.title.trim() }),
  };
  // Computed from data, not from the draft, so untouched switches and the name field are judged by
  // the values filled in above.
  const missing = new Set(missingFields(fields, data).map((field) => field.id));

  /** What an item that was there already did not take over: all of it where the member may not change it. */
  const valuesLeftOut = ({ notFilled, differing = [] }: WorkflowIdentityMatch) =>
    fields
      .filter(({ name, identity }) =>
        notFilled ? identity !== true : differing.some(({ field }) => field === name),
      )
      .flatMap((field) => {
        // Empty values are passed over: the member entered nothing there that could have been
        // lost.
        const value = valueText(data[field.id], field, texts);
        return value === '' ? [] : `${field.name} (${cutText(value, MAX_SHOWN_VALUE)})`;
      });

  const finish = (workflowId: string | undefined) => {
    // Comes before the check below, so a started item leaves no draft behind even if the dialog
    // has gone meanwhile.
    clearDraft();
    // If the form is no longer shown when the answer arrives, the member is not taken away from
    // where they are now.
    if (!isShown()) return;
    onClose();
    if (workflowId !== undefined) onCreated(workflowId);
  };

  // Takes the form element itself, because the event's currentTarget holds it only while the event
  // is being handled, not after an await.
  const start = async (form: HTMLFormElement) => {
    // A form can also be submitted by the Enter key, so the state of the button alone is not
    // relied on.
    if (working || offline) return;
    setSent(true);
    // The last check reads the page for fields already marked invalid, which catches faults that
    // the first three do not know of.
    if (
      draft.title.trim() === '' ||
      missing.size > 0 ||
      !hasEveryValue(variables, draft.variables) ||
      firstFault(form)
    ) {
      // The marks that setSent brings appear only after the next render, so the first faulty field
      // is looked up again in the following frame.
      requestAnimationFrame(() => firstFault(form)?.focus());
      return;
    }
    setWorking(true);
    // Takes away the button for the earlier item, which belonged to the previous attempt.
    setEarlierId(null);
    const launch = {
      action: 'launch',
      templateId,
      expectedRevision: revision,
      expectedContentHash: contentHash,
      title: draft.title.trim(),
      data: Object.fromEntries(Object.entries(data).filter(([, value]) => value !== null)),
      variables: valuesOf(variables, draft.variables),
      ...(projectId !== undefined && { projectId }),
    } as const;
    // The draft's id goes along, so a launch tried again after a lost reply carries the same
    // identity as the first.
    const outcome = await startItem(desktop.product, intent, launch, draft.id);
    setWorking(false);
    // The fault 'saved' is handled as a success without an answer: the form closes, but there is
    // no item to open.
    if (!outcome.ok && outcome.fault !== 'saved') {
      setRefusal(boardFaultText(t, outcome.fault));
      // After a refusal the next attempt must not count as a repeat of this one, so it gets a new
      // id. Other faults keep the id, because the launch may have gone through.
      if (isRefusal(outcome.fault)) change({});
      // The template may have changed since the form was opened.
      if (outcome.fault === 'conflict') void readings.reload('library.workflowTemplate.load', { branchId });
      // The draft stays, so the member can correct it and start again.
      return;
    }
    // Not awaited: the boards catch up while the form goes on.
    void readings.reloadAll('workflowBoards.request');
    // This id had already started an item, so nothing is closed; the member sees its title and
    // either opens it or starts another.
    if (outcome.ok && outcome.value.earlierTitle !== undefined) {
      setRefusal(t('common.createdBefore', { title: outcome.value.earlierTitle }));
      setEarlierId(outcome.value.context?.workflowId ?? null);
      // Started once more, it is another item.
      change({});
      return;
    }
    // For 'saved' there is neither context nor identity, so the toasts are skipped and finish gets
    // undefined.
    const { context, identity } = outcome.ok ? outcome.value : { context: null };
    // The launch led to an item that existed before. The member is told which entered values it
    // did not take over, for example "Origin (Peru)", or just that it was already there.
    if (identity?.matchedExisting) {
      const values = valuesLeftOut(identity).join(', ');
      if (values === '') toast({ tone: 'info', text: t('boards.alreadyThere') });
      else toast({ tone: 'warning', text: t('boards.keptItsValues', { values }) });
    }
    finish(context?.workflowId);
  };

  return (
    <DialogForm noValidate onSubmit={(event) => void start(event.currentTarget)}>
      <TextField
        autoFocus
        required
        label={t('boards.title')}
        maxLength={240}
        value={draft.title}
        fault={sent && draft.title.trim() === '' ? t('boards.needed') : null}
        onChange={(event) => change({ title: event.currentTarget.value })}
      />
      {fields
        .filter((field) => field !== nameField)
        .map((field) => (
          <div key={field.id} className={css.field}>
            <label htmlFor={id + field.id}>
              {field.required ? field.name : t('boards.optional', { field: field.name })}
            </label>
            <ValueField
              field={field}
              id={id + field.id}
              value={data[field.id]}
              missing={sent && missing.has(field.id)}
              onChange={(value) => change({ data: { ...draft.data, [field.id]: value } })}
            />
          </div>
        ))}
      <VariableFields
        variables={variables}
        values={draft.variables}
        sent={sent}
        onChange={(typed) => change({ variables: typed })}
      />
      {projectField}
      {draftWarning}
      {refusal && <FaultLine>{refusal}</FaultLine>}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        {earlierId !== null && <Button onClick={() => finish(earlierId)}>{t('templates.open')}</Button>}
        <Button type="submit" look="filled" off={offline} working={working}>
          {t('boards.start')}
        </Button>
      </DialogActions>
    </DialogForm>
  );
}

/**
 * Returns the first match in document order, or null. It finds a field by its aria-invalid mark,
 * so a field that shows a fault without that mark neither stops the start nor gets the focus.
 */
function firstFault(form: HTMLFormElement): HTMLElement | null {
  return form.querySelector<HTMLElement>('[aria-invalid="true"]');
}
