import { useCallback } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { ConflictNote } from './conflict.tsx';
import { MAX_TITLE_LENGTH, textsOf, type TaskContent } from './content.ts';
import { TaskForm } from './task-form.tsx';
import css from './templates.module.css';
import { Unopened } from './unopened.tsx';
import { useTaskEditor } from './use-editor.ts';
import { VariableArea } from './variables.tsx';

interface TaskTemplateEditorProps {
  readonly branchId: string;
  readonly onCopied: (branchId: string) => void;
}

/** All of a task template. */
export function TaskTemplateEditor({ branchId, onCopied }: TaskTemplateEditorProps) {
  const { t } = useTexts();
  const { store, state, reload } = useTaskEditor(branchId);
  const { draft, phase } = state;
  const change = useCallback(
    (changed: Partial<TaskContent>) => store.edited((template) => ({ ...template, ...changed })),
    [store],
  );
  const texts = useCallback(() => {
    const { draft: current } = store.get();
    return current ? textsOf(current) : [];
  }, [store]);
  if (!draft) return <Unopened state={state} rows={6} onRetry={reload} />;
  const { editable, title } = draft;
  return (
    <div className={css.editor}>
      {phase === 'conflict' && <ConflictNote branchId={branchId} store={store} onCopied={onCopied} />}
      <div className={css.page}>
        {!editable && <p className={css.note}>{t('templates.readOnly')}</p>}
        <VariableArea
          rows={1}
          aria-label={t('tasks.titleField')}
          placeholder={t('tasks.titleField')}
          maxLength={MAX_TITLE_LENGTH}
          readOnly={!editable}
          value={title}
          className={css.title}
          onChange={(event) => change({ title: event.currentTarget.value.replaceAll('\n', ' ') })}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.preventDefault();
          }}
        />
        <TaskForm value={draft} editable={editable} texts={texts} onChange={change} />
      </div>
    </div>
  );
}
