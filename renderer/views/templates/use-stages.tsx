/*
 * Turns a template without a board into one with stages, once the user confirms. Unsaved edits are
 * flushed first; then the cloud migrates the revision it has, and the template is loaded anew. The
 * loaded template goes to both the shared readings and the editor store. A last local edit puts
 * the cloud's first names into the user's language.
 */
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey, Translate } from '../../i18n/texts.ts';
import { Confirmation } from '../../parts/dialog.tsx';
import { boardFaultText } from '../boards/faults.ts';
import { changeBoard, type Board } from './board.ts';
import { unsavedText } from './standing.tsx';
import type { WorkflowTemplateEditorStore } from './use-editor.ts';

/** The cloud begins every board with these, which all colleagues would read. */
const FIRST_NAMES: ReadonlyMap<string, PlainTextKey> = new Map([
  ['Item', 'boards.item'],
  ['In progress', 'tasks.groups.in_progress'],
  ['Done', 'tasks.groups.done'],
]);

/**
 * Hands back the same board object when no name changes, so that a comparison by reference sees no
 * edit.
 */
export function withFirstNames(board: Board, t: Translate): Board {
  const named = <Named extends { readonly name: string }>(one: Named): Named => {
    const key = FIRST_NAMES.get(one.name);
    const name = key ? t(key) : one.name;
    return name === one.name ? one : { ...one, name };
  };
  const entity = named(board.entity);
  const states = board.states.map(named);
  // Comparing by reference is enough, since `named` returns its argument when the name stays.
  const isSame = entity === board.entity && states.every((stage, index) => stage === board.states[index]);
  return isSame ? board : { ...board, entity, states };
}

interface UseStagesDialogProps {
  readonly branchId: string;
  readonly store: WorkflowTemplateEditorStore;
  readonly onClose: () => void;
}

/** Gives a template whose tasks only wait for each other a board with stages. */
export function UseStagesDialog({ branchId, store, onClose }: UseStagesDialogProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const intent = useIntent();
  const migrate = async () => {
    // The cloud works on what it has.
    if (!(await store.flush())) return unsavedText(t, store.get());
    // Read after the flush, so that revision and hash describe the template as last saved.
    const { base } = store.get();
    if (!base) return null;
    const { revision: expectedRevision, contentHash: expectedContentHash } = base;
    const request = { action: 'template.migrate', branchId, expectedRevision, expectedContentHash } as const;
    const outcome = await intent.carryOut(request, (id) =>
      settle(desktop.product['workflowBoards.request'](request, id)),
    );
    // Loaded even after a fault, so that the store shows what the cloud holds now, whatever became
    // of the request.
    const template = await settle(desktop.product['library.workflowTemplate.load']({ branchId }));
    if (template.ok) {
      readings.put('library.workflowTemplate.load', { branchId }, template.value);
      store.received(template.value);
    }
    // The names are an ordinary edit of the draft, so the migrated template has to be received
    // before it.
    if (outcome.ok && template.ok) {
      store.edited((draft) => changeBoard(draft, (board) => withFirstNames(board, t)));
    }
    return outcome.ok || outcome.fault === 'saved' ? null : boardFaultText(t, outcome.fault);
  };
  return (
    <Confirmation
      title={t('templates.useStagesTitle')}
      text={t('templates.useStagesText')}
      action={t('templates.useStages')}
      onConfirm={migrate}
      onClose={onClose}
    />
  );
}
