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
import { ChevronDown, type LucideIcon } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { classes } from './classes.ts';
import css from './menu.module.css';

interface MenuProps {
  /** The button that opens the menu. */
  readonly button: ReactElement;
  readonly label: string;
  readonly placement?: NonNullable<MenuStoreProps['placement']>;
  readonly children: ReactNode;
}

export function Menu({ button, label, placement = 'bottom-start', children }: MenuProps) {
  return (
    <MenuProvider placement={placement}>
      <MenuButton render={button} />
      <Popup gutter={4} aria-label={label} className={css.menu} unmountOnHide>
        {children}
      </Popup>
    </MenuProvider>
  );
}

interface MenuItemProps {
  readonly icon?: LucideIcon;
  /** Ends or removes something; such items come last, after a line. */
  readonly critical?: boolean;
  readonly off?: boolean;
  readonly onSelect: () => void;
  readonly children: ReactNode;
}

export function MenuItem({ icon: Icon, critical, off, onSelect, children }: MenuItemProps) {
  return (
    <Item
      className={classes(css.item, critical && css.critical)}
      disabled={off === true}
      accessibleWhenDisabled
      onClick={onSelect}
    >
      {Icon && <Icon size={16} strokeWidth={1.75} aria-hidden="true" />}
      <span>{children}</span>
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
  readonly options: readonly {
    readonly value: Value;
    readonly label: string;
    readonly icon?: ReactNode;
  }[];
  readonly onChange: (value: Value) => void;
  readonly off?: boolean;
  readonly className?: string | undefined;
}

/** One choice out of several, by mouse, arrow keys or typing. */
export function Select<Value extends string>({
  label,
  value,
  options,
  onChange,
  off,
  className,
}: SelectProps<Value>) {
  const chosen = options.find((option) => option.value === value);
  return (
    <SelectProvider
      value={value}
      setValue={(next) => {
        const option = options.find((candidate) => candidate.value === next);
        if (option) onChange(option.value);
      }}
    >
      <SelectButton aria-label={label} disabled={off === true} className={className ?? css.select}>
        {chosen?.icon}
        {chosen?.label ?? value}
        <ChevronDown size={14} strokeWidth={1.75} aria-hidden="true" />
      </SelectButton>
      <SelectPopover gutter={4} className={css.menu} unmountOnHide>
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
