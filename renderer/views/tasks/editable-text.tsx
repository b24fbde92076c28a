import { useEffect, useEffectEvent, useState, type KeyboardEvent } from 'react';
import { NotKept } from '../../app/drafts.tsx';
import { useCell } from '../../data/cell.ts';
import { classes } from '../../parts/classes.ts';
import { ChangeNote } from './change-note.tsx';
import { fieldOf, type Changes, type TaskChanges, type TextField } from './changes.ts';
import css from './panel.module.css';
import type { Task } from './task.ts';

interface EditableTextProps {
  readonly task: Task;
  readonly field: TextField;
  readonly label: string;
  readonly editable: boolean;
  readonly changes: TaskChanges;
  readonly pending: Changes;
  readonly placeholder?: string;
  readonly longest: number;
  readonly className?: string | undefined;
  /** The field must stay where it is as long as somebody writes in it. */
  readonly onWriting?: (writing: boolean) => void;
}

/** A text that turns into a field where one clicks. Leaving the field saves; there is no way to lose what was typed. */
export function EditableText({
  task,
  field,
  label,
  editable,
  changes,
  pending,
  placeholder,
  longest,
  className,
  onWriting,
}: EditableTextProps) {
  const change = pending[field];
  const shown = change?.value ?? fieldOf(task, field);
  const [typed, setTyped] = useState<string | null>(null);
  // What others save while the member types is nothing that they have seen.
  const [seen, setSeen] = useState(task);
  const stored = useCell(changes.stored);
  const oneLine = field === 'title';
  const leave = () => {
    onWriting?.(false);
    if (typed === null) return;
    const text = oneLine ? typed.replace(/\s+/g, ' ').trim() : typed.trimEnd();
    // A task without a title could not be found again.
    if (text !== shown && !(oneLine && text === '')) changes.save(field, text, seen);
    changes.keepTyped(field, null, seen);
    setTyped(null);
  };
  // A field that goes while somebody writes in it tells of no blur.
  const onGone = useEffectEvent(leave);
  useEffect(() => () => onGone(), []);
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const done =
      event.key === 'Escape' || (event.key === 'Enter' && (oneLine || event.ctrlKey || event.metaKey));
    if (!done || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // The next Escape closes the panel.
    event.stopPropagation();
    event.currentTarget.blur();
    event.currentTarget.closest<HTMLElement>('[data-panel]')?.focus();
  };
  // What was typed or could not be saved keeps its field, also when the connection goes meanwhile.
  if (!editable && typed === null && !change) {
    return shown === '' ? null : <p className={classes(css.words, className)}>{shown}</p>;
  }
  return (
    <div>
      <textarea
        rows={1}
        aria-label={label}
        placeholder={placeholder}
        maxLength={longest}
        value={typed ?? shown}
        className={classes(css.words, css.editable, className)}
        onChange={(event) => {
          if (typed === null) setSeen(task);
          setTyped(event.currentTarget.value);
          changes.keepTyped(field, event.currentTarget.value, typed === null ? task : seen);
        }}
        onFocus={() => onWriting?.(true)}
        onBlur={leave}
        onKeyDown={onKeyDown}
      />
      <ChangeNote field={field} change={change} changes={changes} theirs={fieldOf(task, field)} />
      {!stored && (typed !== null || change) && <NotKept />}
    </div>
  );
}
