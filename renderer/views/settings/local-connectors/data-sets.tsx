/*
 * Draws a searchable checklist of data set names with one button that switches all matches on or
 * off. Only the search text is kept here; the selection belongs to the caller, who gets a complete
 * new list after each change. Single boxes and the button share the same path through set.
 */
import { useState } from 'react';
import { MAXIMUM_ENUM_VALUES } from '../../../../main/contracts/connectors/definition-shape.ts';
import { includesFolded } from '../../../../main/contracts/values/text.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { CheckBox } from '../../../parts/choices.tsx';
import { SearchField } from '../../../parts/field.tsx';
import css from './local-connectors.module.css';

/** A service may have thousands; the search finds the rest. */
const MAX_SHOWN = 200;

interface DataSetChoiceProps {
  readonly offered: readonly string[];
  /**
   * May exceed MAXIMUM_ENUM_VALUES: the status line then says so, but stopping the step is up to
   * the caller.
   */
  readonly chosen: readonly string[];
  readonly onChange: (chosen: readonly string[]) => void;
}

export function DataSetChoice({ offered, chosen, onChange }: DataSetChoiceProps) {
  const { t } = useTexts();
  const [search, setSearch] = useState('');
  const isChosen = new Set(chosen);
  const found = offered.filter((name) => includesFolded(name, search.trim()));
  // True for an empty list too, which is why the button also looks at found.length for its label
  // and its off state.
  const hasAll = found.every((name) => isChosen.has(name));
  const set = (names: readonly string[], on: boolean) => {
    const changed = new Set(names);
    // Rebuilt from offered, so the result keeps that order and has no names from elsewhere. Names
    // hidden by the search keep their state: with A, B, C offered and C chosen, switching A on
    // gives A, C.
    onChange(offered.filter((name) => (changed.has(name) ? on : isChosen.has(name))));
  };
  return (
    <>
      <div className={css.search}>
        <SearchField
          label={t('common.search')}
          value={search}
          onChange={setSearch}
          onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}
        />
        <Button small off={found.length === 0} onClick={() => set(found, !hasAll)}>
          {t(hasAll && found.length > 0 ? 'connectorSetup.chooseNone' : 'connectorSetup.chooseAll')}
        </Button>
      </div>
      <div role="group" aria-label={t('connectorSetup.dataSets')} className={css.dataSets}>
        {found.slice(0, MAX_SHOWN).map((name) => (
          <CheckBox
            key={name}
            checked={isChosen.has(name)}
            onChange={({ currentTarget }) => set([name], currentTarget.checked)}
          >
            {name}
          </CheckBox>
        ))}
        {found.length === 0 && <p className={css.quiet}>{t('connectorSetup.noneFound')}</p>}
        {found.length > MAX_SHOWN && <p className={css.quiet}>{t('connectorSetup.more')}</p>}
      </div>
      <p role="status" className={css.quiet}>
        {chosen.length > MAXIMUM_ENUM_VALUES
          ? t('connectorSetup.tooMany', { most: MAXIMUM_ENUM_VALUES })
          : t('connectorSetup.chosen', { chosen: chosen.length, offered: offered.length })}
      </p>
    </>
  );
}
