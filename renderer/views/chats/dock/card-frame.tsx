/*
 * Gives the dock its two shapes: an open card with a heading, a fold button and free content, and
 * a one-line button that stands for something folded. The frame also handles the keys of whatever
 * is put inside it, since key events bubble up from its children. It holds no open or folded
 * state; the parent decides that and is told through callbacks.
 */
import { ChevronDown, ChevronUp, type LucideIcon } from 'lucide-react';
import { useId, type KeyboardEvent, type ReactNode } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton } from '../../../parts/button.tsx';
import css from './dock.module.css';

export interface CardProps<Wait> {
  readonly wait: Wait;
  readonly onAnswered: () => void;
  readonly onFold: () => void;
}

interface CardFrameProps {
  readonly icon: LucideIcon;
  readonly heading: string;
  readonly aside: string;
  readonly onFold: () => void;
  readonly children: ReactNode;
}

/** An open card. It never takes the focus by itself: a key meant for the message box must not answer it. */
export function CardFrame({ icon: Icon, heading, aside, onFold, children }: CardFrameProps) {
  const { t } = useTexts();
  const id = useId();
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // This works from any element in the card, a text field included, provided the focus is
    // already inside.
    if (event.key === 'Escape') onFold();
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    // The row is looked up at each key press because its buttons can change while the card is
    // open. Content takes part by wrapping its buttons in the buttons class of the dock's
    // stylesheet; the fold button in the head lies outside it.
    const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>(`.${css.buttons} button`)];
    const place = buttons.indexOf(event.target as HTMLElement);
    // place is -1 when the key came from elsewhere, so arrows in a text field or a radio group
    // keep their usual effect. Stepping past either end finds no button and leaves the focus where
    // it is.
    if (step && place >= 0) buttons[place + step]?.focus();
  };
  return (
    <div role="group" aria-labelledby={id} className={css.card} onKeyDown={onKeyDown}>
      <div className={css.head}>
        <Icon size={16} strokeWidth={1.75} color="var(--warning)" aria-hidden="true" />
        <h2 id={id}>{heading}</h2>
        <span>{aside}</span>
        <IconButton small icon={ChevronDown} label={t('chats.dock.fold')} onClick={onFold} />
      </div>
      {children}
    </div>
  );
}

interface FoldedLineProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly detail: string | undefined;
  readonly expanded?: boolean;
  readonly onClick: () => void;
}

export function FoldedLine({ icon: Icon, label, detail, expanded = false, onClick }: FoldedLineProps) {
  const Chevron = expanded ? ChevronDown : ChevronUp;
  return (
    <button type="button" aria-expanded={expanded} className={css.folded} onClick={onClick}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <strong>{label}</strong>
      <span>{detail}</span>
      <Chevron size={16} strokeWidth={1.75} aria-hidden="true" />
    </button>
  );
}
