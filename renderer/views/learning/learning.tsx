/*
 * Shows one article of the chosen topic and the guide next to it, in a layout that depends on the
 * window's width. The topic is the one thing the parts share: tabs or select set it, and the
 * article and the guide's title follow from it. In the narrowest layout the guide is a view of its
 * own, reached by a button and left by going back.
 */
import { Tab, TabList, TabPanel, TabProvider } from '@ariakit/react/tab';
import { use, useState } from 'react';
import { OfflineNotice } from '../../app/offline.tsx';
import { useKept, useKeptState } from '../../data/kept.tsx';
import { loadArticles, withLabels, type Topic } from '../../i18n/articles/index.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { Markdown } from '../../parts/markdown/markdown.tsx';
import { Select } from '../../parts/menu.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { Guide } from './guide.tsx';
import css from './learning.module.css';

/**
 * Under the first width the tabs become a select; under the second the guide also leaves the side.
 * At 1100 there is a select with the guide beside the article, at 900 a select and a button that
 * opens the guide.
 */
const THREE_COLUMN_WIDTH = 1240;
const TWO_COLUMN_WIDTH = 940;
/**
 * The button is not rendered while the guide has the view to itself, so it is found again by id,
 * not by a held element.
 */
const ASK_BUTTON_ID = 'ask-the-guide';

/** Short articles on how Ostrel works, and a guide that answers questions about the open one. */
export default function Learning() {
  const { t, locale } = useTexts();
  // React's use needs the same promise on each render; a fresh one each time would suspend again
  // and again. With the locale in the key, another language gets a promise of its own.
  const articles = use(useKept(`articles:${locale}`, () => loadArticles(locale)));
  const [topic, setTopic] = useKeptState<Topic>('learning-topic', () => 'start');
  const compact = useNarrow(THREE_COLUMN_WIDTH);
  const stepwise = useNarrow(TWO_COLUMN_WIDTH);
  // Counts only in the narrowest layout. Widening the window does not reset it, so narrowing it
  // again brings back the guide.
  const [asking, setAsking] = useState(false);
  const topics = (Object.keys(articles) as Topic[]).map((value) => ({ value, label: articles[value].title }));
  const { title, text } = articles[topic];

  const guide = <Guide topicTitle={title} autoFocus={stepwise} />;
  if (stepwise && asking) {
    // The state change has to be rendered before the button exists again, which is why focus is
    // passed on as a lookup to run later.
    const back = () => {
      setAsking(false);
      focusSoon(() => document.getElementById(ASK_BUTTON_ID));
    };
    return (
      <ViewFrame title={title} onBack={back} strip={<OfflineNotice />}>
        {guide}
      </ViewFrame>
    );
  }
  const article = (
    <article className={css.article}>
      <h2>{title}</h2>
      <Markdown key={topic} text={withLabels(text, t)} />
    </article>
  );
  return (
    <ViewFrame
      title={t('learning.title')}
      actions={
        stepwise && (
          <Button small id={ASK_BUTTON_ID} onClick={() => setAsking(true)}>
            {t('learning.ask')}
          </Button>
        )
      }
      strip={<OfflineNotice />}
      detail={!stepwise && guide}
      slimDetail
    >
      {compact ? (
        <>
          <div className={css.picker}>
            <Select label={t('learning.topics')} value={topic} options={topics} onChange={setTopic} />
          </div>
          {article}
        </>
      ) : (
        <TabProvider
          orientation="vertical"
          selectedId={topic}
          setSelectedId={(id) => id && setTopic(id as Topic)}
        >
          <div className={css.columns}>
            <TabList aria-label={t('learning.topics')} className={css.topics}>
              {topics.map(({ value, label }) => (
                <Tab key={value} id={value}>
                  {label}
                </Tab>
              ))}
            </TabList>
            <TabPanel tabId={topic} className={css.page}>
              {article}
            </TabPanel>
          </div>
        </TabProvider>
      )}
    </ViewFrame>
  );
}
