/*
 * Shows the dialog that makes an automation or changes the timing of an existing one. On each
 * render the draft and the time zone are turned into one timing, or null if either is invalid; it
 * feeds the preview, decides whether saving is possible and supplies the schedule that is sent. A
 * new automation also needs a template, which is loaded once chosen to warn of values that nobody
 * would fill in. The commands answer with null or a reason, which goes to the dialog's action.
 */
import { useId, useState } from 'react';
import type { AutomationTiming } from '../../../main/contracts/automations/schedule.ts';
import { templateVariables } from '../../../main/contracts/product-api/templates/variables.ts';
import { isKnownTimeZone } from '../../../main/contracts/values/times.ts';
import { localParts } from '../../../main/contracts/values/wall-time.ts';
import { useReading } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { useAllPages } from '../../data/pages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogForm, Refusal, useDialogAction } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { TextField } from '../../parts/field.tsx';
import { Select } from '../../parts/menu.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { ownTimeZone } from '../../rules/days.ts';
import { distinctNames, LIBRARY, shelfLines, type LibraryItem } from '../library/items.ts';
import { useOrigins } from '../library/origins.ts';
import forms from '../projects/forms.module.css';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { boardOf } from '../templates/board.ts';
import { textsOf } from '../templates/content.ts';
import { withVariableLabels } from '../templates/variables.tsx';
import { automationFaultText, settingsOf, useAutomationCommands, type Automation } from './commands.ts';
import css from './dialogs.module.css';
import { draftOf, ScheduleFields, scheduleOf } from './schedule-fields.tsx';
import { nextRuns } from './schedule.ts';

const PREVIEWED_RUNS = 3;

interface AutomationFormProps {
  readonly projectId: string;
  /** Absent for a new one. */
  readonly automation?: Automation;
  readonly onClose: () => void;
}

/** Makes an automation of a template, or changes when one runs. */
export function AutomationForm({ projectId, automation: opened, onClose }: AutomationFormProps) {
  const { t } = useTexts();
  const { create, save } = useAutomationCommands();
  // As the member saw it: what somebody else changes meanwhile is not overwritten unseen.
  const [automation] = useState(opened);
  const now = useNow();
  const zones = useId();
  const [template, setTemplate] = useState<LibraryItem>();
  const [draft, setDraft] = useState(() => draftOf(automation?.schedule));
  // Where there is no automation, the state gets the function itself, which React calls once for
  // the initial value.
  const [timeZone, setTimeZone] = useState(automation?.timeZone ?? ownTimeZone);
  const { run, working, refusal, setRefusal } = useDialogAction(onClose);
  const schedule = scheduleOf(draft);
  const isZone = isKnownTimeZone(timeZone);
  // The zone is tested first, so localParts never gets a half-typed name. A new automation is
  // previewed from today in the chosen zone: at 23:30 UTC on 5 October, that is already 6 October
  // in Europe/Berlin. The anchor date serves the preview and is not part of what is saved.
  const timing =
    schedule && isZone
      ? { schedule, timeZone, anchorDate: automation?.anchorDate ?? localParts(now.getTime(), timeZone).day }
      : null;

  const submit = () => {
    // A submit need not come from the button, so the missing timing is checked here as well.
    if (!timing) return;
    const chosen = { schedule: timing.schedule, timeZone };
    void run(async () => {
      // The settings come from the copy held in state, so the revision sent is the one from when
      // the form opened, even if the list has been reloaded since.
      if (automation) return save({ ...settingsOf(automation), ...chosen });
      // A missing template is reported like a refused save, as a text in the dialog, and no
      // request is sent.
      return template
        ? create({ ...newSettings(projectId, template), ...chosen })
        : t('automations.form.chooseTemplate');
    });
  };
  return (
    <Dialog title={automation?.title ?? t('automations.new')} width={480} persistent onClose={onClose}>
      <DialogForm noValidate onSubmit={submit}>
        {!automation && (
          <TemplateChoice
            chosen={template}
            onChoose={(chosen) => {
              setTemplate(chosen);
              // The refusal may have been the demand for a template, which this choice has just
              // met.
              setRefusal(null);
            }}
          />
        )}
        {template?.componentType === 'workflow_template' && <WorkflowNeeds branchId={template.id} />}
        {template?.componentType === 'task_template' && <TaskNeeds branchId={template.id} />}
        <ScheduleFields draft={draft} onChange={setDraft} />
        {automation && draft.kind !== 'after_meeting' && timeZone !== ownTimeZone() && (
          <p className={forms.note}>
            {t('common.pair', { label: t('automations.form.zone'), value: timeZone })}
          </p>
        )}
        {!automation && draft.kind !== 'after_meeting' && (
          <>
            <TextField
              label={t('automations.form.zone')}
              list={zones}
              value={timeZone}
              fault={isZone ? null : t('automations.form.zoneUnknown')}
              onChange={(event) => setTimeZone(event.currentTarget.value)}
            />
            <datalist id={zones}>
              {Intl.supportedValuesOf('timeZone').map((zone) => (
                <option key={zone} value={zone} />
              ))}
            </datalist>
          </>
        )}
        <div role="status" className={css.preview}>
          {timing ? (
            <NextRuns timing={timing} />
          ) : (
            !schedule &&
            t(draft.kind === 'cron' ? 'automations.form.cronInvalid' : 'automations.form.invalid')
          )}
        </div>
        <p className={forms.note}>
          {t('automations.form.note')} {!automation?.check && t('automations.form.checkNote')}
        </p>
        <Refusal text={refusal} />
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <CloudButton type="submit" look="filled" off={!timing} working={working}>
            {t('common.save')}
          </CloudButton>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}

/**
 * There is nothing to change yet, so both the id and the expected revision are null. The schedule
 * and the time zone are not included and must be added by the caller. The template's revision is
 * the one listed when it was chosen.
 */
function newSettings(projectId: string, { id, revision }: LibraryItem) {
  return {
    action: 'save',
    projectId,
    automationId: null,
    expectedRevision: null,
    templateBranchId: id,
    expectedTemplateRevision: revision,
    active: true,
    dueAfterDays: null,
    dueDayKind: 'calendar',
  } as const;
}

function TaskNeeds({ branchId }: { readonly branchId: string }) {
  // Nothing shows until the template has been read. The warning only informs: whether the form can
  // be saved depends on the timing.
  const { value } = useReading('library.taskTemplate.load', { branchId });
  return value && <Variables texts={textsOf(value)} />;
}

/** Nobody is there to give them a value when a run begins. */
function Variables({ texts }: { readonly texts: readonly string[] }) {
  const { t } = useTexts();
  // Only the first variable is named, even if the texts contain several.
  const [variable] = templateVariables(...texts);
  return variable && <FaultLine>{t('automations.form.variable', { name: variable.label })}</FaultLine>;
}

/** Every run of a template with a required field is refused, which the member would learn only at the first one. */
function WorkflowNeeds({ branchId }: { readonly branchId: string }) {
  const { t } = useTexts();
  const { value } = useReading('library.workflowTemplate.load', { branchId });
  // One required field is enough for the warning, so the search stops at the first. Variables in
  // the nodes are looked for only if there is no such field or no board, which means that a
  // template shows one warning at most.
  const field = value && boardOf(value)?.entity.fields.find(({ required }) => required);
  if (value && !field) return <Variables texts={value.nodes.flatMap(textsOf)} />;
  // Who may edit the template is told to switch the requirement off there; anyone else is pointed
  // to a copy.
  return (
    field && (
      <FaultLine>
        {t('automations.issues.field', { name: field.name })}{' '}
        {t(`automations.form.${value.editable ? 'switchOffNeeded' : 'switchOffInCopy'}`)}
      </FaultLine>
    )
  );
}

function NextRuns({ timing }: { readonly timing: AutomationTiming }) {
  const { t, date } = useTexts();
  // Computed before the early returns because useNow is a hook, and hooks must run in the same
  // order on every render.
  const runs = nextRuns(timing, useNow(), PREVIEWED_RUNS);
  // Such a run follows a meeting, so there are no times to list.
  if (timing.schedule.kind === 'after_meeting') return t('automations.afterNextMeeting');
  // A schedule can be valid and still have no run ahead, for which an empty list would be no
  // explanation.
  if (runs.length === 0) return t('automations.form.never');
  return (
    <>
      <span className={forms.label}>{t('automations.form.nextRuns')}</span>
      <ol>
        {runs.map((run) => (
          <li key={run.getTime()}>
            {date(run, 'weekday')}, {date(run, 'time')}
          </li>
        ))}
      </ol>
    </>
  );
}

interface TemplateChoiceProps {
  readonly chosen: LibraryItem | undefined;
  readonly onChoose: (template: LibraryItem | undefined) => void;
}

function TemplateChoice({ chosen, onChoose }: TemplateChoiceProps) {
  const { t, locale } = useTexts();
  const { items, more, first, fault, reload } = useAllPages(LIBRARY, { componentType: null });
  const originOf = useOrigins();
  // Filters and unwraps in one pass: lines that are not items, and skills, give an empty array and
  // vanish. The order of the shelf lines is kept.
  const templates = shelfLines(items, { locale, originOf }).flatMap((line) =>
    line.kind === 'item' && line.item.componentType !== 'skill' ? [line.item] : [],
  );
  // Loading, failure and emptiness are shown only while there is nothing to choose from. Once one
  // template is there the menu appears, even if a later page is outstanding or has failed.
  if (templates.length === 0) {
    // That there are no templates can be said only when no page is outstanding: a first page
    // holding nothing but skills leaves this list empty although the next may bring a template.
    if (fault === null)
      return first || more ? <SkeletonRows count={1} /> : <p>{t('automations.form.noTemplates')}</p>;
    return (
      <FaultLine>
        {automationFaultText(t, fault)} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
      </FaultLine>
    );
  }
  const nameOf = ({ title: text, componentType }: LibraryItem) => {
    const title = withVariableLabels(text);
    return componentType === 'workflow_template' ? t('automations.workflow', { title }) : title;
  };
  // The options show these names but carry ids, so a choice is traced back to its template without
  // relying on the title.
  const names = distinctNames(templates, nameOf, originOf);
  return (
    <div className={forms.group}>
      <span className={forms.label}>{t('automations.template')}</span>
      <Select
        label={t('automations.template')}
        value={chosen?.id ?? t('automations.form.chooseTemplate')}
        options={Array.from(names, ([{ id: value }, label]) => ({ value, label }))}
        onChange={(id) => onChoose(templates.find((template) => template.id === id))}
      />
    </div>
  );
}
