import { ChevronLeft, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton, LinkButton } from './button.tsx';
import css from './panel.module.css';

interface PanelBarProps {
  /** What the thing belongs to. */
  readonly text: string | undefined;
  /** Leads to what the text names. */
  readonly onText?: (() => void) | undefined;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** The head of a side panel. A narrow window is filled by the panel, so there the way leads back. */
export function PanelBar({ text, onText, onClose, children }: PanelBarProps) {
  const { t } = useTexts();
  return (
    <div className={css.bar}>
      <IconButton small icon={ChevronLeft} label={t('common.back')} className={css.back} onClick={onClose} />
      <p title={text}>{onText ? <LinkButton onClick={onText}>{text}</LinkButton> : text}</p>
      {children}
      <IconButton small icon={X} label={t('common.close')} className={css.close} onClick={onClose} />
    </div>
  );
}
