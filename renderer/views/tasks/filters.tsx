import { ListFilter, X } from 'lucide-react';
import { TASK_PRIORITIES } from '../../../main/contracts/work-items/records.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Menu, MenuItem, MenuSection } from '../../parts/menu.tsx';
import type { Narrowing, Scope } from './scopes.ts';
import css from './tasks.module.css';

interface FiltersProps {
  readonly scope: Scope;
  readonly narrowing: Narrowing;
  readonly onChange: (narrowing: Narrowing) => void;
}

const DUE = ['today', 'none'] as const;

export function FilterMenu({ scope, narrowing, onChange }: FiltersProps) {
  const { t } = useTexts();
  const { mine, priority, due } = narrowing;
  return (
    <Menu
      label={t('tasks.filter')}
      placement="bottom-end"
      button={
        <Button small aria-label={t('tasks.filter')}>
          <ListFilter size={14} strokeWidth={2} aria-hidden="true" />
          <span className={css.words}>{t('tasks.filter')}</span>
        </Button>
      }
    >
      {scope === 'open' && (
        <MenuItem chosen={mine} onSelect={() => onChange({ ...narrowing, mine: !mine })}>
          {t('tasks.onlyMine')}
        </MenuItem>
      )}
      <MenuSection label={t('tasks.due')}>
        {DUE.map((value) => (
          <MenuItem
            key={value}
            chosen={due === value}
            onSelect={() => onChange({ ...narrowing, due: due === value ? 'any' : value })}
          >
            {t(`tasks.dueFilters.${value}`)}
          </MenuItem>
        ))}
      </MenuSection>
      <MenuSection label={t('tasks.priority')}>
        {TASK_PRIORITIES.map((value) => (
          <MenuItem
            key={value}
            chosen={priority === value}
            onSelect={() => onChange({ ...narrowing, priority: priority === value ? null : value })}
          >
            {t(`tasks.priorities.${value}`)}
          </MenuItem>
        ))}
      </MenuSection>
    </Menu>
  );
}

/** What narrows the list, each with a way to take it away. */
export function FilterChips({ scope, narrowing, onChange }: FiltersProps) {
  const { t } = useTexts();
  const { mine, priority, due } = narrowing;
  const chips = [
    mine && scope === 'open' && { label: t('tasks.onlyMine'), without: { mine: false } },
    due !== 'any' && { label: t(`tasks.dueFilters.${due}`), without: { due: 'any' } as const },
    priority && {
      label: `${t('tasks.priority')}: ${t(`tasks.priorities.${priority}`)}`,
      without: { priority: null },
    },
  ].filter((chip) => typeof chip === 'object' && chip !== null);
  if (chips.length === 0) return null;
  return (
    <ul className={css.chips}>
      {chips.map(({ label, without }) => (
        <li key={label}>
          <button
            type="button"
            aria-label={t('tasks.removeFilter', { filter: label })}
            onClick={() => onChange({ ...narrowing, ...without })}
          >
            {label}
            <X size={12} strokeWidth={2} aria-hidden="true" />
          </button>
        </li>
      ))}
    </ul>
  );
}
