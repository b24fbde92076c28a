/*
 * Edits one stage of a workflow template: its name, icon, color, final mark and position, and its
 * removal. The stage is looked up in the board prop on each render, and edits go through
 * store.edited, so what the dialog shows follows the board its caller passes in. Only the typed
 * name and the open confirmation are local state. When the stages are in use, the name and the
 * final switch are locked and the buttons for moving and removing are absent, while icon and color
 * stay open to change.
 */
import { ArrowLeft, ArrowRight, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { stageLook } from '../../../main/contracts/boards/board-rules.ts';
import { WORKFLOW_STAGE_COLORS, WORKFLOW_STAGE_ICONS } from '../../../main/contracts/boards/elements.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { Switch } from '../../parts/choices.tsx';
import { Confirmation, Dialog, DialogActions, DialogText } from '../../parts/dialog.tsx';
import { TextField } from '../../parts/field.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { changeBoard, changeStage, moveStage, type Board, type Stage } from './board.ts';
import { removeStageWithSteps } from './steps.ts';
import css from './templates.module.css';
import { useStagesInUse, type WorkflowTemplateEditorStore } from './use-editor.ts';

interface StageDialogProps {
  readonly branchId: string;
  readonly board: Board;
  readonly stageId: string;
  readonly store: WorkflowTemplateEditorStore;
  readonly onClose: () => void;
}

/** One stage of the board. Every change shows behind the dialog at once. */
export function StageDialog({ branchId, board, stageId, store, onClose }: StageDialogProps) {
  const { t } = useTexts();
  const inUse = useStagesInUse(branchId);
  const [removing, setRemoving] = useState(false);
  // An unknown id gives -1, and reading the states at -1 gives undefined, which the null return
  // below catches.
  const place = board.states.findIndex(({ id }) => id === stageId);
  const stage = board.states[place];
  // The raw text lives apart from the stored name so that the field can be empty or end in a space
  // while typing. The stage's name is read at mount only, so showing another stage needs a fresh
  // mount.
  const [name, setName] = useState(stage?.name ?? '');
  // This has to stay below the hooks, which must run in the same order on each render, including
  // the one after the stage has gone.
  if (!stage) return null;
  // The pressed icon and color are compared with this computed look, not with fields read from the
  // stage directly.
  const look = stageLook(stage, board);
  // The update starts from the template the store hands in, not from the board of this render, so
  // it does not write back an outdated board.
  const change = (changed: Partial<Omit<Stage, 'id'>>) =>
    store.edited((template) => changeBoard(template, (current) => changeStage(current, stageId, changed)));
  // A step of -1 goes towards the start of the states and 1 towards the end. The buttons are off
  // at the matching end: with three stages, left is off at place 0 and right at place 2.
  const move = (by: -1 | 1) =>
    store.edited((template) => changeBoard(template, (current) => moveStage(current, stageId, by)));
  // Only nodes of kind task count. With 0 the stage is removed at once, with 1 or more the
  // confirmation opens first and names the number.
  const taskCount = board.nodes.filter(({ kind, stateId }) => kind === 'task' && stateId === stageId).length;
  const remove = () => {
    // The caller is told to close before the edit takes away the stage this dialog is about.
    onClose();
    store.edited((template) => removeStageWithSteps(template, stageId));
  };
  return (
    <Dialog title={stage.name} width={440} short onClose={onClose}>
      {inUse && <DialogText>{t('templates.stagesInUse')}</DialogText>}
      <TextField
        autoFocus
        onFocus={({ currentTarget: field }) => {
          // The name of a new stage is there to be written over.
          if (field.value === t('templates.newStage')) field.select();
        }}
        label={t('templates.name')}
        maxLength={240}
        readOnly={inUse}
        value={name}
        fault={name.trim() === '' ? t('boards.needed') : null}
        onChange={({ currentTarget: { value } }) => {
          // The field takes whatever is typed, even when it is not stored.
          setName(value);
          // Blank text is never stored. Typing "Done " stores "Done", and clearing the field shows
          // the fault while the template keeps the last name that was not blank.
          if (value.trim() !== '') change({ name: value.trim() });
        }}
      />
      <div className={css.field} role="group" aria-label={t('templates.icon')}>
        <span>{t('templates.icon')}</span>
        <div className={css.choices}>
          {WORKFLOW_STAGE_ICONS.map((icon) => (
            <button
              key={icon}
              type="button"
              aria-pressed={look.icon === icon}
              aria-label={t(`templates.icons.${icon}`)}
              onClick={() => change({ icon })}
            >
              <StageIcon look={{ icon, color: look.color }} />
            </button>
          ))}
        </div>
      </div>
      <div className={css.field} role="group" aria-label={t('templates.color')}>
        <span>{t('templates.color')}</span>
        <div className={css.choices}>
          {WORKFLOW_STAGE_COLORS.map((color) => (
            <button
              key={color}
              type="button"
              aria-pressed={look.color === color}
              aria-label={t(`templates.colors.${color}`)}
              title={t(`templates.colors.${color}`)}
              onClick={() => change({ color })}
            >
              <StageIcon look={{ icon: look.icon, color }} />
            </button>
          ))}
        </div>
      </div>
      <div className={css.switch}>
        <span>{t('templates.finalStage')}</span>
        <Switch
          label={t('templates.finalStage')}
          on={stage.final}
          off={inUse}
          onChange={(final) => change({ final })}
        />
      </div>
      <DialogActions>
        {!inUse && (
          <span className={css.arrange}>
            <IconButton
              icon={ArrowLeft}
              label={t('templates.moveLeft')}
              off={place === 0}
              onClick={() => move(-1)}
            />
            <IconButton
              icon={ArrowRight}
              label={t('templates.moveRight')}
              off={place === board.states.length - 1}
              onClick={() => move(1)}
            />
            <IconButton
              label={t('templates.removeStage')}
              off={board.states.length === 1}
              onClick={() => (taskCount > 0 ? setRemoving(true) : remove())}
            >
              <Trash2 size={16} strokeWidth={1.75} aria-hidden="true" />
            </IconButton>
          </span>
        )}
        <Button look="filled" onClick={onClose}>
          {t('templates.done')}
        </Button>
      </DialogActions>
      {removing && (
        <Confirmation
          critical
          title={t('templates.removeStageTitle', { name: stage.name })}
          text={t('templates.removeStageText', { count: taskCount })}
          action={t('templates.removeStage')}
          onConfirm={remove}
          onClose={() => setRemoving(false)}
        />
      )}
    </Dialog>
  );
}
