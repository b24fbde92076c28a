/*
 * Shows one step of a workflow template beside the canvas, as a form for editors and as plain
 * facts for readers. The draft in the editor store is the single source: each edit is a function
 * handed to store.edited, and the panel draws what comes back. How the step connects to others
 * depends on the template. With a board the panel lists the ways out and where they lead, and
 * without one it lists the earlier steps this one waits for.
 */
import { Plus, Split, Trash2, X } from 'lucide-react';
import { memo, useCallback, useEffect, useEffectEvent, useMemo, useRef, type KeyboardEvent } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { Menu, MenuItem, Select } from '../../parts/menu.tsx';
import { MemberName, PersonPicker } from '../../parts/person-picker.tsx';
import {
  MAX_WAYS,
  addWay,
  boardOf,
  changeBoard,
  leadTo,
  possibleNextTasks,
  removeWay,
  renameWay,
  waysOf,
  type Board,
  type Target,
} from './board.ts';
import { textsOf, type Step, type WorkflowTemplate } from './content.ts';
import { changeStep, possibleEarlierSteps, stopWaiting, waitFor } from './steps.ts';
import { Fact, TaskFacts } from './task-facts.tsx';
import { TaskForm } from './task-form.tsx';
import css from './templates.module.css';
import { TitleField } from './title-field.tsx';
import { useWorkflowEditor, type WorkflowTemplateEditorStore } from './use-editor.ts';
import { useStepEdits } from './use-step-edits.ts';
import { withVariableLabels } from './variables.tsx';

interface StepPanelProps {
  readonly branchId: string;
  readonly stepId: string;
  readonly onClose: () => void;
}

/** The chosen task of a workflow template. What is typed shows on the canvas at once. */
export function StepPanel({ branchId, stepId, onClose }: StepPanelProps) {
  const { t } = useTexts();
  const { store, state } = useWorkflowEditor(branchId);
  const { draft } = state;
  const step = draft?.nodes.find(({ id }) => id === stepId);
  const title = useRef<HTMLTextAreaElement>(null);
  // An effect event sees the latest step without being a dependency. The effect below thus runs
  // when another step is chosen, not when somebody empties the title while typing.
  const onChosen = useEffectEvent(() => {
    // A new task gets its name first.
    if (step?.title === '') title.current?.focus();
  });
  useEffect(() => onChosen(), [stepId]);
  // Its identity holds while the store and the step stay the same, so the memoized owner field is
  // not drawn again for each typed letter.
  const change = useCallback(
    (changed: Partial<Step>) => store.edited((template) => changeStep(template, stepId, changed)),
    [store, stepId],
  );
  // Reads the draft when called, not when rendered. The form gets a stable function and still sees
  // the latest texts of all steps.
  const texts = useCallback(() => store.get().draft?.nodes.flatMap(textsOf) ?? [], [store]);
  const edits = useStepEdits(branchId, store);
  const titles = useStepTitles(draft);
  // The step can vanish while the panel is open, for example through its own remove button. The
  // hooks stay above this return so that their order holds.
  if (!draft || !step) return null;
  const { editable } = draft;
  const board = boardOf(draft);
  // The keyboard goes on where the canvas was left.
  const close = () => {
    onClose();
    // The search for the canvas node waits a frame, since onClose only asks for the panel to go.
    // It looks for the node with tabindex 0, the one the Tab key can reach.
    requestAnimationFrame(() =>
      focusSoon(() => document.querySelector<HTMLElement>('[data-node][tabindex="0"]')),
    );
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // A control inside the panel that has already used Escape and prevented its default keeps the
    // panel open.
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    // Marks the key as used, so that handlers further out can make the same check.
    event.preventDefault();
    close();
  };
  const connections = board ? (
    <WaysOut {...{ board, titles, stepId, editable, store }} />
  ) : (
    <WaitsFor {...{ connections: draft.connections, titles, stepId, editable, store }} />
  );
  return (
    <div className={css.panel} onKeyDown={onKeyDown}>
      <div className={css.panelHead}>
        <TitleField ref={title} title={step.title} editable={editable} onChange={change} />
        {editable && (
          <IconButton
            small
            icon={Trash2}
            label={t('templates.removeTask')}
            onClick={() => {
              // Removal goes through the step edits, and close then takes the focus back to the
              // canvas instead of leaving it on a button that disappears.
              edits.remove(stepId);
              close();
            }}
          />
        )}
        <IconButton small icon={X} label={t('common.close')} onClick={close} />
      </div>
      {editable ? (
        <TaskForm
          value={step}
          texts={texts}
          onChange={change}
          owner={<Owner ownerId={step.defaultOwnerId} onChange={change} />}
        >
          {connections}
        </TaskForm>
      ) : (
        <TaskFacts value={step} owner={<OwnerFact ownerId={step.defaultOwnerId} />}>
          {connections}
        </TaskFacts>
      )}
    </div>
  );
}

/** By id, and the same as long as no title changes. */
function useStepTitles(template: WorkflowTemplate | null): ReadonlyMap<string, string> {
  const { t } = useTexts();
  // The draft changes with each edit, but this string changes only when an id, a trimmed title or
  // their order does. Adding a space after a title gives the same string and therefore the same
  // map.
  const key = JSON.stringify(template?.nodes.map(({ id, title }) => [id, title.trim()]) ?? []);
  return useMemo(() => {
    // The titles are read back from the key, so the memo depends on nothing but the string and the
    // translation.
    const titles = JSON.parse(key) as [string, string][];
    return new Map(
      titles.map(([id, title]) => [id, withVariableLabels(title) || t('workflowFlow.untitledTask')]),
    );
  }, [key, t]);
}

interface OwnerProps {
  readonly ownerId: string | null;
  readonly onChange: (change: Pick<Step, 'defaultOwnerId'>) => void;
}

/**
 * Memoized so that typing elsewhere in the form leaves the picker alone, which works only while
 * onChange keeps its identity.
 */
const Owner = memo(function Owner({ ownerId, onChange }: OwnerProps) {
  const { t } = useTexts();
  return (
    <div className={css.field}>
      <span>{t('tasks.owner')}</span>
      <PersonPicker
        label={t('tasks.owner')}
        personId={ownerId}
        none={t('templates.whoStarts')}
        onChoose={(defaultOwnerId) => onChange({ defaultOwnerId })}
      />
    </div>
  );
});

/**
 * A null owner is a valid setting with a text of its own, not a gap in the data.
 */
function OwnerFact({ ownerId }: Pick<OwnerProps, 'ownerId'>) {
  const { t } = useTexts();
  return (
    <Fact label={t('tasks.owner')}>
      {ownerId === null ? t('templates.whoStarts') : <MemberName personId={ownerId} />}
    </Fact>
  );
}

interface PartProps {
  readonly titles: ReadonlyMap<string, string>;
  readonly stepId: string;
  readonly editable: boolean;
  readonly store: WorkflowTemplateEditorStore;
}

/**
 * Gives a target a string that a select can hold as its value. The kind is part of it, so a task
 * and a stage with the same id "a" stay apart as "task:a" and "stage:a".
 */
const keyOf = (target: Target | null) =>
  target === null ? '' : target.kind === 'end' ? 'end' : `${target.kind}:${target.id}`;

const WaysOut = memo(function WaysOut({
  board,
  titles,
  stepId,
  editable,
  store,
}: PartProps & { readonly board: Board }) {
  const { t } = useTexts();
  const ways = waysOf(board, stepId);
  const list = useRef<HTMLUListElement>(null);
  // The change applies to the board inside the store's current template. The board prop serves
  // only for display.
  const change = (next: (board: Board) => Board) => store.edited((current) => changeBoard(current, next));
  const stageId = board.nodes.find(({ id }) => id === stepId)?.stateId;
  // Tasks come first, then the other stages, then the end. The step's own stage is left out,
  // because a way to a stage means moving on to a different one.
  const targets: readonly { readonly target: Target | null; readonly label: string }[] = [
    ...possibleNextTasks(board, stepId).map((id) => ({
      target: { kind: 'task' as const, id },
      label: titles.get(id) ?? '',
    })),
    ...board.states
      .filter(({ id }) => id !== stageId)
      .map(({ id, name }) => ({
        target: { kind: 'stage' as const, id },
        label: t('workflowFlow.moveTo', { state: name }),
      })),
    { target: { kind: 'end' }, label: t('workflowFlow.end') },
  ];
  return (
    <div className={css.field} role="group" aria-label={t('templates.waysOut')}>
      <span>{t('templates.waysOut')}</span>
      <ul ref={list} className={css.ways}>
        {ways.map((way) => (
          <li key={way.id}>
            <Split size={14} strokeWidth={1.75} aria-hidden="true" />
            {way.name === null || !editable ? (
              <span>{way.name ?? t('templates.afterwards')}</span>
            ) : (
              <WayName
                name={way.name}
                onChange={(name) => change((current) => renameWay(current, stepId, way.id, name))}
              />
            )}
            {editable ? (
              <Select
                look="quiet"
                label={t('templates.wayTo', { way: way.name ?? t('templates.afterwards') })}
                value={keyOf(way.target)}
                options={[
                  ...(way.target === null ? [{ value: '', label: t('templates.nowhere') }] : []),
                  ...targets.map(({ target, label }) => ({ value: keyOf(target), label })),
                ]}
                onChange={(key) => {
                  // The entry for nowhere is offered only while a way has no target. It matches
                  // none of the targets, so selecting it changes nothing.
                  const chosen = targets.find(({ target }) => keyOf(target) === key)?.target;
                  if (chosen) change((current) => leadTo(current, stepId, way.id, chosen));
                }}
              />
            ) : (
              <b>
                {targets.find(({ target }) => keyOf(target) === keyOf(way.target))?.label ??
                  t('templates.nowhere')}
              </b>
            )}
            {editable && way.name !== null && (
              <IconButton
                small
                label={t('templates.removeWay', { way: way.name })}
                onClick={() => change((current) => removeWay(current, stepId, way.id))}
              >
                <X size={14} strokeWidth={1.75} aria-hidden="true" />
              </IconButton>
            )}
          </li>
        ))}
      </ul>
      {editable && ways.length < MAX_WAYS && (
        <Button
          small
          look="quiet"
          className={css.add}
          onClick={() => {
            // Name fields are the inputs within the list, and a way without a name has none. The
            // function asks the list anew each time because the new field does not exist yet.
            const names = () => list.current?.querySelectorAll('input') ?? [];
            const before = names().length;
            // Both names are handed over because the step may so far have one unnamed way, which a
            // decision replaces with named ones.
            change((current) => addWay(current, stepId, [t('templates.firstWay'), t('templates.otherWay')]));
            // Returns null until there are more fields than before, so that an older field does
            // not get the focus. Going from 0 to 2 fields focuses the second.
            focusSoon(() => (names().length > before ? [...names()].at(-1) : null));
          }}
        >
          <Plus size={14} strokeWidth={2} aria-hidden="true" />
          {t('templates.wayOut')}
        </Button>
      )}
    </div>
  );
});

interface WayNameProps {
  readonly name: string;
  readonly onChange: (name: string) => void;
}

/** A way always has a name: an emptied field goes back to the last one. */
function WayName({ name, onChange }: WayNameProps) {
  const { t } = useTexts();
  // The input keeps its own text while typing, and React reads defaultValue only at mount. The key
  // makes a new input when the name changes from outside, which would otherwise leave the old text
  // standing.
  return (
    <input
      key={name}
      aria-label={t('templates.wayName')}
      maxLength={240}
      defaultValue={name}
      onFocus={({ currentTarget }) => currentTarget.select()}
      onBlur={({ currentTarget }) => {
        // The name is reported on blur, not per letter. With the name "Yes", typing " No " reports
        // "No", and typing "Yes " reports nothing.
        const typed = currentTarget.value.trim();
        if (typed === '') currentTarget.value = name;
        else if (typed !== name) onChange(typed);
      }}
      onKeyDown={(event) => {
        // Enter only leaves the field, so saving has a single path through onBlur.
        if (event.key === 'Enter') event.currentTarget.blur();
      }}
    />
  );
}

type WaitsForProps = PartProps & Pick<WorkflowTemplate, 'connections'>;

const WaitsFor = memo(function WaitsFor({ connections, titles, stepId, editable, store }: WaitsForProps) {
  const { t } = useTexts();
  // A connection runs from the earlier step to the one that waits, so those ending at this step
  // are its waits.
  const waits = connections.filter(({ toNodeId }) => toNodeId === stepId);
  // The keys of titles are the ids of all steps in the draft, in their order there.
  const possible = possibleEarlierSteps([...titles.keys()], connections, stepId);
  // The group is hidden when it would be empty: for a reader without waits, and for an editor when
  // there is also no step left to add.
  if (waits.length === 0 && (!editable || possible.length === 0)) return null;
  return (
    <div className={css.field} role="group" aria-label={t('tasks.waitsFor')}>
      <span>{t('tasks.waitsFor')}</span>
      <ul className={css.ways}>
        {waits.map(({ id, fromNodeId, outcomeKey }) => (
          <li key={id}>
            <span className={css.grow}>{titles.get(fromNodeId)}</span>
            {outcomeKey === 'error' && <small>{t('workflows.afterFailure')}</small>}
            {editable && (
              <IconButton
                small
                label={t('templates.stopWaiting', { name: titles.get(fromNodeId) ?? '' })}
                onClick={() => store.edited((current) => stopWaiting(current, id))}
              >
                <X size={14} strokeWidth={1.75} aria-hidden="true" />
              </IconButton>
            )}
          </li>
        ))}
      </ul>
      {editable && possible.length > 0 && (
        <Menu
          label={t('templates.addEarlier')}
          button={
            <Button small look="quiet" className={css.add}>
              <Plus size={14} strokeWidth={2} aria-hidden="true" />
              {t('templates.addEarlier')}
            </Button>
          }
        >
          {possible.map((id) => (
            <MenuItem key={id} onSelect={() => store.edited((current) => waitFor(current, stepId, id))}>
              {titles.get(id)}
            </MenuItem>
          ))}
        </Menu>
      )}
    </div>
  );
});
