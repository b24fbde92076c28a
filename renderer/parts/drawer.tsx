import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import css from './drawer.module.css';

interface DrawerProps {
  readonly label: string;
  /** Names what it shows: something else in it takes the focus anew. */
  readonly content: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Lies over the right of a view, which stays usable. Its parent has to be positioned. */
export function Drawer({ label, content, onClose, children }: DrawerProps) {
  const element = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    element.current?.scrollTo(0, 0);
    element.current?.focus({ preventScroll: true });
  }, [content]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    // A field that is left saves what was typed.
    (event.target as HTMLElement).blur();
    onClose();
  };
  return (
    <aside
      ref={element}
      aria-label={label}
      tabIndex={-1}
      data-region
      className={css.drawer}
      onKeyDown={onKeyDown}
    >
      {children}
    </aside>
  );
}
