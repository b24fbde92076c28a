import type { ComponentProps } from 'react';
import { useIsOffline } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Hint } from '../../parts/hint.tsx';

/** For what only the cloud can do: without a connection it is off and says why. */
export function CloudButton(props: ComponentProps<typeof Button>) {
  const { t } = useTexts();
  if (!useIsOffline()) return <Button {...props} />;
  return (
    <Hint text={t('tasks.needsCloud')}>
      <Button {...props} off aria-description={t('tasks.needsCloud')} />
    </Hint>
  );
}
