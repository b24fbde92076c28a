/*
 * Draws the browser's tabs as an ARIA tablist, followed by the button for a new tab and the side
 * panel's controls. It keeps no state of its own: a choice is reported through onChoose, a close
 * goes out as a command, and the list changes when the next BrowserState arrives. One tab button
 * is in the Tab order, and the arrow keys, Home and End lead from it to the others.
 */
import { Globe, Moon, Plus, X } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import type { BrowserState } from '../../../main/contracts/ipc/browser.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { AgentMark } from '../../parts/marks.tsx';
import { SidePanelControls } from '../../parts/side-panel.tsx';
import { Spinner } from '../../parts/spinner.tsx';
import css from './browser.module.css';
import type { BrowserTab } from './state.ts';
import type { BrowserCommands } from './use-commands.ts';

interface TabStripProps {
  readonly state: BrowserState;
  readonly front: BrowserTab | undefined;
  readonly pageId: string;
  readonly commands: BrowserCommands;
  readonly onChoose: (tabId: string) => void;
  readonly onNew: () => void;
}

export function TabStrip({
  state: { tabs, lastAgentTabId },
  front,
  pageId,
  commands,
  onChoose,
  onNew,
}: TabStripProps) {
  const { t } = useTexts();
  // The prefix comes from useId in the panel, so these ids don't clash with others in the
  // document.
  const elementId = (tabId: string) => `${pageId}-${tabId}`;
  const goTo = (tab: BrowserTab | undefined) => {
    // Undefined comes from close when the only tab goes and there is no neighbour.
    if (!tab) return;
    onChoose(tab.id);
    // Choosing alone would leave the focus on the button that was left, whose tabIndex becomes -1.
    focusSoon(() => document.getElementById(elementId(tab.id)));
  };
  const close = (index: number) => {
    const tab = tabs[index]!;
    // Goes to the right neighbour, or to the left one from the end, before the close is sent;
    // otherwise the panel would fall back to the last tab. Of a, b, c, closing b leads to c and
    // closing c leads to b. Closing a tab that isn't in front moves neither choice nor focus.
    if (tab === front) goTo(tabs[index + 1] ?? tabs[index - 1]);
    void commands.send({ kind: 'close', tabId: tab.id });
  };
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    // Other keys give undefined and are left alone. Remainder and at() together wrap round: with
    // three tabs, ArrowLeft on the first gives -1, the last tab, and ArrowRight on the last gives
    // 3 % 3 = 0, the first.
    const next = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: -1 }[event.key];
    if (event.key === 'Delete') close(index);
    else if (next !== undefined) goTo(tabs.at(next % tabs.length));
  };
  return (
    <div className={css.strip}>
      {tabs.length > 0 && (
        <div role="tablist" aria-label={t('browser.tabs')} className={css.tabs}>
          {tabs.map((tab, index) => {
            // URL.parse gives null for an address it can't read, and one like about:blank has an
            // empty host; both end at the name for a new tab.
            const title = tab.title || URL.parse(tab.url)?.host || t('browser.newTab');
            const isAgents = tab.id === lastAgentTabId;
            return (
              <button
                key={tab.id}
                id={elementId(tab.id)}
                type="button"
                role="tab"
                title={title}
                aria-selected={tab === front}
                aria-controls={pageId}
                aria-keyshortcuts="Delete"
                aria-description={isAgents ? t('browser.driving.here') : tab.sleeping && t('browser.asleep')}
                tabIndex={tab === (front ?? tabs[0]) ? 0 : -1}
                className={css.tab}
                onClick={() => onChoose(tab.id)}
                onKeyDown={(event) => onKeyDown(event, index)}
              >
                {isAgents ? <AgentMark /> : <TabIcon tab={tab} />}
                <span className={css.title}>{title}</span>
                {/* A tab may hold no control of its own; the keyboard closes it with Delete. */}
                <span
                  aria-hidden="true"
                  title={t('browser.closeTab')}
                  className={css.close}
                  onClick={(event) => {
                    // The cross lies inside the tab's button, whose own click would choose the
                    // very tab that is closing.
                    event.stopPropagation();
                    close(index);
                  }}
                >
                  <X size={12} strokeWidth={2} />
                </span>
              </button>
            );
          })}
        </div>
      )}
      <IconButton small icon={Plus} label={t('browser.newTab')} onClick={onNew} />
      <SidePanelControls />
    </div>
  );
}

function TabIcon({ tab }: { readonly tab: BrowserTab }) {
  const Icon = tab.sleeping ? Moon : Globe;
  return tab.loading ? <Spinner /> : <Icon size={14} strokeWidth={1.75} aria-hidden="true" />;
}
