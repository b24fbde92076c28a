import { ChevronLeft, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton, LinkButton } from './button.tsx';
import css from './panel.module.css';

interface PanelBarProps {
  /** The names of what the thing belongs to, the smallest last. */
  readonly place: readonly string[];
  /** Leads there. */
  readonly onPlace?: (() => void) | undefined;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** The head of a side panel. A narrow window is filled by the panel, so there the way leads back. */
export function PanelBar({ place, onPlace, onClose, children }: PanelBarProps) {
  const { t } = useTexts();
  const names = place.map((name, index) => (
    <span key={name}>
      {index > 0 && ' · '}
      {name}
    </span>
  ));
  return (
    <div className={css.bar}>
      <IconButton small icon={ChevronLeft} label={t('common.back')} className={css.back} onClick={onClose} />
      <p title={place.join(' · ')}>{onPlace ? <LinkButton onClick={onPlace}>{names}</LinkButton> : names}</p>
      {children}
      <IconButton small icon={X} label={t('common.close')} className={css.close} onClick={onClose} />
    </div>
  );
}
