import { Ellipsis } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from './button.tsx';
import { Menu } from './menu.tsx';

/** What is done to the open thing now and then. */
export function MoreMenu({ children }: { readonly children: ReactNode }) {
  const { t } = useTexts();
  return (
    <Menu
      label={t('common.more')}
      placement="bottom-end"
      button={
        <IconButton small label={t('common.more')}>
          <Ellipsis size={16} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
      }
    >
      {children}
    </Menu>
  );
}
