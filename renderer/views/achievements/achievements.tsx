/*
 * Shows the member's achievements in a dialog, grouped by tier and filtered by whether they are
 * unlocked. The list comes from the shared hook and the wording from a catalogue loaded for the
 * current language; the content waits for both. The dialog binds the catalogue into one text
 * function and hands it down, so the cards need not know whether loading it succeeded. What a
 * locked card still needs is worked out from the whole list, not from the filtered one.
 */
import { Lock, Trophy } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AchievementCatalogue, AchievementTexts } from '../../../main/contracts/achievements/texts.ts';
import type { AchievementView } from '../../../main/contracts/product-api/achievements/achievements.ts';
import { loadAchievementCatalogue } from '../../i18n/achievements/index.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Switcher } from '../../parts/choices.tsx';
import { classes } from '../../parts/classes.ts';
import { Dialog, DialogActions } from '../../parts/dialog.tsx';
import { ProgressTrack } from '../../parts/progress-track.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { achievementText } from '../../rules/achievements.ts';
import css from './achievements.module.css';
import { useAchievements } from './list.ts';

/**
 * Shown in this order. The values are also the ends of text keys, so a new filter needs its label
 * and a text for when it finds nothing.
 */
const FILTERS = ['all', 'unlocked', 'locked'] as const;

type TextOf = (achievement: AchievementView, field: keyof AchievementTexts) => string;

/**
 * Only null means locked.
 */
const isUnlocked = ({ unlockedAt }: AchievementView) => unlockedAt !== null;

export default function AchievementsDialog({ onClose }: { readonly onClose: () => void }) {
  const { t, locale } = useTexts();
  const { list, hasFailed, reload } = useAchievements();
  // Undefined while loading and null after a failure. Only undefined holds the content back; null
  // is passed on to the text lookup.
  const [catalogue, setCatalogue] = useState<AchievementCatalogue | null>();
  useEffect(() => {
    loadAchievementCatalogue(locale).then(setCatalogue, () => setCatalogue(null));
  }, [locale]);
  // A known list comes before the failure, so one pushed by the runtime after a failed reading
  // still replaces the error.
  return (
    <Dialog title={t('achievements.title')} width={880} className={css.dialog} onClose={onClose}>
      {list && catalogue !== undefined ? (
        <Overview
          list={list}
          textOf={(achievement, field) => achievementText(catalogue, achievement, field)}
        />
      ) : hasFailed ? (
        <Failure title={t('achievements.failed')} onRetry={() => void reload()} />
      ) : (
        <SkeletonRows count={6} />
      )}
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </Dialog>
  );
}

function Overview({ list, textOf }: { readonly list: readonly AchievementView[]; readonly textOf: TextOf }) {
  const { t } = useTexts();
  const [filter, setFilter] = useState<(typeof FILTERS)[number]>('all');
  // Counted over the full list, so the summary and the progress bar stay the same whichever filter
  // is chosen.
  const unlocked = list.filter(isUnlocked);
  // An achievement without points adds 0: 10, none and 5 make 15.
  const points = unlocked.reduce((sum, achievement) => sum + (achievement.points ?? 0), 0);
  const summary = t('achievements.summary', { unlocked: unlocked.length, count: list.length, points });
  // With `locked` the right side is false, so exactly those that are not unlocked remain.
  const shown = list.filter(
    (achievement) => filter === 'all' || isUnlocked(achievement) === (filter === 'unlocked'),
  );
  // The result follows the order of the list, not that of the keys. A prerequisite that is not in
  // the list is not reported.
  const missing = ({ prerequisiteKeys = [] }: AchievementView) =>
    list.filter((other) => prerequisiteKeys.includes(other.key) && !isUnlocked(other));
  // Tiers appear in the order in which the shown achievements first mention them, and one without
  // a tier counts as `easy`. A tier whose achievements are all filtered out gets no heading. Three
  // unlocked out of twelve put the bar at 25 percent.
  return (
    <>
      <div className={css.head}>
        <p>{summary}</p>
        <Switcher
          label={t('achievements.filter')}
          value={filter}
          options={FILTERS.map((value) => ({ value, label: t(`achievements.filters.${value}`) }))}
          onChange={setFilter}
        />
      </div>
      <ProgressTrack label={summary} percent={(100 * unlocked.length) / list.length} />
      <div className={css.tiers}>
        {filter !== 'all' && shown.length === 0 && (
          <Empty small icon={Trophy} title={t(`achievements.none.${filter}`)} />
        )}
        {[...Map.groupBy(shown, ({ tier = 'easy' }) => tier)].map(([tier, achievements]) => (
          <section key={tier}>
            <h2 className={css.tier}>{t(`achievements.tiers.${tier}`)}</h2>
            <ul className={css.cards}>
              {achievements.map((achievement) => (
                <li key={achievement.key}>
                  <Card achievement={achievement} missing={missing(achievement)} textOf={textOf} />
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
    </>
  );
}

interface CardProps {
  readonly achievement: AchievementView;
  /** Its prerequisites that are still locked. */
  readonly missing: readonly AchievementView[];
  readonly textOf: TextOf;
}

/**
 * The summary line stays visible while the card is closed. Opening it shows the concept, then an
 * example while locked or congratulations once unlocked.
 */
function Card({ achievement, missing, textOf }: CardProps) {
  const { t, date } = useTexts();
  const { unlockedAt, progress, points = 0 } = achievement;
  const Icon = unlockedAt === null ? Lock : Trophy;
  // The first that applies wins: the day of unlocking, then open prerequisites, then progress. A
  // locked card with both progress and a missing prerequisite names only the prerequisite; with
  // neither, the line is left out.
  const state =
    unlockedAt !== null
      ? t('achievements.unlockedOn', { day: date(new Date(unlockedAt), 'dayWithYear') })
      : missing.length > 0
        ? t('achievements.needs', { titles: missing.map((other) => textOf(other, 'title')).join(', ') })
        : progress && t('achievements.progress', progress);
  return (
    <details className={classes(css.card, unlockedAt === null && css.locked)}>
      <summary>
        <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
        <strong>{textOf(achievement, 'title')}</strong>
        <small>{t('achievements.points', { points })}</small>
        <span>{textOf(achievement, 'instruction')}</span>
        {state && <small className={css.state}>{state}</small>}
      </summary>
      <p>{textOf(achievement, 'concept')}</p>
      {unlockedAt === null ? (
        <p>
          <strong>{t('achievements.example')}</strong>
          <br />
          {textOf(achievement, 'example')}
        </p>
      ) : (
        <p>{textOf(achievement, 'congratulations')}</p>
      )}
    </details>
  );
}
