/*
 * Supplies a text field with a suggestion list without moving the focus out of the field. The hook
 * returns the list to render, the ARIA attributes to spread on the input, and a key handler that
 * the field must call first. Arrow keys and the pointer change the same active key, and the active
 * entry is picked by Enter, Tab or a click.
 */
import type { LucideIcon } from 'lucide-react';
import { useId, useState, type KeyboardEvent } from 'react';
import { classes } from './classes.ts';
import menu from './menu.module.css';

interface Suggestion {
  readonly key: string;
  readonly icon: LucideIcon;
  readonly text: string;
  readonly pick: () => void;
}

interface SuggestionOptions {
  readonly label: string;
  readonly suggestions: readonly Suggestion[];
  /** Shown while there are none. */
  readonly remark?: string;
  /** Gives the list its place. */
  readonly className: string | undefined;
}

/** A list beside a text field that is walked by keys while the focus stays in the field. */
export function useSuggestions({ label, suggestions, remark, className }: SuggestionOptions) {
  const id = useId();
  const [activeKey, setActiveKey] = useState<string>();
  // The active entry is remembered by key, so it stays active when the suggestions are reordered.
  // If it is gone or none was set, `findIndex` gives -1 and the first entry becomes active.
  const active = Math.max(
    0,
    suggestions.findIndex(({ key }) => key === activeKey),
  );

  /** Returns whether the list took the key. */
  const onKeyDown = ({ key, shiftKey }: KeyboardEvent): boolean => {
    const chosen = suggestions[active];
    if (!chosen || shiftKey) return false;
    // Both arrows wrap around: with three entries, down from index 2 gives 3 % 3 = 0, and up from
    // index 0 reads `at(-1)`, the last.
    if (key === 'Enter' || key === 'Tab') chosen.pick();
    else if (key === 'ArrowDown') setActiveKey(suggestions[(active + 1) % suggestions.length]?.key);
    else if (key === 'ArrowUp') setActiveKey(suggestions.at(active - 1)?.key);
    else return false;
    // The event's default is not prevented here; the caller learns from the result that the key is
    // used up.
    return true;
  };

  const list = (
    <div data-open className={classes(menu.menu, className)}>
      {suggestions.length === 0 ? (
        <p role="status" className={menu.group}>
          {remark}
        </p>
      ) : (
        <div id={id} role="listbox" aria-label={label}>
          {suggestions.map(({ key, icon: Icon, text, pick }, index) => (
            <div
              key={key}
              id={`${id}-${index}`}
              role="option"
              aria-selected={index === active}
              data-active-item={index === active || undefined}
              className={menu.item}
              onPointerMove={() => setActiveKey(key)}
              onMouseDown={(event) => event.preventDefault()}
              onClick={pick}
            >
              <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
              <span>{text}</span>
            </div>
          ))}
        </div>
      )}
    </div>
  );
  // False while the list is empty, since the listbox and options these ids point to are not
  // rendered then; spreading false adds nothing.
  const inputProps = suggestions.length > 0 && {
    'aria-controls': id,
    'aria-activedescendant': `${id}-${active}`,
  };
  return { list, inputProps, onKeyDown };
}
