import type { ComponentProps } from 'react';
import { useIsOffline } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Hint } from '../../parts/hint.tsx';

/** For what only the cloud can do: without a connection it is off and says why. */
export function CloudButton(props: ComponentProps<typeof Button>) {
  const { t } = useTexts();
  const offline = useIsOffline();
  // One tree for both states: another element would not have the focus.
  return (
    <Hint text={offline && t('tasks.needsCloud')}>
      <Button {...props} {...(offline && { off: true, 'aria-description': t('tasks.needsCloud') })} />
    </Hint>
  );
}
