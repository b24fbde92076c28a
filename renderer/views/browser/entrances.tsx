/*
 * Gives a chat two ways into its browser: a card with the number of tabs, and a small toggle. Both
 * get `open` from `useBrowserOf`, which first finds the root session, so a subagent's entrance
 * leads to the same panel as that of its chat. The side panel holds what is open; the entrances
 * keep no state of their own.
 */
import { ArrowUpRight, Monitor, PanelRight } from 'lucide-react';
import { lazy } from 'react';
import type { HarnessSessionId } from '../../../main/contracts/harness/identifiers.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { useShownPanel, useSidePanel } from '../../parts/side-panel.tsx';
import { useChats } from '../chats/state/context.tsx';
import css from './card.module.css';
import { useBrowserState } from './state.ts';

/**
 * The panel's code is loaded when the side panel first renders it. Creating the element in
 * `useBrowserOf` does not load it yet.
 */
const BrowserPanel = lazy(() => import('./panel.tsx'));
/**
 * `open` files the panel under this key and `BrowserToggle` recognizes it by the same key, so the
 * two must agree.
 */
const KEY = 'browser';

interface EntranceProps {
  readonly sessionId: HarnessSessionId;
}

/** A subagent works in the tabs of the chat that started it. */
function useBrowserOf(sessionId: HarnessSessionId) {
  const { t } = useTexts();
  const panel = useSidePanel();
  const owner = useChats().rootOf(sessionId);
  const content = <BrowserPanel sessionId={owner} />;
  return { owner, open: () => panel.open({ key: KEY, label: t('browser.title'), wide: true, content }) };
}

export function BrowserCard({ sessionId }: EntranceProps) {
  const { t } = useTexts();
  const { owner, open } = useBrowserOf(sessionId);
  // Read for the owner, since the tabs belong to the root session. The count is undefined until
  // there is a state, and nothing is shown then; a count of 0 is shown.
  const count = useBrowserState(owner)?.tabs.length;
  return (
    <button type="button" className={css.card} onClick={open}>
      <Monitor size={18} strokeWidth={1.75} aria-hidden="true" />
      <strong>{t('browser.title')}</strong>{' '}
      <small>{count !== undefined && t('browser.tabsCount', { count })}</small>{' '}
      <ArrowUpRight size={16} strokeWidth={1.75} role="img" aria-label={t('browser.open')} />
    </button>
  );
}

export function BrowserToggle({ sessionId }: EntranceProps) {
  const { t } = useTexts();
  const { close } = useSidePanel();
  const { open } = useBrowserOf(sessionId);
  // Taken from the panel on show and not from a click, so the toggle is also pressed after the
  // card opened the browser, and released when another entry takes its place.
  const isOpen = useShownPanel().entry?.key === KEY;
  return (
    <IconButton
      small
      icon={PanelRight}
      label={t('browser.title')}
      aria-pressed={isOpen}
      className={css.toggle}
      onClick={isOpen ? close : open}
    />
  );
}
