/*
 * Adds a task to a workflow template, from a button that stands either in a stage or by the chosen
 * task. The button first works out which task the new one follows. If several named ways lead out
 * of that one, a menu asks for the way; otherwise a click adds at once. Either path edits the
 * store and then reports the new id.
 */
import { Plus, Split } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { Menu, MenuItem, MenuSection } from '../../parts/menu.tsx';
import { lastOf, waysOf, type Board, type Stage, type Way } from './board.ts';
import { addStep, type StepPlace } from './steps.ts';
import type { WorkflowTemplateEditorStore } from './use-editor.ts';
import { withVariableLabels } from './variables.tsx';

/** Returns the id of the new task. */
export function addTask(store: WorkflowTemplateEditorStore, place: StepPlace): string {
  // Made outside the edit, so that the template and the caller get the same id.
  const id = crypto.randomUUID();
  store.edited((template) => addStep(template, id, place));
  return id;
}

interface AddTaskProps {
  readonly store: WorkflowTemplateEditorStore;
  readonly board: Board | null;
  /** The new task comes at the end of this stage, or else behind the chosen task. */
  readonly stage?: Stage;
  readonly afterId?: string | null;
  /** The template takes no more tasks. */
  readonly full: boolean;
  readonly onAdded: (stepId: string) => void;
}

/** Behind a decision it asks on which way out the new task belongs. */
export function AddTask({ store, board, stage, afterId = null, full, onAdded }: AddTaskProps) {
  const { t } = useTexts();
  // An empty stage gives null rather than the chosen task; the stage id passed along still says
  // where the new task belongs.
  const before = board && stage ? (lastOf(board, stage.id)?.id ?? null) : afterId;
  // Ways without a name are left out, as the menu would have nothing to show for them. With "Yes",
  // "No" and a nameless one, two remain and the menu asks; with "Yes" alone, the task is added
  // without a way id.
  const ways = (board && before !== null ? waysOf(board, before) : []).filter(({ name }) => name !== null);
  const asks = ways.length > 1;
  const add = (wayId?: string) => onAdded(addTask(store, { afterId: before, stageId: stage?.id, wayId }));
  // When the menu asks, the button gets no click handler of its own, or a click would add a task
  // before a way is chosen.
  const props = { small: true, off: full, ...(!asks && { onClick: () => add() }) };
  const icon = <Plus size={14} strokeWidth={2} aria-hidden="true" />;
  const button = stage ? (
    <IconButton {...props} label={t('templates.addTo', { stage: stage.name })}>
      {icon}
    </IconButton>
  ) : (
    <Button {...props}>
      {icon}
      {t('templates.task')}
    </Button>
  );
  if (!asks) return button;
  return (
    <Menu portal label={t('templates.waysOut')} button={button}>
      <WaysToChoose store={store} taskId={before} ways={ways} onChoose={add} />
    </Menu>
  );
}

interface WaysToChooseProps {
  readonly store: WorkflowTemplateEditorStore;
  readonly taskId: string | null;
  readonly ways: readonly Way[];
  readonly onChoose: (wayId: string) => void;
}

function WaysToChoose({ store, taskId, ways, onChoose }: WaysToChooseProps) {
  const { t } = useTexts();
  // A title of nothing but spaces trims to an empty string and counts as untitled below.
  const title = store
    .get()
    .draft?.nodes.find(({ id }) => id === taskId)
    ?.title.trim();
  const task = title ? withVariableLabels(title) : t('workflowFlow.untitledTask');
  return (
    <MenuSection label={t('templates.whichWay', { task })}>
      {ways.map(({ id, name }) => (
        <MenuItem key={id} icon={Split} onSelect={() => onChoose(id)}>
          {name}
        </MenuItem>
      ))}
    </MenuSection>
  );
}
