/*
 * Shows one session's browser: the tab strip, the toolbar, the downloads list, the page area and a
 * web site's login box, all drawn from the BrowserState that the runtime sends. The page itself
 * isn't rendered by React: an empty element is measured, and its bounds go out in a 'present'
 * request for the runtime to draw over. Which tab is in front is decided here, while changes to
 * the tabs go out through one commands object and come back as a new state. A failed command and a
 * failed 'present' share one fault text.
 */
import { Globe } from 'lucide-react';
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react';
import type { BrowserState } from '../../../main/contracts/ipc/browser.ts';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { FaultLine } from '../../parts/fault-line.tsx';
import { useFoldedNavigation } from '../../parts/frame.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { useViewBounds } from '../../parts/view-bounds.ts';
import css from './browser.module.css';
import { Downloads } from './downloads.tsx';
import { DrivingBar } from './driving-bar.tsx';
import { SiteSignIn } from './site-sign-in.tsx';
import { useBrowserState, type BrowserTab } from './state.ts';
import { TabStrip } from './tab-strip.tsx';
import { Toolbar } from './toolbar.tsx';
import { useBrowserCommands, type BrowserCommands } from './use-commands.ts';

export default function BrowserPanel({ sessionId }: { readonly sessionId: string }) {
  const state = useBrowserState(sessionId);
  useFoldedNavigation();
  return state ? <Browser state={state} /> : <SkeletonRows count={4} />;
}

/** The tab in front; none while the member is about to open one. It follows the agent, and whatever newly opens. */
function useFrontTab({ tabs, lastAgentTabId = null }: BrowserState) {
  // At first the agent's last tab is in front, or else the last one in the list.
  const [chosenId, choose] = useState<string | null>(lastAgentTabId ?? tabs.at(-1)?.id ?? null);
  const [seen, setSeen] = useState({ tabs, lastAgentTabId });
  // Compares during the render and not in an effect, so React renders again with the new choice
  // before the old one is shown. The check is on the identity of the list; setSeen makes the next
  // pass find both equal, which ends the repetition.
  if (seen.tabs !== tabs) {
    // A tab counts as opened when its id was not in the list seen last. After a, b the list a, b,
    // c, d gives d, as the search runs from the end.
    const opened = tabs.findLast(({ id }) => !seen.tabs.some((known) => known.id === id));
    // The agent's move to another tab wins over a newly opened one. If lastAgentTabId is unchanged
    // or null, the left side is falsy and the opened tab counts; with neither, the present choice
    // stays.
    const wanted = (lastAgentTabId !== seen.lastAgentTabId && lastAgentTabId) || opened?.id;
    setSeen({ tabs, lastAgentTabId });
    if (wanted) choose(wanted);
  }
  // Null is the wish for a new tab and gives no tab. An id whose tab has closed falls back to the
  // last tab, or to undefined once the list is empty.
  const tab = chosenId === null ? undefined : (tabs.find(({ id }) => id === chosenId) ?? tabs.at(-1));
  return [tab, choose] as const;
}

function Browser({ state }: { readonly state: BrowserState }) {
  const { t } = useTexts();
  const { sessionId, downloads = [] } = state;
  const commands = useBrowserCommands(state);
  const [tab, choose] = useFrontTab(state);
  const [showsDownloads, setShowsDownloads] = useState(false);
  // Ties the strip to the page area: TabStrip names it in aria-controls and builds the ids of its
  // tab buttons from it.
  const pageId = useId();
  const downloadsButton = useRef<HTMLButtonElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const openNewTab = () => {
    // Nothing is opened in the runtime yet. The address field takes the focus itself when the
    // front tab goes from some to none, and sends its address with a null tabId.
    choose(null);
    // Where an empty tab is in front already, only the button's click has taken the focus from the field.
    if (!tab) address.current?.focus();
  };
  const closeDownloads = (event: KeyboardEvent) => {
    // React hands events up the component tree, also out of portals, so an Escape pressed in
    // something drawn elsewhere in the document can arrive here. The check on defaultPrevented
    // leaves out an Escape already used, such as the one with which the address field drops its
    // draft.
    const isOwn = event.currentTarget.contains(event.target as Node);
    if (event.key !== 'Escape' || event.defaultPrevented || !isOwn || !showsDownloads) return;
    event.preventDefault();
    setShowsDownloads(false);
    // The focus may have been inside the list that is now going.
    downloadsButton.current?.focus();
  };
  // The page area of the tab that failed says so itself, also when another tab is in front.
  const isToldInPage = state.tabs.some(
    ({ fault, url }) => fault && commands.fault === t('browser.faults.load', { address: url }),
  );
  return (
    <div className={css.browser} onKeyDown={closeDownloads}>
      <TabStrip
        state={state}
        front={tab}
        pageId={pageId}
        commands={commands}
        onChoose={choose}
        onNew={openNewTab}
      />
      <Toolbar
        tab={tab}
        address={address}
        commands={commands}
        waitingDownloads={downloads.filter(({ status }) => status === 'awaiting_approval').length}
        showsDownloads={showsDownloads}
        downloadsButton={downloadsButton}
        onToggleDownloads={() => setShowsDownloads(!showsDownloads)}
      />
      {commands.fault && !isToldInPage && (
        <div className={css.fault}>
          <FaultLine>{commands.fault}</FaultLine>
        </div>
      )}
      {showsDownloads && <Downloads downloads={downloads} />}
      <div className={classes(css.stage, commands.mode !== 'idle' && css[commands.mode])}>
        <DrivingBar commands={commands} isAgentsTab={tab?.id === state.lastAgentTabId} />
        <div id={pageId} role="tabpanel" aria-label={t('browser.page')} className={css.page}>
          {tab?.fault ? (
            <MissingPage tab={tab} fault={tab.fault} commands={commands} />
          ) : tab ? (
            <Page sessionId={sessionId} tabId={tab.id} onFault={commands.setFault} />
          ) : (
            <Empty small icon={Globe} title={t('browser.empty.title')} text={t('browser.empty.text')} />
          )}
        </div>
      </div>
      {tab?.signIn && (
        <SiteSignIn key={tab.signIn.id} tabId={tab.id} request={tab.signIn} commands={commands} />
      )}
    </div>
  );
}

interface MissingPageProps {
  readonly tab: BrowserTab;
  readonly fault: NonNullable<BrowserTab['fault']>;
  readonly commands: BrowserCommands;
}

/** In place of a crashed page's last picture, and of the browser's own error page, which is English and shows codes. */
function MissingPage({ tab, fault, commands }: MissingPageProps) {
  const { t } = useTexts();
  // The fault may still be set while the tab loads again or waits for a login, so nothing is shown
  // until that has ended.
  if (tab.loading || tab.signIn) return null;
  const retry = () => {
    // Once the tab is loading this component renders nothing, and the retry button goes with it.
    // Moving the focus to the enclosing aside first keeps it in the panel.
    document.activeElement?.closest('aside')?.focus();
    void commands.send({ kind: 'navigation', tabId: tab.id, direction: 'reload' });
  };
  // The load text has to be built from the same key and address as in isToldInPage, which compares
  // the strings to avoid telling the same failure twice.
  const text = fault === 'crashed' ? tab.url : t('browser.faults.load', { address: tab.url });
  return <Failure title={t(`browser.faults.${fault}`)} text={text} onRetry={retry} />;
}

interface PageProps {
  readonly sessionId: string;
  readonly tabId: string;
  readonly onFault: (text: string) => void;
}

/** Holds the room over which the runtime draws the tab. */
function Page({ sessionId, tabId, onFault }: PageProps) {
  const { t } = useTexts();
  // State and not a ref, so that mounting the element causes a render in which useViewBounds
  // receives it.
  const [element, setElement] = useState<HTMLElement | null>(null);
  const bounds = useViewBounds(element);
  useEffect(() => {
    if (element === null || bounds === null) return undefined;
    // The cleanup turns this off, so a late failure for earlier bounds or an earlier tab isn't
    // reported over the request that replaced it.
    let isCurrent = true;
    const color = getComputedStyle(element).getPropertyValue('--accent').trim();
    // Only a color of six hex digits is passed on: '#1a2b3c' fits, '#abc' does not. Otherwise
    // false is spread, which adds no key, and the request goes without an appearance.
    const appearance = /^#[\da-f]{6}$/i.test(color) && { appearance: { color, bottomRadius: 0 } };
    ostrelBrowser
      .request({ kind: 'present', sessionId, tabId, bounds, ...appearance })
      .catch(() => isCurrent && onFault(t('browser.faults.show')));
    return () => void (isCurrent = false);
  }, [sessionId, tabId, element, bounds, onFault, t]);
  // Kept apart from the effect above, whose cleanup runs at each change of bounds or tab. This one
  // withdraws the view only when Page unmounts or the session changes, so not between two sizes; a
  // failure at that point has nobody left to tell.
  useEffect(
    () => () => {
      ostrelBrowser.request({ kind: 'present', sessionId, tabId: null, bounds: null }).catch(() => undefined);
    },
    [sessionId],
  );
  return <div ref={setElement} className={css.room} />;
}
