/*
 * Offers the ways to narrow a list of tasks and shows those in force. The menu and the chips keep
 * no state of their own: both read the same narrowing and hand a changed copy to onChange, so
 * nothing moves until the owner passes the new value back. Every filter has a value that means
 * off: false for mine, 'any' for due, and null for priority, workflow and template. The menu turns
 * filters on and off, while the chips for a day and for a workflow also hold the control that
 * edits the value.
 */
import { ListFilter, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { TASK_PRIORITIES } from '../../../main/contracts/work-items/records.ts';
import { useReading } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { DayPicker } from '../../parts/day-picker.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { Menu, MenuItem, MenuSection } from '../../parts/menu.tsx';
import { dayText, localDay } from '../../rules/days.ts';
import type { Narrowing, Scope } from './scopes.ts';
import css from './tasks.module.css';

interface FiltersProps {
  readonly scope: Scope;
  readonly narrowing: Narrowing;
  readonly onChange: (narrowing: Narrowing) => void;
}

/**
 * The choices for due that need no further value. A certain day is an object with the day in on
 * instead.
 */
const DUE = ['today', 'none'] as const;
/**
 * Just the first page is read, so templates beyond this number are not offered.
 */
const MAX_TEMPLATES = 50;

export function FilterMenu({ scope, narrowing, onChange }: FiltersProps) {
  const { t } = useTexts();
  const today = localDay(useNow());
  const { mine, priority, due, workflow } = narrowing;
  const byDay = typeof due === 'object';
  const toggleWorkflow = () => {
    // An empty string is not the same as null: the filter is on and its field shows, but nothing
    // is entered yet.
    onChange({ ...narrowing, workflow: workflow === null ? '' : null });
    // workflow still has its value from before the click, so null means that the filter has just
    // been turned on. Its input appears only when the chips render with the new narrowing, which
    // is why the element is looked up later and not here.
    if (workflow === null) focusSoon(() => document.querySelector<HTMLElement>('[data-workflow-filter]'));
  };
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
      <MenuItem chosen={workflow !== null} onSelect={toggleWorkflow}>
        {t('tasks.byWorkflow')}
      </MenuItem>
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
        <MenuItem
          chosen={byDay}
          onSelect={() => onChange({ ...narrowing, due: byDay ? 'any' : { on: today } })}
        >
          {t('tasks.byDay')}
        </MenuItem>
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
      {scope === 'open' && <TemplateFilters narrowing={narrowing} onChange={onChange} />}
    </Menu>
  );
}

function TemplateFilters({ narrowing, onChange }: Omit<FiltersProps, 'scope'>) {
  const { t } = useTexts();
  const { value } = useReading('library.list', {
    componentType: 'task_template',
    page: { cursor: null, limit: MAX_TEMPLATES },
  });
  // All versions of a template are one family.
  const families = new Map(value?.items.map(({ lineageRootId, title }) => [lineageRootId, title]));
  // Without a value the Map is built from undefined and is empty, so the section also stays away
  // while the list loads. If several versions of a family are listed, the title of the last one is
  // used.
  if (families.size === 0) return null;
  return (
    <MenuSection label={t('tasks.template')}>
      {[...families].map(([familyId, title]) => {
        // Compared by family, as two families may share a title. Choosing another one replaces the
        // first, and choosing the same one again turns the filter off.
        const chosen = narrowing.template?.familyId === familyId;
        return (
          <MenuItem
            key={familyId}
            chosen={chosen}
            onSelect={() => onChange({ ...narrowing, template: chosen ? null : { familyId, title } })}
          >
            {title}
          </MenuItem>
        );
      })}
    </MenuSection>
  );
}

interface Chip {
  /**
   * Also the key of the list item and part of the name of the remove button, so no two chips shown
   * together may have the same label.
   */
  readonly label: string;
  /**
   * Laid over the current narrowing when the chip is removed, so it must hold the off value of its
   * own filter and nothing else.
   */
  readonly without: Partial<Narrowing>;
  /** Edits the filter's value, in place of the label. */
  readonly control?: ReactNode;
}

/** What narrows the list, each with a way to take it away. */
export function FilterChips({ scope, narrowing, onChange }: FiltersProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { mine, priority, due, workflow, template } = narrowing;
  const chips: Chip[] = [];
  // This filter and the template are offered only among open tasks. Elsewhere their chips are left
  // out, but their values stay in the narrowing.
  if (mine && scope === 'open') chips.push({ label: t('tasks.onlyMine'), without: { mine: false } });
  if (typeof due === 'object') {
    const control = (
      <DayPicker
        label={t('tasks.due')}
        value={due.on}
        none={t('tasks.removeDate')}
        button={
          <button type="button">
            {t('common.pair', { label: t('tasks.due'), value: dayText(due.on, now, texts) })}
          </button>
        }
        onChoose={(on) => onChange({ ...narrowing, due: on === null ? 'any' : { on } })}
      />
    );
    // The label leaves out the chosen day. As it is the key, the picker stays mounted when another
    // day is chosen.
    chips.push({ label: t('tasks.byDay'), without: { due: 'any' }, control });
  } else if (due !== 'any') chips.push({ label: t(`tasks.dueFilters.${due}`), without: { due: 'any' } });
  if (priority) {
    chips.push({
      label: t('common.pair', { label: t('tasks.priority'), value: t(`tasks.priorities.${priority}`) }),
      without: { priority: null },
    });
  }
  // Must be compared with null: an empty string is falsy, and a plain truth check would take the
  // field away as soon as its last letter is deleted.
  if (workflow !== null) {
    const control = (
      <label>
        {t('common.pair', { label: t('tasks.workflow'), value: '' })}
        <input
          data-workflow-filter
          maxLength={512}
          placeholder={t('common.search')}
          value={workflow}
          onChange={(event) => onChange({ ...narrowing, workflow: event.currentTarget.value })}
        />
      </label>
    );
    // The typed text must not become part of the label. The key would then change with each
    // letter, and React would build a new input that has lost the focus.
    chips.push({ label: t('tasks.byWorkflow'), without: { workflow: null }, control });
  }
  if (template && scope === 'open') {
    chips.push({
      label: t('common.pair', { label: t('tasks.template'), value: template.title }),
      without: { template: null },
    });
  }
  if (chips.length === 0) return null;
  return (
    <ul className={css.chips}>
      {chips.map(({ label, without, control }) => (
        <li key={label}>
          {control}
          <button
            type="button"
            aria-label={t('tasks.removeFilter', { filter: label })}
            onClick={() => onChange({ ...narrowing, ...without })}
          >
            {!control && label}
            <X size={12} strokeWidth={2} aria-hidden="true" />
          </button>
        </li>
      ))}
    </ul>
  );
}
