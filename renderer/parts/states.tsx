import { CloudOff, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { useAppearance } from '../theme/appearance.tsx';
import { Landscape } from '../theme/landscape.tsx';
import { Button } from './button.tsx';
import { classes } from './classes.ts';
import css from './states.module.css';

interface EmptyProps {
  readonly title: string;
  readonly text?: string;
  /** The one way on. */
  readonly action?: ReactNode;
  /** One quiet sentence in the middle, for a small area. */
  readonly small?: boolean;
  /** Says there what could be here. */
  readonly icon?: LucideIcon;
}

export function Empty({ title, text, action, small, icon: Icon }: EmptyProps) {
  const { palette } = useAppearance();
  return (
    <div className={classes(css.empty, small ? css.small : css.large)}>
      {Icon && <Icon size={24} strokeWidth={1.5} aria-hidden="true" />}
      {!small && <Landscape palette={palette} crop="strip" className={css.strip} />}
      <h2 className={css.title}>{title}</h2>
      {text && <p className={css.text}>{text}</p>}
      {action}
    </div>
  );
}

interface FailureProps {
  /** What could not be done, and what still works. */
  readonly title: string;
  readonly text?: string;
  readonly onRetry?: () => void;
}

export function Failure({ title, text, onRetry }: FailureProps) {
  const { t } = useTexts();
  return (
    <div className={css.empty} role="alert">
      <h2 className={css.title}>{title}</h2>
      {text && <p className={css.text}>{text}</p>}
      {onRetry && <Button onClick={onRetry}>{t('common.retry')}</Button>}
    </div>
  );
}

/** Bare shapes would look like a hang while the first data of a large organization come, which takes minutes. */
function LateWord() {
  const { t } = useTexts();
  return <span className={css.word}>{t('common.loading')}</span>;
}

/** Rows in the shape of what comes; they show only when it takes a while. */
export function SkeletonRows({ count }: { readonly count: number }) {
  return (
    <div role="status" className={css.skeleton}>
      {Array.from({ length: count }, (_, index) => (
        <div key={index} className={css.line}>
          <span className={css.bar} style={{ flex: 'none', width: 16, height: 16 }} />
          <span className={css.bar} style={{ width: `${34 + ((index * 17) % 30)}%` }} />
          {index === 0 && <LateWord />}
        </div>
      ))}
    </div>
  );
}

interface SkeletonCardsProps {
  readonly count: number;
  /** Beside others that say what they wait for. */
  readonly silent?: boolean;
}

/** The same for cards below one another. */
export function SkeletonCards({ count, silent = false }: SkeletonCardsProps) {
  return (
    <div role="status" aria-hidden={silent} className={classes(css.skeleton, css.cards)}>
      {Array.from({ length: count }, (_, index) => (
        <div key={index} className={css.card}>
          {index === 0 && !silent && <LateWord />}
        </div>
      ))}
    </div>
  );
}

interface StripProps {
  readonly icon?: LucideIcon;
  readonly children: ReactNode;
}

export function OfflineStrip({ icon: Icon = CloudOff, children }: StripProps) {
  return (
    <p className={css.offline} role="status">
      <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
      {children}
    </p>
  );
}
