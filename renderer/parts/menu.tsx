import {
  Menu as Popup,
  MenuButton,
  MenuGroup,
  MenuGroupLabel,
  MenuItem as Item,
  MenuProvider,
  MenuSeparator,
  type MenuStoreProps,
} from '@ariakit/react/menu';
import {
  Select as SelectButton,
  SelectItem,
  SelectItemCheck,
  SelectPopover,
  SelectProvider,
} from '@ariakit/react/select';
import { Check, ChevronDown, type LucideIcon } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { classes } from './classes.ts';
import css from './menu.module.css';

interface MenuProps {
  /** The button that opens the menu. */
  readonly button: ReactElement;
  readonly label: string;
  readonly placement?: NonNullable<MenuStoreProps['placement']>;
  /** For a button in something small that cuts off what does not fit. */
  readonly portal?: boolean;
  readonly children: ReactNode;
}

/** Out of what cuts it off, but still in a part of the page that a screen reader names. */
export const IN_PORTAL = {
  portal: true,
  portalElement: (element: HTMLElement) => element.closest<HTMLElement>('[role=dialog], nav, main'),
  preserveTabOrder: false,
  // A short dialog would leave it no room.
  fixed: true,
};

export function Menu({ button, label, placement = 'bottom-start', portal = false, children }: MenuProps) {
  return (
    <MenuProvider placement={placement}>
      <MenuButton render={button} />
      <Popup gutter={4} {...(portal && IN_PORTAL)} aria-label={label} className={css.menu} unmountOnHide>
        {children}
      </Popup>
    </MenuProvider>
  );
}

interface MenuItemProps {
  readonly icon?: LucideIcon;
  /** Stands in place of an icon, for a mark with a colour of its own. */
  readonly mark?: ReactNode;
  /** Ends or removes something; such items come last, after a line. */
  readonly critical?: boolean;
  readonly off?: boolean;
  /** For an item that is on or off; it shows a check mark when on. */
  readonly chosen?: boolean;
  readonly onSelect: () => void;
  readonly children: ReactNode;
}

export function MenuItem({ icon: Icon, mark, critical, off, chosen, onSelect, children }: MenuItemProps) {
  return (
    <Item
      className={classes(css.item, critical && css.critical)}
      disabled={off === true}
      accessibleWhenDisabled
      {...(chosen !== undefined && { role: 'menuitemcheckbox', 'aria-checked': chosen })}
      onClick={onSelect}
    >
      {Icon ? <Icon size={16} strokeWidth={1.75} aria-hidden="true" /> : mark}
      <span>{children}</span>
      {chosen && <Check size={14} strokeWidth={2} aria-hidden="true" className={css.chosen} />}
    </Item>
  );
}

export function MenuLine() {
  return <MenuSeparator className={css.line} />;
}

export function MenuSection({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <MenuGroup>
      <MenuGroupLabel className={css.group}>{label}</MenuGroupLabel>
      {children}
    </MenuGroup>
  );
}

interface SelectProps<Value extends string> {
  readonly label: string;
  readonly value: Value;
  readonly options: readonly { readonly value: Value; readonly label: string; readonly icon?: ReactNode }[];
  readonly onChange: (value: Value) => void;
  /** "quiet" has no ground of its own; "property" shows its field only on hover and focus. */
  readonly look?: 'outlined' | 'quiet' | 'property';
  /** Stands before the chosen option. */
  readonly icon?: ReactNode;
  readonly off?: boolean;
  /** For options that are read only when somebody wants to choose. */
  readonly onOpen?: () => void;
}

/** One choice out of several, by mouse, arrow keys or typing. */
export function Select<Value extends string>({
  label,
  value,
  options,
  onChange,
  look = 'outlined',
  icon,
  off,
  onOpen,
}: SelectProps<Value>) {
  const chosen = options.find((option) => option.value === value);
  return (
    <SelectProvider
      value={value}
      setOpen={(open) => {
        if (open) onOpen?.();
      }}
      setValue={(next) => {
        const option = options.find((candidate) => candidate.value === next);
        if (option) onChange(option.value);
      }}
    >
      <SelectButton
        aria-label={label}
        disabled={off === true}
        className={classes(css.select, look !== 'outlined' && css[look])}
      >
        {icon ?? chosen?.icon}
        <span>{chosen?.label ?? value}</span>
        <ChevronDown size={14} strokeWidth={1.75} aria-hidden="true" />
      </SelectButton>
      <SelectPopover fixed gutter={4} className={css.menu} unmountOnHide>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value} className={css.item}>
            {option.icon}
            <span>{option.label}</span>
            <SelectItemCheck className={css.chosen} />
          </SelectItem>
        ))}
      </SelectPopover>
    </SelectProvider>
  );
}
