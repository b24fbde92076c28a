/*
 * Draws the browser's row of controls: back, forward and reload, the address field, the downloads
 * button with the count of those awaiting approval, and a menu with the clear command. The three
 * steps act on the front tab and are off without one, whereas the address field then sends its
 * address with a null tabId. What the member types is a draft tied to the tab it was typed for;
 * until there is one, the field shows the tab's own address.
 */
import { ArrowLeft, ArrowRight, Download, Eraser, Globe, Lock, RotateCw } from 'lucide-react';
import { useEffect, useState, type FormEvent, type KeyboardEvent, type Ref, type RefObject } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { Attention } from '../../parts/marks.tsx';
import { MenuItem } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { typedAddress } from './address.ts';
import css from './browser.module.css';
import type { BrowserTab } from './state.ts';
import type { BrowserCommands } from './use-commands.ts';

interface ToolbarProps {
  readonly tab: BrowserTab | undefined;
  readonly address: RefObject<HTMLInputElement | null>;
  readonly commands: BrowserCommands;
  readonly waitingDownloads: number;
  readonly showsDownloads: boolean;
  readonly downloadsButton: Ref<HTMLButtonElement>;
  readonly onToggleDownloads: () => void;
}

/**
 * Each name goes out as the direction of the navigation and completes a text key under 'browser.'.
 * Back and forward are also looked up in canGo, while reload only needs a tab.
 */
const STEPS = [
  ['back', ArrowLeft],
  ['forward', ArrowRight],
  ['reload', RotateCw],
] as const;

export function Toolbar({
  tab,
  address,
  commands,
  waitingDownloads,
  showsDownloads,
  downloadsButton,
  onToggleDownloads,
}: ToolbarProps) {
  const { t } = useTexts();
  return (
    <div className={css.toolbar}>
      {STEPS.map(([direction, Icon]) => (
        <IconButton
          icon={Icon}
          key={direction}
          small
          off={direction === 'reload' ? !tab : !tab?.canGo?.[direction]}
          label={t(`browser.${direction}`)}
          onClick={() => tab && void commands.send({ kind: 'navigation', tabId: tab.id, direction })}
        />
      ))}
      <AddressField tab={tab} field={address} commands={commands} />
      <IconButton
        icon={Download}
        ref={downloadsButton}
        small
        label={t('browser.downloads.title')}
        aria-expanded={showsDownloads}
        onClick={onToggleDownloads}
      />
      {waitingDownloads > 0 && (
        <Attention
          count={waitingDownloads}
          label={t('browser.downloads.waiting', { count: waitingDownloads })}
        />
      )}
      <MoreMenu>
        <MenuItem icon={Eraser} critical onSelect={() => void commands.send({ kind: 'clear' })}>
          {t('browser.clear')}
        </MenuItem>
      </MoreMenu>
    </div>
  );
}

interface AddressFieldProps extends Pick<ToolbarProps, 'tab' | 'commands'> {
  readonly field: ToolbarProps['address'];
}

function AddressField({ tab, field, commands }: AddressFieldProps) {
  const { t } = useTexts();
  // What the member types outlasts the page's own navigations, and a failure.
  const [draft, setDraft] = useState<{ readonly tabId: string | undefined; readonly text: string } | null>(
    null,
  );
  // Null lets the page's own address show. An emptied field is still a draft, so the address
  // doesn't jump back while the member clears it. A draft for another tab is ignored but kept, and
  // shows again with that tab unless something is typed in between.
  const typed = draft && draft.tabId === tab?.id ? draft.text : null;
  // The lock speaks for the page that is shown, so it gives way to the globe during typing, after
  // a fault and for addresses other than https.
  const Icon = typed === null && tab?.url.startsWith('https:') && !tab.fault ? Lock : Globe;
  const isNewTab = tab === undefined;
  useEffect(() => {
    // The last tab may also close while the member writes in the chat.
    const isInPanel = field.current?.closest('aside')?.contains(document.activeElement);
    // The focus is taken only from within the panel or from the body, where it lands when the
    // focused element is removed.
    if (isNewTab && (isInPanel || document.activeElement === document.body)) field.current?.focus();
  }, [field, isNewTab]);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Without a draft, Enter sends the tab's present address again. Null means that the text gives
    // no address, and then no request is made.
    const url = typedAddress(typed ?? tab?.url ?? '');
    if (url === null) return commands.setFault(t('browser.faults.noAddress'));
    // False means that this request failed while it was still the newest; the draft then stays,
    // ready to be corrected.
    if (!(await commands.send({ kind: 'navigate', tabId: tab?.id ?? null, url }))) return;
    // Compares objects, not texts: every change of the field makes a new draft, so what was typed
    // during the wait is kept and only the submitted draft goes.
    setDraft((current) => (current === draft ? null : current));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Without a draft, Escape is left to the panel, which closes the downloads. With one,
    // preventDefault keeps the same key press from doing both.
    if (event.key !== 'Escape' || typed === null) return;
    event.preventDefault();
    setDraft(null);
  };
  return (
    <form className={css.address} onSubmit={(event) => void submit(event)}>
      <Icon size={12} strokeWidth={2} aria-hidden="true" />
      <input
        ref={field}
        aria-label={t('browser.address')}
        placeholder={t('browser.addressHint')}
        spellCheck={false}
        value={typed ?? tab?.url ?? ''}
        onChange={({ target }) => setDraft({ tabId: tab?.id, text: target.value })}
        onFocus={({ target }) => target.select()}
        onKeyDown={onKeyDown}
      />
    </form>
  );
}
