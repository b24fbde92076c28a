import { ChevronRight } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { classes } from './classes.ts';
import css from './fold.module.css';

interface FoldProps {
  readonly label: string;
  /** What is folded at first asks for its content only once somebody wants to see it. */
  readonly folded?: boolean;
  readonly children: ReactNode;
}

/** A part of a panel that can be put out of the way. */
export function Fold({ label, folded = false, children }: FoldProps) {
  const [open, setOpen] = useState(!folded);
  return (
    <section className={css.fold}>
      <h3>
        <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
          <ChevronRight
            size={14}
            strokeWidth={1.75}
            aria-hidden="true"
            className={classes(css.chevron, open && css.turned)}
          />
          {label}
        </button>
      </h3>
      {open && children}
    </section>
  );
}
