/*
 * Shows a title as a heading with its variables marked, or as a text area where it may be changed.
 * A text area accepts line breaks, so two steps keep the title on one line: Enter is held back,
 * and breaks that are pasted in become spaces.
 */
import type { Ref } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { MAX_TITLE_LENGTH } from './content.ts';
import css from './templates.module.css';
import { markVariables, VariableArea } from './variables.tsx';

interface TitleFieldProps {
  readonly ref?: Ref<HTMLTextAreaElement>;
  readonly title: string;
  readonly editable: boolean;
  readonly onChange: (change: { readonly title: string }) => void;
}

/** The title above a task's form. */
export function TitleField({ ref, title, editable, onChange }: TitleFieldProps) {
  const { t } = useTexts();
  if (!editable) return <h2 className={css.title}>{markVariables(title)}</h2>;
  return (
    <VariableArea
      ref={ref}
      rows={1}
      aria-label={t('tasks.titleField')}
      placeholder={t('tasks.titleField')}
      maxLength={MAX_TITLE_LENGTH}
      value={title}
      className={css.title}
      onChange={(event) => onChange({ title: event.currentTarget.value.replaceAll('\n', ' ') })}
      onKeyDown={(event) => {
        // While an input method is composing, Enter confirms the word and has to go through.
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.preventDefault();
      }}
    />
  );
}
