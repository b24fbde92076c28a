import {
  FolderInput,
  FolderSearch,
  LayoutTemplate,
  Plus,
  ScrollText,
  SquareCheck,
  type LucideIcon,
} from 'lucide-react';
import { useMemo, useState, type KeyboardEvent, type ReactNode } from 'react';
import { Virtualizer } from 'virtua';
import type { LibraryComponentType } from '../../../main/contracts/product-api/primitives/enumerations.ts';
import { useIsOffline } from '../../data/context.tsx';
import { useAllPages } from '../../data/pages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { SearchField } from '../../parts/field.tsx';
import { Menu, MenuItem, MenuLine, Select } from '../../parts/menu.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { useVirtualFocus } from '../../parts/virtual-focus.ts';
import { boardFaultText } from '../boards/faults.ts';
import { KINDS, LIBRARY, shelfLines, type LibraryItem, type ShelfLine } from './items.ts';
import { markVariables } from '../templates/variables.tsx';
import css from './library.module.css';
import { useOrigins } from './origins.ts';
import { ReceivedShares } from './received.tsx';

const KIND_ICONS: Readonly<Record<LibraryComponentType, LucideIcon>> = {
  workflow_template: LayoutTemplate,
  task_template: SquareCheck,
  skill: ScrollText,
};
export type NewKind = Exclude<LibraryComponentType, 'skill'>;
export type SkillSource = 'write' | 'import' | 'find';

interface ShelfProps {
  /** Null shows every kind. */
  readonly type: LibraryComponentType | null;
  readonly openId: string | null;
  readonly onOpen: (item: Pick<LibraryItem, 'id' | 'componentType'>) => void;
  readonly onNew: (kind: NewKind) => void;
  readonly onAddSkill: (source: SkillSource) => void;
}

/** What the organization keeps, by kind. */
export function Shelf({ type, openId, onOpen, onNew, onAddSkill }: ShelfProps) {
  const offline = useIsOffline();
  const { t, locale } = useTexts();
  const [filter, setFilter] = useState<LibraryComponentType | 'all'>(type ?? 'all');
  const [search, setSearch] = useState('');
  const shown = filter === 'all' ? null : filter;
  const { items, first, fault, reload } = useAllPages(LIBRARY, { componentType: shown });
  const originOf = useOrigins();
  const lines = useMemo(
    () => shelfLines(items, { search, locale, originOf }),
    [items, search, locale, originOf],
  );
  const offers = <ReceivedShares type={shown} onOpen={onOpen} />;
  const newKinds = KINDS.filter((kind): kind is NewKind => kind !== 'skill' && (type ?? kind) === kind);
  return (
    <div className={css.shelf} data-region tabIndex={-1}>
      <div className={css.tools}>
        {type === null && (
          <Select
            label={t('library.show')}
            value={filter}
            options={[
              { value: 'all', label: t('library.everything') },
              ...KINDS.map((kind) => ({ value: kind, label: t(`library.kinds.${kind}`) })),
            ]}
            onChange={setFilter}
          />
        )}
        <SearchField label={t('common.search')} maxLength={240} value={search} onChange={setSearch} />
        {newKinds.length > 1 ? (
          <Menu
            label={t('library.new')}
            placement="bottom-end"
            button={<IconButton small icon={Plus} label={t('library.new')} />}
          >
            {newKinds.map((kind) => (
              <MenuItem key={kind} icon={KIND_ICONS[kind]} onSelect={() => onNew(kind)}>
                {t(`library.newKinds.${kind}`)}
              </MenuItem>
            ))}
            <MenuLine />
            <MenuItem icon={KIND_ICONS.skill} onSelect={() => onAddSkill('write')}>
              {t('skills.new')}
            </MenuItem>
            <MenuItem icon={FolderInput} off={offline} onSelect={() => onAddSkill('import')}>
              {t('skills.import')}
            </MenuItem>
            <MenuItem icon={FolderSearch} onSelect={() => onAddSkill('find')}>
              {t('skills.find.open')}
            </MenuItem>
          </Menu>
        ) : (
          newKinds.map((kind) => (
            <IconButton
              icon={Plus}
              key={kind}
              small
              label={t(`library.newKinds.${kind}`)}
              onClick={() => onNew(kind)}
            />
          ))
        )}
      </div>
      {lines.length === 0 && offers}
      {first && fault ? (
        <Failure title={t('library.listFailed')} text={boardFaultText(t, fault)} onRetry={reload} />
      ) : first ? (
        <SkeletonRows count={8} />
      ) : lines.length > 0 ? (
        <ShelfList above={offers} lines={lines} originOf={originOf} openId={openId} onOpen={onOpen} />
      ) : search.trim() === '' ? (
        <Empty
          small
          title={t(shown === 'skill' ? 'library.noSkills' : 'library.empty')}
          action={
            shown === 'skill' ? (
              <Button onClick={() => onAddSkill('write')}>{t('skills.new')}</Button>
            ) : (
              <Button onClick={() => onNew(shown ?? 'task_template')}>{t('library.makeFirst')}</Button>
            )
          }
        />
      ) : (
        <Empty
          small
          title={t('tasks.nothingMatches')}
          action={<Button onClick={() => setSearch('')}>{t('library.clearSearch')}</Button>}
        />
      )}
    </div>
  );
}

interface ShelfListProps extends Pick<ShelfProps, 'openId' | 'onOpen'> {
  /** Scrolls with the list. */
  readonly above: ReactNode;
  readonly lines: readonly ShelfLine[];
  readonly originOf: (item: LibraryItem) => string;
}

function ShelfList({ above, lines: items, originOf, openId, onOpen }: ShelfListProps) {
  const { t } = useTexts();
  const lines = useMemo(() => [{ key: 'above', kind: 'above' } as const, ...items], [items]);
  const keys = useMemo(() => lines.map(({ key }) => key), [lines]);
  const { list, virtual, active: last, focusAt, onFocus } = useVirtualFocus(keys);
  const isItem = (place: number) => lines[place]?.kind === 'item';
  const opened = lines.findIndex(({ key }) => key === openId);
  const firstItem = lines.findIndex(({ kind }) => kind === 'item');
  const active = isItem(last) ? last : Math.max(opened, firstItem);
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1, Home: 1, End: -1 }[event.key];
    if (step === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    let place = event.key === 'Home' ? 0 : event.key === 'End' ? lines.length - 1 : active + step;
    while (place > 0 && place < lines.length && !isItem(place)) place += step;
    if (isItem(place)) focusAt(place);
    else if (event.key === 'Home') focusAt(firstItem);
  };
  return (
    <div
      ref={list}
      role="group"
      aria-label={t('library.title')}
      className={css.list}
      onFocus={onFocus}
      onKeyDown={onKeyDown}
    >
      <Virtualizer ref={virtual} as="ul" item="li" itemSize={52} keepMounted={[0, active]}>
        {lines.map((line, place) => (
          <div key={line.key} data-key={line.key}>
            {line.kind === 'above' ? (
              above
            ) : line.kind === 'head' ? (
              <h2 className={css.kind}>{t(`library.kinds.${line.type}`)}</h2>
            ) : (
              <ShelfRow
                item={line.item}
                origin={originOf(line.item)}
                open={line.key === openId}
                tabIndex={place === active ? 0 : -1}
                onOpen={onOpen}
              />
            )}
          </div>
        ))}
      </Virtualizer>
    </div>
  );
}

interface ShelfRowProps {
  readonly item: LibraryItem;
  readonly origin: string;
  readonly open: boolean;
  readonly tabIndex: number;
  readonly onOpen: ShelfProps['onOpen'];
}

function ShelfRow({ item, origin, open, tabIndex, onOpen }: ShelfRowProps) {
  const { t } = useTexts();
  const { title, componentType, usages } = item;
  const Icon = KIND_ICONS[componentType];
  return (
    <button
      type="button"
      data-row
      tabIndex={tabIndex}
      aria-current={open || undefined}
      className={css.row}
      title={title}
      onClick={() => onOpen(item)}
    >
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <span>
        <span className={css.name}>{markVariables(title)}</span>
        <small>
          {usages ? t('library.originAndUse', { origin, use: t('library.used', { count: usages }) }) : origin}
        </small>
      </span>
    </button>
  );
}
