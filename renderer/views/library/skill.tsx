/*
 * Shows a skill's title, origin, description and day of last change, without any means to edit
 * them. One reading of 'library.load' supplies all of it.
 */
import { useAccount } from '../../app/account.tsx';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { boardFaultText } from '../boards/faults.ts';
import { originText } from './items.ts';
import css from './library.module.css';

/** What a skill is for, and whose it is. */
export function SkillDetails({ branchId }: { readonly branchId: string }) {
  const texts = useTexts();
  const { t, date } = texts;
  const { userName } = useAccount();
  const { value, fault, reload } = useReading('library.load', { branchId });
  // A value wins over a fault: when the reading holds both, the skill is shown and the fault is
  // not. With neither, the placeholder rows stand in.
  if (!value) {
    if (!fault) return <SkeletonRows count={4} />;
    return <Failure title={t('templates.loadFailed')} text={boardFaultText(t, fault)} onRetry={reload} />;
  }
  return (
    <article className={css.skill}>
      <h2>{value.title}</h2>
      <p className={css.about}>{originText(value, userName, texts)}</p>
      <p>{value.description}</p>
      <p className={css.about}>
        {t('library.changedOn', { date: date(new Date(value.updatedAt), 'dayWithYear') })}
      </p>
    </article>
  );
}
