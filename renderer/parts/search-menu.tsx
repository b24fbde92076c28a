/*
 * Combines a menu button with a search field, so that typing narrows what the menu lists.
 * `SearchMenu` holds the typed text and hands it to its `children` function, which decides what to
 * render for it. The rendered items are meant to be `SearchMenuItem`, which runs its action and
 * closes the menu through the surrounding menu context.
 */
import { Combobox, ComboboxItem, ComboboxList, ComboboxProvider } from '@ariakit/react/combobox';
import { Menu as Popup, MenuButton, MenuProvider, useMenuContext } from '@ariakit/react/menu';
import type { LucideIcon } from 'lucide-react';
import { useState, type ReactElement, type ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import css from './menu.module.css';

interface SearchMenuProps {
  /** The button that opens the menu. */
  readonly button: ReactElement;
  readonly label: string;
  /**
   * Called on each render with the current text; the filtering is up to the caller, as nothing
   * here drops items.
   */
  readonly children: (typed: string) => ReactNode;
}

/** A menu of however many items, found by their names. */
export function SearchMenu({ button, label, children }: SearchMenuProps) {
  const { t } = useTexts();
  // Hiding the menu resets this to empty, so the next opening starts with the whole list.
  const [typed, setTyped] = useState('');
  return (
    <ComboboxProvider resetValueOnHide includesBaseElement={false} value={typed} setValue={setTyped}>
      <MenuProvider placement="bottom-end">
        <MenuButton render={button} />
        <Popup gutter={4} aria-label={label} className={css.menu} unmountOnHide>
          <Combobox
            autoSelect
            aria-label={t('common.search')}
            placeholder={t('common.search')}
            maxLength={120}
            className={css.search}
          />
          <ComboboxList>{children(typed)}</ComboboxList>
        </Popup>
      </MenuProvider>
    </ComboboxProvider>
  );
}

interface SearchMenuItemProps {
  readonly icon: LucideIcon;
  readonly off?: boolean;
  readonly onSelect: () => void;
  readonly children: ReactNode;
}

export function SearchMenuItem({ icon: Icon, off = false, onSelect, children }: SearchMenuItemProps) {
  // Closing goes through the menu, including any parent menus. The item's `hideOnClick` then
  // returns false so that the combobox does not also hide by itself.
  const menu = useMenuContext();
  return (
    <ComboboxItem
      className={css.item}
      disabled={off}
      accessibleWhenDisabled
      focusOnHover
      setValueOnClick={false}
      hideOnClick={() => {
        menu?.hideAll();
        return false;
      }}
      onClick={onSelect}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <span>{children}</span>
    </ComboboxItem>
  );
}
