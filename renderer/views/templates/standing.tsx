/*
 * Turns the state of an editor store into a short status beside the title. The phase, the unsaved
 * changes and the fault are first reduced to one standing, which then picks either the spinner or
 * an icon with its text.
 */
import { Check, CircleAlert, CloudOff, TriangleAlert, type LucideIcon } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey, Translate } from '../../i18n/texts.ts';
import { Spinner } from '../../parts/spinner.tsx';
import type { EditorState } from './editor-store.ts';
import css from './templates.module.css';

type State = Pick<EditorState<unknown>, 'phase' | 'changed' | 'fault' | 'base'>;
type Standing = 'saved' | 'saving' | 'conflict' | 'incomplete' | 'offline' | 'failed';

/**
 * Saving has no entry because it is drawn with a spinner and returns before this table is read.
 */
const LOOKS: Readonly<Record<Exclude<Standing, 'saving'>, readonly [LucideIcon, PlainTextKey]>> = {
  saved: [Check, 'templates.saved'],
  conflict: [TriangleAlert, 'templates.conflict'],
  incomplete: [CircleAlert, 'templates.incomplete'],
  offline: [CloudOff, 'templates.keptHere'],
  failed: [CircleAlert, 'templates.notSaved'],
};

function standingOf({ phase, changed, fault }: State): Standing {
  // A conflict outranks the rest, even when nothing is changed. Together with the fault not_found
  // it counts as failed.
  if (phase === 'conflict') return fault === 'not_found' ? 'failed' : 'conflict';
  // From here on there are unsaved changes, so a fault without any does not show.
  if (!changed) return 'saved';
  if (fault === 'incomplete' || fault === 'offline') return fault;
  // Changes with a null fault mean saving, and a fault not singled out above means failed.
  return fault ? 'failed' : 'saving';
}

/** Why something cannot begin that needs the template as the member sees it. */
export function unsavedText(t: Translate, { phase }: Pick<State, 'phase'>): string {
  return t(phase === 'conflict' ? 'templates.chooseVersion' : 'templates.notSavedYet');
}

/** Says beside the title how far the member's text has come. */
export function EditorStanding({ state }: { readonly state: State }) {
  const { t } = useTexts();
  // Without a base there is nothing yet whose standing could be told.
  if (!state.base) return null;
  const standing = standingOf(state);
  if (standing === 'saving') {
    return (
      <span className={css.standing} role="status">
        <Spinner />
        {t('templates.saving')}
      </span>
    );
  }
  const [Icon, text] = LOOKS[standing];
  return (
    <span className={css.standing} role="status" data-standing={standing}>
      <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
      {t(text)}
    </span>
  );
}
