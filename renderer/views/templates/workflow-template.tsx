/*
 * Shows a workflow template as a canvas of tasks, with tools to change it and dialogs over it. The
 * store holds the draft; edits go to the store, and the flow, the steps and the stage heads are
 * derived from the draft it gives back. A template has either a board with stages or plain
 * connections between tasks, and the tools, the dialogs and the drawing follow from that. The flow
 * is memoized by what it draws, so that typing in a task's text need not build it again.
 */
import { Columns3, Network, Plus, Tags, UserRound } from 'lucide-react';
import { Fragment, useCallback, useMemo, useState, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { Button } from '../../parts/button.tsx';
import { FlowCanvas, type TaskFace } from '../../parts/flow/canvas.tsx';
import { boardFlow, plainFlow } from '../../parts/flow/drawing.ts';
import type { Position } from '../../parts/flow/layout.ts';
import { useFoldedNavigation } from '../../parts/frame.tsx';
import { AgentMark } from '../../parts/marks.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { Empty } from '../../parts/states.tsx';
import { AddTask, addTask } from './add-task.tsx';
import { MAX_STAGES, addStage, boardOf, changeBoard, type Board } from './board.ts';
import { ConflictNote } from './conflict.tsx';
import type { Step, WorkflowTemplate } from './content.ts';
import { ItemFieldsDialog } from './item-fields.tsx';
import { StageDialog } from './stage-dialog.tsx';
import { StageHead } from './stage-head.tsx';
import { MAX_TEMPLATE_TASKS, isArranged } from './steps.ts';
import css from './templates.module.css';
import { Unopened } from './unopened.tsx';
import { useStagesInUse, useWorkflowEditor, type WorkflowTemplateEditorStore } from './use-editor.ts';
import { UseStagesDialog } from './use-stages.tsx';
import { useStepEdits } from './use-step-edits.ts';
import { markVariables, withVariableLabels } from './variables.tsx';

/** The dialog over the canvas: a stage, the fields of the items, or the question whether to use stages. */
type Layer = { readonly stageId: string } | 'fields' | 'stages';

interface WorkflowTemplateEditorProps {
  readonly branchId: string;
  /**
   * The open task, held by the caller; null when none is open.
   */
  readonly stepId: string | null;
  readonly onStep: (stepId: string | null) => void;
  /** Opens the template that was made of the member's own version. */
  readonly onCopied: (branchId: string) => void;
}

/** The tasks of a workflow template on a canvas; the chosen one is edited beside it. */
export function WorkflowTemplateEditor({ branchId, stepId, onStep, onCopied }: WorkflowTemplateEditorProps) {
  const { t } = useTexts();
  const { store, state, reload } = useWorkflowEditor(branchId);
  // One value for all dialogs, so opening one replaces another.
  const [layer, setLayer] = useState<Layer | null>(null);
  const { draft } = state;
  const edits = useStepEdits(branchId, store);
  const stagesInUse = useStagesInUse(branchId);
  const narrow = useNarrow();
  useFoldedNavigation();
  // Stays the same as long as `onStep` does; a new function each time would defeat the memo of the
  // heads.
  const open = useCallback((id: string) => onStep(id), [onStep]);
  const flow = useTemplateFlow(draft);
  // Finds a step by its id. Rebuilt when the nodes array is replaced; without a draft the map is
  // empty.
  const steps = useMemo(() => new Map(draft?.nodes.map((node) => [node.id, node])), [draft?.nodes]);
  const board = draft && boardOf(draft);
  const editable = draft?.editable === true;
  // The limit counts the tasks of the whole template, not those of one stage.
  const full = (draft?.nodes.length ?? 0) >= MAX_TEMPLATE_TASKS;
  // Heads are keyed by stage id, and there are none without a board. In a read-only template a
  // head gets no onOpen and no button to add a task, so its stage can be looked at but not opened.
  const heads = useMemo(
    () =>
      board &&
      new Map<string, ReactNode>(
        board.states.map((stage) => [
          stage.id,
          <Fragment key={stage.id}>
            <StageHead
              board={board}
              stage={stage}
              onOpen={editable ? () => setLayer({ stageId: stage.id }) : undefined}
            />
            {editable && <AddTask {...{ store, board, stage, full }} onAdded={open} />}
          </Fragment>,
        ]),
      ),
    [board, editable, full, store, open],
  );
  // Stands below the hooks, because React needs the same hooks in the same order on each render.
  // Everything after it can rely on a draft.
  if (!draft || !flow) return <Unopened state={state} rows={8} onRetry={reload} />;
  // Closes the task first if it is the open one, so that the caller is not left with the id of a
  // step that is gone.
  const remove = (id: string) => {
    if (id === stepId) onStep(null);
    edits.remove(id);
  };
  // The empty state needs both no tasks and no board: a board without tasks still has stages to
  // draw. In a narrow window the canvas gets no editing, but the tools stay. On a board the
  // general button to add a task shows only while a task is open, since each stage head has its
  // own.
  return (
    <div className={css.editor}>
      {state.phase === 'conflict' && <ConflictNote branchId={branchId} store={store} onCopied={onCopied} />}
      <div className={css.drawing}>
        {draft.nodes.length === 0 && !board ? (
          <Empty
            title={t('templates.noTasks')}
            action={
              editable && (
                <Button look="filled" onClick={() => open(addTask(store, { afterId: null }))}>
                  {t('templates.firstTask')}
                </Button>
              )
            }
          />
        ) : (
          <FlowCanvas
            label={t('workflows.tasks')}
            flow={flow}
            tasks={steps}
            face={faceOf}
            heads={heads}
            openId={stepId}
            onOpen={open}
            editing={editable && !narrow ? { ...edits, remove } : undefined}
            tools={
              editable ? (
                <>
                  {(!board || stepId !== null) && (
                    <AddTask {...{ store, board, full }} afterId={stepId} onAdded={open} />
                  )}
                  {board ? (
                    <StageTools board={board} store={store} inUse={stagesInUse} onOpen={setLayer} />
                  ) : (
                    <Button small onClick={() => setLayer('stages')}>
                      <Columns3 size={14} strokeWidth={1.75} aria-hidden="true" />
                      {t('templates.useStages')}
                    </Button>
                  )}
                  {!board && isArranged(draft) && (
                    <Button small onClick={() => edits.place(new Map())}>
                      <Network size={14} strokeWidth={1.75} aria-hidden="true" />
                      {t('templates.tidyUp')}
                    </Button>
                  )}
                </>
              ) : (
                <p className={css.note}>
                  {t('templates.readOnly')} {stagesInUse && t('templates.copyIsEmpty')}
                </p>
              )
            }
          />
        )}
      </div>
      {board && layer === 'fields' && (
        <ItemFieldsDialog board={board} store={store} onClose={() => setLayer(null)} />
      )}
      {board && typeof layer === 'object' && layer && (
        <StageDialog
          branchId={branchId}
          board={board}
          stageId={layer.stageId}
          store={store}
          onClose={() => setLayer(null)}
        />
      )}
      {layer === 'stages' && (
        <UseStagesDialog branchId={branchId} store={store} onClose={() => setLayer(null)} />
      )}
    </div>
  );
}

interface StageToolsProps {
  readonly board: Board;
  readonly store: WorkflowTemplateEditorStore;
  /**
   * When true, no stage can be added, and a note stands beside the tools.
   */
  readonly inUse: boolean;
  readonly onOpen: (layer: Layer) => void;
}

/**
 * Tools for a template with a board. The button for the item fields bears the name of the board's
 * own entity.
 */
function StageTools({ board, store, inUse, onOpen }: StageToolsProps) {
  const { t } = useTexts();
  const add = () => {
    // The new board is built before the store is edited, because its stage id is needed to open
    // the dialog. The edit then puts this board in as it is, and the dialog opens on the new
    // stage.
    const added = addStage(board, t('templates.newStage'));
    store.edited((template) => changeBoard(template, () => added.board));
    onOpen({ stageId: added.stageId });
  };
  return (
    <>
      <Button
        small
        off={inUse || board.states.length >= MAX_STAGES}
        title={inUse ? t('templates.stagesInUse') : undefined}
        onClick={add}
      >
        <Plus size={14} strokeWidth={2} aria-hidden="true" />
        {t('templates.stage')}
      </Button>
      <Button small onClick={() => onOpen('fields')}>
        <Tags size={14} strokeWidth={1.75} aria-hidden="true" />
        {board.entity.name}
      </Button>
      {inUse && <p className={css.note}>{t('templates.onlyNewItems')}</p>}
    </>
  );
}

/**
 * Defined outside the component, so the canvas gets the same function on each render. A title of
 * nothing but blanks counts as untitled: it gets a placeholder name and its own look, and no
 * marked form. Otherwise `name` is the title as plain text, and `marked` is the same title with
 * its variables as elements.
 */
function faceOf({ title, execution }: Step, t: Translate): TaskFace {
  const isTitled = title.trim() !== '';
  return {
    name: isTitled ? withVariableLabels(title) : t('workflowFlow.untitledTask'),
    marked: isTitled ? markVariables(title) : undefined,
    look: isTitled ? undefined : 'untitled',
    state: (
      <>
        {execution === 'user' ? (
          <UserRound size={14} strokeWidth={1.75} aria-hidden="true" />
        ) : (
          <AgentMark size={14} />
        )}
        <span>{t(`templates.executions.${execution}`)}</span>
      </>
    ),
  };
}

/** Changes only with what the drawing shows, not with each letter of a text. */
function useTemplateFlow(template: WorkflowTemplate | null) {
  const { t } = useTexts();
  const board = template && boardOf(template);
  // Joined into one string, so that the memo compares ids by value. A changed title makes a new
  // node but the same string: nodes a and b give 'a b' before and after. This relies on ids
  // without spaces.
  const ids = template?.nodes.map(({ id }) => id).join(' ') ?? null;
  const connections = template?.connections;
  // A string for the same reason. For a template that is not arranged it is '[]', so that
  // plainFlow gets no positions.
  const positions = JSON.stringify(
    template && isArranged(template) ? template.nodes.map((node) => node.position) : [],
  );
  return useMemo(() => {
    // A board is drawn from itself alone; connections and positions matter only to the plain flow.
    if (board) return boardFlow(board, t('workflowFlow.end'));
    if (ids === null || !connections) return null;
    // Only the outcome 'error' gets a label; lines of other outcomes are drawn without words.
    const edges = connections.map(({ id, fromNodeId: from, toNodeId: to, outcomeKey }) => ({
      id,
      from,
      to,
      label: outcomeKey === 'error' ? t('workflows.afterFailure') : null,
    }));
    // Splitting the joined ids of no tasks would give one blank id instead of none, hence the
    // separate case.
    return plainFlow(ids === '' ? [] : ids.split(' '), edges, JSON.parse(positions) as Position[]);
  }, [board, ids, connections, positions, t]);
}
