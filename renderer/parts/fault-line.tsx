import type { ReactNode } from 'react';
import css from './fault-line.module.css';

/** Says in its place what could not be done, and offers the way on. */
export function FaultLine({ children }: { readonly children: ReactNode }) {
  return (
    <p role="alert" className={css.fault}>
      {children}
    </p>
  );
}
