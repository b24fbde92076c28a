import type { ComponentProps, ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import css from './previews.module.css';

/** The paper, empty. */
export function Loading() {
  const { t } = useTexts();
  return (
    <div role="status" className={css.desk}>
      <div className={css.paper}>
        <span className="visually-hidden">{t('common.loading')}</span>
      </div>
    </div>
  );
}

/** Says what the preview leaves out. */
export function Notice({ children }: { readonly children: ReactNode }) {
  return (
    <p role="status" className={css.notice}>
      {children}
    </p>
  );
}

/** What a viewer shows; focusable, so that the keyboard can scroll it. */
export function Scroller({ className, children }: Pick<ComponentProps<'div'>, 'className' | 'children'>) {
  const { t } = useTexts();
  return (
    <div role="group" aria-label={t('previews.content')} tabIndex={0} className={className}>
      {children}
    </div>
  );
}
