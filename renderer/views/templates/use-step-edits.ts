/*
 * Gives the canvas its edits of a template, with or without a board, and a history to undo them.
 * The edits run through `apply`, which compares the draft before and after and records the pair.
 * Undoing takes a change out of the history, aborts its signal and edits the current draft. The
 * history is changed in place and kept under a key with the branch id.
 */
import { useKept } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import type { FlowEditing } from '../../parts/flow/editing.ts';
import { useToast } from '../../parts/toasts.tsx';
import { boardOf, changeBoard } from './board.ts';
import type { WorkflowTemplate } from './content.ts';
import { connectWay, moveTask, shiftTask, targetAt } from './rearrange.ts';
import { placeSteps, possibleEarlierSteps, removeStep, waitFor } from './steps.ts';
import { undoChange, type Change } from './undo.ts';
import type { WorkflowTemplateEditorStore } from './use-editor.ts';
import { withVariableLabels } from './variables.tsx';

const MAX_UNDO = 50;

interface Undoable extends Change {
  /**
   * Aborted by undo. The toast gets the signal as its `until`, so it learns of a change that was
   * undone from the canvas.
   */
  readonly undone: AbortController;
}

/** The edits of a template's canvas. Each can be undone; a removal says so in a toast. */
export function useStepEdits(branchId: string, store: WorkflowTemplateEditorStore): FlowEditing {
  const { t } = useTexts();
  const toast = useToast();
  const history = useKept<Undoable[]>(`workflow-template-undo:${branchId}`, () => []);

  const apply = (edit: (template: WorkflowTemplate) => WorkflowTemplate): Undoable | null => {
    const before = store.get().draft;
    store.edited(edit);
    const after = store.get().draft;
    // An edit that hands back the same draft object leaves no entry, so undo has no empty steps.
    if (!before || !after || after === before) return null;
    const change = { before, after, undone: new AbortController() };
    // push returns the new length: the 51st change drops the first.
    if (history.push(change) > MAX_UNDO) history.shift();
    return change;
  };
  const undo = (change: Undoable | undefined) => {
    // The change may be gone already, undone from elsewhere or dropped by the limit.
    if (!change || !history.includes(change)) return;
    history.splice(history.indexOf(change), 1);
    change.undone.abort();
    // Works on the current draft, since a toast can undo an older change while later ones stand.
    store.edited((template) => undoChange(template, change));
  };
  const offerUndo = (change: Undoable | null, text: string) => {
    if (!change) return;
    const action = { label: t('templates.undo'), run: () => undo(change) };
    toast({ tone: 'info', text, action, until: change.undone.signal });
  };

  return {
    help: t('templates.canvasHelp'),
    canConnect(id, end) {
      const { draft } = store.get();
      const board = draft && boardOf(draft);
      if (board) return targetAt(board, id, end) !== null;
      return (
        !!draft && 'nodeId' in end && possibleEarlierSteps([id], draft.connections, end.nodeId).length > 0
      );
    },
    // Without a board, a line to a node makes that node wait for task `id`; the rest is left to
    // the board.
    connect(id, way, end) {
      apply((template) =>
        boardOf(template) || !('nodeId' in end)
          ? changeBoard(template, (board) => connectWay(board, id, way, end))
          : waitFor(template, end.nodeId, id),
      );
    },
    place: (positions) => void apply((template) => placeSteps(template, positions)),
    insert: (id, line) =>
      void apply((template) => changeBoard(template, (board) => moveTask(board, id, line))),
    shift: (id, key) => void apply((template) => changeBoard(template, (board) => shiftTask(board, id, key))),
    remove(id) {
      // Read before the removal, while the step is still in the draft.
      const title = store
        .get()
        .draft?.nodes.find((node) => node.id === id)
        ?.title.trim();
      const name = title ? withVariableLabels(title) : t('workflowFlow.untitledTask');
      offerUndo(
        apply((template) => removeStep(template, id)),
        t('templates.taskRemoved', { name }),
      );
    },
    disconnect(line) {
      const change = apply((template) => ({
        ...template,
        connections: template.connections.filter(({ id }) => id !== line.id),
      }));
      offerUndo(change, t('templates.lineRemoved'));
    },
    // With no history, at(-1) gives undefined, which `undo` ignores.
    undo: () => undo(history.at(-1)),
  };
}
