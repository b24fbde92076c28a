/*
 * Shows the fields of an item and lets the member edit them in place. An edit goes to ItemChanges,
 * which sends it and publishes its state; the component draws that state over the saved values. A
 * change that failed stays visible with its reason and two ways out, to send it again or to drop
 * it.
 */
import { useId, useState, useSyncExternalStore } from 'react';
import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { LinkButton } from '../../parts/button.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { boardFaultText } from './faults.ts';
import { ItemChanges } from './item-changes.ts';
import css from './item.module.css';
import { ValueField } from './value-field.tsx';
import { valueText } from './values.ts';

/** What is known of an item. Each value is saved by itself, as soon as its field is left. */
export function ItemFields({ item }: { readonly item: WorkflowBoardContext }) {
  const texts = useTexts();
  const { t } = texts;
  // Put before each field id, so that a label finds its own input even if the same field appears
  // elsewhere on the page.
  const id = useId();
  const { desktop, readings } = useRuntime();
  const { workflowId } = item;
  // The key carries the workflowId because an ItemChanges belongs to one item: its queue and its
  // faults must not mix with those of another.
  const changes = useKept(`item:${workflowId}`, () => new ItemChanges(workflowId, desktop.product, readings));
  // Both functions are arrow fields and can be passed without their object. get returns the same
  // object until a change replaces it, as useSyncExternalStore requires.
  const pending = useSyncExternalStore(changes.subscribe, changes.get);
  const offline = useIsOffline();
  // What somebody writes stays, also when the connection goes meanwhile.
  const [writtenIn, setWrittenIn] = useState<string | null>(null);
  return (
    <dl className={css.fields}>
      {item.definition.entity.fields.map((field) => {
        // In a conflict, seen already holds the other person's value. If the member saw 3 and
        // wrote 5 while a colleague saved 4, the line below quotes 4; retry then sends 5 as the
        // successor of 4, and discard leaves the saved value.
        const change = pending[field.id];
        // Tests the change and not its value: a field that was just cleared has the value null,
        // and ?? would bring the saved one back.
        const value = change ? change.value : item.data[field.id];
        return (
          <div key={field.id}>
            <dt>
              <label htmlFor={id + field.id}>{field.name}</label>
            </dt>
            <dd onFocus={() => setWrittenIn(field.id)} onBlur={() => setWrittenIn(null)}>
              {item.editable && (!offline || writtenIn === field.id) ? (
                <ValueField
                  inPanel
                  field={field}
                  id={id + field.id}
                  value={value}
                  onChange={(next, seen) => changes.save(field.id, next, seen)}
                />
              ) : (
                <span className={css.value}>{valueText(value, field, texts) || t('boards.noValue')}</span>
              )}
              {change?.fault && (
                <FaultLine>
                  {change.fault === 'conflict'
                    ? t('tasks.changedByOther', {
                        value: valueText(change.seen, field, texts) || t('boards.noValue'),
                      })
                    : boardFaultText(t, change.fault)}{' '}
                  {t('common.notKept')}
                  <LinkButton onClick={() => changes.retry(field.id)}>
                    {t(change.fault === 'conflict' ? 'tasks.keepMine' : 'common.retry')}
                  </LinkButton>
                  <LinkButton onClick={() => changes.discard(field.id)}>
                    {t(change.fault === 'conflict' ? 'tasks.takeTheirs' : 'boards.discard')}
                  </LinkButton>
                </FaultLine>
              )}
            </dd>
          </div>
        );
      })}
    </dl>
  );
}
