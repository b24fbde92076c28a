/*
 * Draws the name of the open library item and the buttons for what may be done with it. A
 * template's name comes from its editor's draft once that is there and from the library.load
 * reading until then; the actions follow the allowedActions of that same reading. Forking,
 * standardizing and deleting run through useLibraryCommand, and onOpen then tells the view what to
 * show next. Sharing, making and deleting open a layer first, which ItemActions holds in its
 * state.
 */
import { ChevronRight, Copy, Share2, ShieldCheck, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { LibraryComponentType } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { Confirmation, Dialog, DialogActions, DialogText } from '../../parts/dialog.tsx';
import { MenuItem, MenuLine } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { NewItem } from '../boards/new-item.tsx';
import { boardOf } from '../templates/board.ts';
import { MakeTask, StartWorkflow } from '../templates/make-dialog.tsx';
import { EditorStanding, unsavedText } from '../templates/standing.tsx';
import { useTaskEditor, useWorkflowEditor } from '../templates/use-editor.ts';
import { useLibraryCommand } from './commands.ts';
import type { LibraryItem } from './items.ts';
import { markVariables, VariableLine, withVariableLabels } from '../templates/variables.tsx';
import css from './library.module.css';
import { ShareDialog } from './share-dialog.tsx';

/**
 * Just enough to choose the right editor and readings; the id serves as branchId throughout. A
 * whole LibraryItem fits this shape too, so the answer to a command can be passed on as it is.
 */
export interface Chosen {
  readonly id: string;
  readonly componentType: LibraryComponentType;
}

/** Where one is, and how far the text of the template has come. */
export function ItemName({ chosen: { id, componentType } }: { readonly chosen: Chosen }) {
  if (componentType === 'workflow_template') return <WorkflowTemplateName branchId={id} />;
  return componentType === 'task_template' ? <TaskTemplateName branchId={id} /> : <SkillName branchId={id} />;
}

/**
 * An editable name is changed in place. Each change reaches the store as a function of the current
 * template, so it replaces the title and leaves the other fields of the draft alone. On blur the
 * surrounding element scrolls back to its start, so that a long name shows its beginning again.
 */
function WorkflowTemplateName({ branchId }: { readonly branchId: string }) {
  const { state, store } = useWorkflowEditor(branchId);
  const { t } = useTexts();
  const { draft } = state;
  return (
    <>
      <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.into} />
      {draft?.editable ? (
        <VariableLine
          aria-label={t('templates.name')}
          maxLength={240}
          value={draft.title}
          className={classes(css.itemName, css.rename)}
          onBlur={({ currentTarget }) => currentTarget.parentElement?.scrollTo(0, 0)}
          onChange={(title) => store.edited((template) => ({ ...template, title }))}
        />
      ) : (
        <TemplateTitle branchId={branchId} title={draft?.title} />
      )}
      {draft?.editable && <EditorStanding state={state} />}
    </>
  );
}

/**
 * Unlike a workflow template's name, this one is only displayed here. The draft is still read, for
 * its title and to show how far an editable text has been saved.
 */
function TaskTemplateName({ branchId }: { readonly branchId: string }) {
  const { state } = useTaskEditor(branchId);
  return (
    <>
      <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.into} />
      <TemplateTitle branchId={branchId} title={state.draft?.title} />
      {state.draft?.editable && <EditorStanding state={state} />}
    </>
  );
}

/** The whole template can take longer to read than its name. */
function TemplateTitle({
  branchId,
  title,
}: {
  readonly branchId: string;
  readonly title: string | undefined;
}) {
  // The draft's title comes first, then the one from the reading, then nothing. Only null and
  // undefined fall through, so a title the member has just emptied stays empty and the older name
  // does not reappear.
  const { value } = useReading('library.load', { branchId });
  return <span className={css.itemName}>{markVariables(title ?? value?.title ?? '')}</span>;
}

/**
 * There is no editor draft to ask for a skill here, so the reading is the only source, and the
 * name stays blank until it arrives.
 */
function SkillName({ branchId }: { readonly branchId: string }) {
  const { value } = useReading('library.load', { branchId });
  return (
    <>
      <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.into} />
      <span className={css.itemName}>{value?.title}</span>
    </>
  );
}

interface ItemActionsProps {
  readonly chosen: Chosen;
  /**
   * Gets the new item after a fork or standardize, and null once the item has been deleted.
   */
  readonly onOpen: (item: Chosen | null) => void;
}

/** What the member may do with the open item as a whole. */
export function ItemActions({ chosen, onOpen }: ItemActionsProps) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const toast = useToast();
  const execute = useLibraryCommand();
  const { value: item } = useReading('library.load', { branchId: chosen.id });
  // One value for all three layers, so two can't be open together. An open layer also keeps the
  // bar mounted when the allowed actions run out, so its dialog does not vanish; if the item
  // itself is missing, everything goes.
  const [layer, setLayer] = useState<'share' | 'make' | 'delete' | null>(null);
  const isShown = useIsShown();
  // Nothing can be done with a template that has been deleted elsewhere.
  if (!item || (layer === null && item.allowedActions.length === 0)) return null;
  const may = (action: LibraryItem['allowedActions'][number]) => item.allowedActions.includes(action);
  // A null fault does not promise a value: useLibraryCommand also answers that way for 'saved'.
  // The check for componentType makes sure that the answer is an item before it is opened. The
  // toast appears even if the member has moved on, and its text follows the kind: 'fork' leads to
  // library.forkDone.
  const derive = async (kind: 'fork' | 'standardize') => {
    const { fault, value } = await execute({ kind, branchId: item.id });
    if (fault !== null) toast({ tone: 'critical', text: fault });
    else if (value && 'componentType' in value) {
      // The member may have opened something else meanwhile.
      if (isShown()) onOpen(value);
      toast({ tone: 'success', text: t(`library.${kind}Done`, { title: withVariableLabels(value.title) }) });
    }
  };
  // Sends the revision that was last read along with the command. The fault is returned because
  // Confirmation calls this as onConfirm; only without one is the item closed.
  const remove = async () => {
    const command = { kind: 'delete', branchId: item.id, expectedRevision: item.revision } as const;
    const { fault } = await execute(command);
    if (fault === null) onOpen(null);
    return fault;
  };
  const close = () => setLayer(null);
  return (
    <>
      {may('share') && (
        <Button small aria-label={t('library.share')} onClick={() => setLayer('share')}>
          <Share2 size={14} strokeWidth={1.75} aria-hidden="true" />
          <span className={css.words}>{t('library.share')}</span>
        </Button>
      )}
      {may('materialize') && item.componentType !== 'skill' && (
        <Button small look="filled" off={offline} onClick={() => setLayer('make')}>
          {t(item.componentType === 'task_template' ? 'templates.makeTask' : 'templates.startWorkflow')}
        </Button>
      )}
      <MoreMenu>
        {may('fork') && (
          <MenuItem icon={Copy} off={offline} onSelect={() => void derive('fork')}>
            {t('library.fork')}
          </MenuItem>
        )}
        {may('standardize') && (
          <MenuItem icon={ShieldCheck} off={offline} onSelect={() => void derive('standardize')}>
            {t('library.standardize')}
          </MenuItem>
        )}
        {may('delete') && (
          <>
            <MenuLine />
            <MenuItem icon={Trash2} critical off={offline} onSelect={() => setLayer('delete')}>
              {t('common.delete')}
            </MenuItem>
          </>
        )}
      </MoreMenu>
      {layer === 'share' && <ShareDialog item={item} onClose={close} />}
      {layer === 'make' && <Make chosen={chosen} onClose={close} />}
      {layer === 'delete' && (
        <Confirmation
          critical
          title={t('library.deleteTitle', { title: withVariableLabels(item.title) })}
          text={t(item.componentType === 'skill' ? 'skills.deleteText' : 'library.deleteText')}
          action={t('common.delete')}
          onConfirm={remove}
          onClose={close}
        />
      )}
    </>
  );
}

/**
 * Skills don't get here, as their button is not drawn. After making a task the member stays in the
 * library and gets a toast that leads to it; a started workflow is opened at once.
 */
function Make({
  chosen: { id, componentType },
  onClose,
}: {
  readonly chosen: Chosen;
  readonly onClose: () => void;
}) {
  const { t } = useTexts();
  const { go } = useNavigation();
  const toast = useToast();
  const toWorkflow = (workflowId: string) => go({ view: 'workflows', workflowId });
  if (componentType === 'task_template') {
    return (
      <MakeTask
        branchId={id}
        onMade={({ recordId, title }) =>
          toast({
            tone: 'success',
            text: t('templates.taskMade', { title }),
            action: { label: t('templates.open'), run: () => go({ view: 'tasks', taskId: recordId }) },
          })
        }
        onClose={onClose}
      />
    );
  }
  return <MakeWorkflow branchId={id} onMade={toWorkflow} onClose={onClose} />;
}

interface MakeWorkflowProps {
  readonly branchId: string;
  readonly onMade: (workflowId: string) => void;
  readonly onClose: () => void;
}

/** An item of a board needs its fields; other workflows begin with their tasks. */
function MakeWorkflow({ branchId, onMade, onClose }: MakeWorkflowProps) {
  const { t } = useTexts();
  const { store, state } = useWorkflowEditor(branchId);
  const [isUnsaved, setUnsaved] = useState(false);
  // The effect below depends on this flag and not on the draft itself. It therefore runs when the
  // draft first arrives, and later edits to the draft don't cause another flush.
  const isRead = state.draft !== null;
  // Items begin with what the cloud has; the form takes longer than this.
  useEffect(() => {
    // The form is already shown while this is under way. If flush resolves to false, the form
    // gives way to a dialog that says what is unsaved, since an item would otherwise begin without
    // those changes.
    if (isRead) void store.flush().then((saved) => setUnsaved(!saved));
  }, [store, isRead]);
  if (state.draft && boardOf(state.draft)) {
    if (!isUnsaved) return <NewItem branchId={branchId} onCreated={onMade} onClose={onClose} />;
    return (
      <Dialog title={t('templates.startWorkflow')} width={520} short onClose={onClose}>
        <DialogText>{unsavedText(t, state)}</DialogText>
        <DialogActions>
          <Button onClick={onClose}>{t('common.close')}</Button>
        </DialogActions>
      </Dialog>
    );
  }
  // StartWorkflow reports a record and NewItem an id. Passing on only the recordId lets the caller
  // treat both alike.
  return <StartWorkflow branchId={branchId} onMade={({ recordId }) => onMade(recordId)} onClose={onClose} />;
}
