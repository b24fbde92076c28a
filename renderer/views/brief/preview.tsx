/*
 * Shows a set of tabs with one drawing below them: the caller's own page first, then three fixed
 * views. The selected tab id is the only state, and the page to draw is looked up from it on each
 * render.
 */
import { Tab, TabList, TabPanel, TabProvider } from '@ariakit/react/tab';
import { useId, useState, type ComponentType } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { ChatScene, MapScene, MonitorScene } from './scenes.tsx';
import css from './steps.module.css';

interface Page {
  readonly tab: PlainTextKey;
  /** Stands for the drawing in a screen reader. */
  readonly text: PlainTextKey;
  readonly scene: ComponentType;
}

const VIEWS: readonly Page[] = [
  { tab: 'navigation.monitor', text: 'brief.monitorText', scene: MonitorScene },
  { tab: 'navigation.map', text: 'brief.mapText', scene: MapScene },
  { tab: 'chats.title', text: 'brief.itemChatText', scene: ChatScene },
];

/** The step's own scene, and beside it the main views in the chosen look. */
export function Preview(own: Page) {
  const { t } = useTexts();
  const prefix = useId();
  // Tab ids are made from the text key, so the caller's own `tab` must differ from the three in
  // `VIEWS`. The `useId` prefix keeps them apart from other ids in the document.
  const idOf = ({ tab }: Page) => `${prefix}${tab}`;
  const [selectedId, setSelectedId] = useState<string | null | undefined>(idOf(own));
  const pages = [own, ...VIEWS];
  // The selection may be null or undefined by its type; the own page is then drawn. The single
  // panel below takes the id of whichever page was found, so tab and panel stay paired.
  const page = pages.find((candidate) => idOf(candidate) === selectedId) ?? own;
  return (
    <div className={css.preview}>
      <TabProvider selectedId={selectedId} setSelectedId={setSelectedId}>
        <TabList aria-label={t('brief.preview')} className={css.tabs}>
          {pages.map((listed) => (
            <Tab key={listed.tab} id={idOf(listed)}>
              {t(listed.tab)}
            </Tab>
          ))}
        </TabList>
        <TabPanel tabId={idOf(page)} className={css.page}>
          <div role="img" aria-label={t(page.text)}>
            <page.scene />
          </div>
        </TabPanel>
      </TabProvider>
    </div>
  );
}
