/*
 * Draws the row of an automation that needs the member, on top of `OtherRow`. The row and its
 * button call the same `onOpen`, and `failed` changes nothing but the icon and its colour.
 */
import { CircleAlert, Hand, Repeat2 } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { OtherRow } from '../tasks/row.tsx';

interface AutomationRowProps {
  /**
   * Used only in the button's accessible label, where it tells apart buttons that all show the
   * same text. The row itself shows `title`.
   */
  readonly name: string;
  readonly title: string;
  readonly place: string;
  readonly failed?: boolean;
  readonly tabIndex: number;
  readonly onOpen: () => void;
}

/** An automation that waits. Its button leads to all that the decision needs. */
export function AutomationRow({ name, title, place, failed = false, tabIndex, onOpen }: AutomationRowProps) {
  const { t } = useTexts();
  const Icon = failed ? CircleAlert : Hand;
  const colour = failed ? 'var(--critical)' : 'var(--warning)';
  return (
    <OtherRow
      icon={<Icon size={16} strokeWidth={1.75} color={colour} aria-hidden="true" />}
      title={title}
      place={place}
      action={
        <Button
          small
          aria-label={t('common.pair', { label: t('automations.look'), value: name })}
          onClick={onOpen}
        >
          {t('automations.look')}
        </Button>
      }
      // As wide as a person's mark.
      end={<Repeat2 size={16} width={22} strokeWidth={1.75} color="var(--quiet)" aria-hidden="true" />}
      tabIndex={tabIndex}
      onOpen={onOpen}
    />
  );
}
