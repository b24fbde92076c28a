import { createContext, use, useCallback, useEffect, useState, type ReactNode } from 'react';
import { useRuntime } from '../data/context.tsx';
import { settlePlain } from '../data/outcome.ts';
import { useTexts } from '../i18n/context.tsx';
import { LinkButton } from './button.tsx';
import { Spinner } from './spinner.tsx';
import css from './states.module.css';

/** Cancels the wait; null while no action is waiting for the sign-in to be renewed. */
const RecoveryContext = createContext<(() => void) | null>(null);

export function RecoveryProvider({ children }: { readonly children: ReactNode }) {
  const { desktop, cloud } = useRuntime();
  const [recovering, setRecovering] = useState(false);
  useEffect(() => desktop.onAuthRecoveryChanged(setRecovering), [desktop]);
  const cancel = useCallback(() => {
    cloud.stopWaiting();
    void settlePlain(desktop.cancelAuthRecovery());
  }, [cloud, desktop]);
  return <RecoveryContext value={recovering ? cancel : null}>{children}</RecoveryContext>;
}

/** Views and dialogs both render it, since a dialog makes the view behind it inert. */
export function RecoveryStrip() {
  const { t } = useTexts();
  const cancel = use(RecoveryContext);
  if (!cancel) return null;
  return (
    <p className={css.offline} role="status">
      <Spinner />
      {t('shell.recovering')}
      <LinkButton onClick={cancel}>{t('shell.cancelRecovery')}</LinkButton>
    </p>
  );
}
