/*
 * Draws a two-way switch between all work and the member's own, turning the boolean `mine` into
 * the option values 'all' and 'mine' and back into a boolean on change.
 */
import { useTexts } from '../../i18n/context.tsx';
import { Switcher } from '../../parts/choices.tsx';

interface WhoseSwitcherProps {
  readonly mine: boolean;
  readonly onChange: (mine: boolean) => void;
}

/** Everybody's work in a project, or only the member's own. */
export function WhoseSwitcher({ mine, onChange }: WhoseSwitcherProps) {
  const { t } = useTexts();
  return (
    <Switcher
      label={t('boards.whose')}
      value={mine ? 'mine' : 'all'}
      options={(['all', 'mine'] as const).map((value) => ({ value, label: t(`boards.${value}`) }))}
      onChange={(value) => onChange(value === 'mine')}
    />
  );
}
