import { Combobox, ComboboxItem, ComboboxList, ComboboxProvider } from '@ariakit/react/combobox';
import {
  Menu as Popup,
  MenuButton,
  MenuGroup,
  MenuGroupLabel,
  MenuItem as Item,
  MenuProvider,
  MenuSeparator,
  useMenuContext,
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
import { createContext, use, useState, type ReactElement, type ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { classes } from './classes.ts';
import { matching } from './matching.tsx';
import css from './menu.module.css';

/** Among more, a few typed letters are quicker than scrolling. */
export const MAX_UNSEARCHED = 20;

/** True for the items of a menu that is searched: they follow the field, which keeps the focus. */
const SearchedContext = createContext(false);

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

interface SearchMenuProps extends Omit<MenuProps, 'children'> {
  readonly children: (typed: string) => ReactNode;
}

/** A menu of however many items, found by their names. */
export function SearchMenu({ button, label, placement, portal, children }: SearchMenuProps) {
  const [typed, setTyped] = useState('');
  return (
    <ComboboxProvider resetValueOnHide includesBaseElement={false} value={typed} setValue={setTyped}>
      <Menu button={button} label={label} portal={portal ?? false} {...(placement && { placement })}>
        <SearchedContext value>
          <Searched>{children(typed)}</Searched>
        </SearchedContext>
      </Menu>
    </ComboboxProvider>
  );
}

function Searched({ children }: { readonly children: ReactNode }) {
  const { t } = useTexts();
  return (
    <>
      <Combobox
        autoSelect
        aria-label={t('common.search')}
        placeholder={t('common.search')}
        maxLength={120}
        className={css.search}
      />
      <ComboboxList>{children}</ComboboxList>
    </>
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
  const isSearched = use(SearchedContext);
  const menu = useMenuContext();
  const shared = {
    className: classes(css.item, critical && css.critical),
    disabled: off === true,
    accessibleWhenDisabled: true,
    onClick: onSelect,
    children: (
      <>
        {Icon ? <Icon size={16} strokeWidth={1.75} aria-hidden="true" /> : mark}
        <span>{children}</span>
        {chosen && <Check size={14} strokeWidth={2} aria-hidden="true" className={css.chosen} />}
      </>
    ),
  };
  if (!isSearched) {
    return (
      <Item {...shared} {...(chosen !== undefined && { role: 'menuitemcheckbox', 'aria-checked': chosen })} />
    );
  }
  return (
    <ComboboxItem
      {...shared}
      {...(chosen && { 'aria-current': true })}
      focusOnHover
      setValueOnClick={false}
      hideOnClick={() => {
        menu?.hideAll();
        return false;
      }}
    />
  );
}

export function MenuLine() {
  return <MenuSeparator className={css.line} />;
}

/** Stands for items that are being read; it shows only when that takes a while. */
export function MenuLoading() {
  const { t } = useTexts();
  return <p className={classes(css.none, css.late)}>{t('common.loading')}</p>;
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
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, value, options, onChange, look = 'outlined', icon, off, onOpen } = props;
  const { region } = useTexts();
  const chosen = options.find((option) => option.value === value);
  const frame = {
    label,
    value,
    off: off === true,
    className: look === 'outlined' ? undefined : css[look],
    button: (
      <>
        {icon ?? chosen?.icon}
        <span>{chosen?.label ?? value}</span>
      </>
    ),
    onOpen,
    onChange: (next: string) => {
      const option = options.find((candidate) => candidate.value === next);
      if (option) onChange(option.value);
    },
  };
  const content = (option: (typeof options)[number]) => (
    <>
      {option.icon}
      <span>{option.label}</span>
      <SelectItemCheck className={css.chosen} />
    </>
  );
  if (options.length > MAX_UNSEARCHED) {
    return (
      <SearchSelect {...frame}>
        {(typed) =>
          matching(options, (option) => option.label, typed, region).map((option) => (
            <SearchSelectItem key={option.value} value={option.value}>
              {content(option)}
            </SearchSelectItem>
          ))
        }
      </SearchSelect>
    );
  }
  return (
    <SelectFrame {...frame} popup={{ fixed: true }}>
      {options.map((option) => (
        <SelectItem key={option.value} value={option.value} className={css.item}>
          {content(option)}
        </SelectItem>
      ))}
    </SelectFrame>
  );
}

interface SelectFrameProps {
  readonly label: string;
  readonly value: string;
  readonly off: boolean;
  readonly className?: string | undefined;
  /** What stands in the button. */
  readonly button: ReactNode;
  readonly onOpen?: (() => void) | undefined;
  readonly onChange: (value: string) => void;
}

function SelectFrame(props: SelectFrameProps & { readonly popup: object; readonly children: ReactNode }) {
  const { label, value, off, className, button, onOpen, onChange, popup, children } = props;
  return (
    <SelectProvider
      value={value}
      setOpen={(open) => {
        if (open) onOpen?.();
      }}
      setValue={onChange}
    >
      <SelectButton aria-label={label} disabled={off} className={classes(css.select, className)}>
        {button}
        <ChevronDown size={14} strokeWidth={1.75} aria-hidden="true" />
      </SelectButton>
      <SelectPopover gutter={4} {...popup} className={css.menu} unmountOnHide>
        {children}
      </SelectPopover>
    </SelectProvider>
  );
}

/** The same out of however many, found by their names. */
export function SearchSelect({
  children,
  ...frame
}: SelectFrameProps & { readonly children: (typed: string) => ReactNode }) {
  const [typed, setTyped] = useState('');
  return (
    <ComboboxProvider resetValueOnHide value={typed} setValue={setTyped}>
      <SelectFrame {...frame} popup={{ ...IN_PORTAL, sameWidth: true, 'aria-label': frame.label }}>
        <Searched>{children(typed)}</Searched>
      </SelectFrame>
    </ComboboxProvider>
  );
}

export function SearchSelectItem({
  value,
  children,
}: {
  readonly value: string;
  readonly children: ReactNode;
}) {
  return (
    <SelectItem value={value} className={css.item} render={<ComboboxItem />}>
      {children}
    </SelectItem>
  );
}
