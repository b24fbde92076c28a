import { useRef, useState, type KeyboardEvent, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import { useCell } from '../../../data/cell.ts';
import { editDraft, type ChatRecord, type Prompt } from '../state/prompts.ts';

export interface Typing {
  /** The text up to the caret; empty unless the member has just typed there. */
  readonly typed: string;
  /** For every change that the member makes, and for "@" and "/" from a button. */
  readonly start: (text: string, caret: number) => void;
  readonly stop: () => void;
  /** For `onSelect`, which follows each change as well. */
  readonly follow: (caret: number) => void;
  /** Replaces what was typed; the caret then stands behind it. */
  readonly complete: (text: string, draft?: Partial<Prompt>) => void;
  /** Returns whether the key is spent: a space right after a completed word, which has brought its own. */
  readonly onKeyDown: (event: KeyboardEvent) => boolean;
}

/** Where in the message box the member types, for the lists that "@" and "/" open. */
export function useTyping(record: ChatRecord, input: RefObject<HTMLTextAreaElement | null>): Typing {
  const { text } = useCell(record).draft;
  const [place, setPlace] = useState<{ readonly text: string; readonly caret: number } | null>(null);
  /** The text up to the caret, with the space that was added to a completed word at its end. */
  const spaced = useRef<string | null>(null);
  const typed = place?.text === text ? text.slice(0, place.caret) : '';
  return {
    typed,
    start: (newText, caret) => {
      spaced.current = null;
      setPlace({ text: newText, caret });
    },
    stop: () => setPlace(null),
    follow: (caret) => {
      if (place && place.caret !== caret) setPlace(null);
    },
    complete: (replacement, draft) => {
      const rest = text.slice(typed.length);
      const before = /^\s/.test(rest) ? replacement : `${replacement} `;
      spaced.current = before === replacement ? null : before;
      flushSync(() => editDraft(record, (current) => ({ ...current, ...draft, text: before + rest })));
      input.current?.setSelectionRange(before.length, before.length);
    },
    onKeyDown: ({ key }) => {
      const box = input.current;
      if (key !== ' ' || !box || box.selectionStart !== box.selectionEnd) return false;
      const isSpaced = box.value.slice(0, box.selectionStart) === spaced.current;
      spaced.current = null;
      return isSpaced;
    },
  };
}
