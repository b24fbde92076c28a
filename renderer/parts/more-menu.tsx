import { Ellipsis } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from './button.tsx';
import { Menu } from './menu.tsx';

interface MoreMenuProps extends Pick<ComponentProps<typeof IconButton>, 'tabIndex' | 'className'> {
  /** Names the thing that it is about, where several of them stand in a list. */
  readonly label?: string;
  readonly portal?: boolean;
  readonly children: ReactNode;
}

/** What is done to a thing now and then. */
export function MoreMenu({ label, portal = false, children, ...button }: MoreMenuProps) {
  const { t } = useTexts();
  const name = label ?? t('common.more');
  return (
    <Menu
      label={name}
      portal={portal}
      placement="bottom-end"
      button={<IconButton small icon={Ellipsis} label={name} {...button} />}
    >
      {children}
    </Menu>
  );
}
