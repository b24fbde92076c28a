/*
 * Connects the store of one task template with the page. Until the store has a draft, `Unopened`
 * is drawn; after that come the title and, depending on `editable`, the form or the plain facts.
 * An edit goes from a field through `change` into the store and comes back as a new draft in
 * `state`.
 */
import { useCallback } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { ConflictNote } from './conflict.tsx';
import { textsOf, type TaskContent } from './content.ts';
import { TaskFacts } from './task-facts.tsx';
import { TaskForm } from './task-form.tsx';
import css from './templates.module.css';
import { TitleField } from './title-field.tsx';
import { Unopened } from './unopened.tsx';
import { useTaskEditor } from './use-editor.ts';

interface TaskTemplateEditorProps {
  readonly branchId: string;
  readonly onCopied: (branchId: string) => void;
}

/** All of a task template. */
export function TaskTemplateEditor({ branchId, onCopied }: TaskTemplateEditorProps) {
  const { t } = useTexts();
  const { store, state, reload } = useTaskEditor(branchId);
  const { draft, phase } = state;
  // Depends on the store and not on the draft, so it stays the same function while somebody types
  // and the memoised parts of the form can skip a draw.
  const change = useCallback(
    (changed: Partial<TaskContent>) => store.edited((template) => ({ ...template, ...changed })),
    [store],
  );
  // Looks up the draft when it is called, so it sees the newest texts although the function itself
  // does not change with them.
  const texts = useCallback(() => {
    const { draft: current } = store.get();
    return current ? textsOf(current) : [];
  }, [store]);
  // Has to stay below the hooks, which React needs in the same order on every draw.
  if (!draft) return <Unopened state={state} rows={6} onRetry={reload} />;
  const { editable, title } = draft;
  return (
    <div className={css.editor}>
      {phase === 'conflict' && <ConflictNote branchId={branchId} store={store} onCopied={onCopied} />}
      <div
        className={css.page}
        // Text without a field can be scrolled by keys only where it takes the focus itself.
        {...(!editable && { role: 'group', 'aria-label': title, tabIndex: 0 })}
      >
        {!editable && <p className={css.note}>{t('templates.readOnly')}</p>}
        <TitleField title={title} editable={editable} onChange={change} />
        {editable ? <TaskForm value={draft} texts={texts} onChange={change} /> : <TaskFacts value={draft} />}
      </div>
    </div>
  );
}
