/*
 * Lists the events of one item, each with an icon, a sentence and a line for who and when. The
 * reading supplies the events in their final order, as nothing here sorts them. eventText picks
 * the sentence by the kind of event.
 */
import { ArrowRight, CircleCheck, PencilLine, Plus, type LucideIcon } from 'lucide-react';
import type { WorkflowRunHistory } from '../../../main/contracts/boards/build-overview.ts';
import { useReading } from '../../data/context.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Texts } from '../../i18n/texts.ts';
import { LinkButton } from '../../parts/button.tsx';
import { momentText } from '../../rules/days.ts';
import { boardFaultText } from './faults.ts';
import css from './item.module.css';

type Event = WorkflowRunHistory['events'][number];

/**
 * Typed by every kind of event, so a new kind does not compile until it has an icon.
 */
const ICONS: Readonly<Record<Event['kind'], LucideIcon>> = {
  created: Plus,
  moved: ArrowRight,
  moved_automatically: ArrowRight,
  fields_changed: PencilLine,
  tasks_finished: CircleCheck,
};

/** What happened to an item, the newest first. */
export function ItemHistory({ workflowId }: { readonly workflowId: string }) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { value, fault, reload } = useReading('workflows.history', { workflowId });
  // The value is tested before the fault, so events that are at hand stay in view even if a fault
  // is reported beside them.
  if (!value) {
    return (
      <p className={css.quiet}>
        {fault ? (
          <>
            {t('boards.historyFailed', { reason: boardFaultText(t, fault) })}{' '}
            <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
          </>
        ) : (
          t('common.loading')
        )}
      </p>
    );
  }
  // Without events a sentence is shown in place of an empty list.
  if (value.events.length === 0) return <p className={css.quiet}>{t('boards.noHistory')}</p>;
  return (
    <ol className={css.history}>
      {value.events.map((event, index) => {
        // Below, an event without an actor shows just its moment: filter drops the missing part
        // before the separator is set.
        const Icon = ICONS[event.kind];
        return (
          // Two events may share a moment; the list is read anew as a whole.
          <li key={`${event.at}:${index}`}>
            <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
            <p>
              {eventText(event, texts)}
              <small>
                {[event.actor, momentText(new Date(event.at), now, texts)].filter(Boolean).join(' · ')}
              </small>
            </p>
          </li>
        );
      })}
    </ol>
  );
}

/**
 * The defaults let an event leave out what its kind does not need. Two fields "Budget" and
 * "Region" become "Budget, Region".
 */
function eventText({ kind, toStage, fields = [], tasks = [] }: Event, { t }: Pick<Texts, 't'>): string {
  const stage = toStage ?? '';
  // There is no default case, so under strict checks a new kind without a text is reported by the
  // compiler.
  switch (kind) {
    case 'created':
      return t('boards.events.created');
    case 'moved':
      return t('boards.events.moved', { stage });
    case 'moved_automatically':
      return t('boards.events.movedAutomatically', { stage });
    case 'fields_changed':
      return t('boards.events.fieldsChanged', { fields: fields.join(', ') });
    case 'tasks_finished':
      return t('boards.events.tasksFinished', { tasks: tasks.join(', ') });
  }
}
