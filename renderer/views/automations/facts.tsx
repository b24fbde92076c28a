/*
 * Lays out an automation as a description list: its schedule, the steps that it starts, and the
 * state of its check if it has one. The steps come from the snapshot that the automation carries,
 * so the template itself is not read here. Titles, instructions and errors pass through
 * revealHidden before they are shown. Callers can append rows of their own as children.
 */
import type { ReactNode } from 'react';
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import { fieldsOf, itemsOf } from '../../../main/contracts/values/records.ts';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { momentText } from '../../rules/days.ts';
import { revealHidden } from '../chats/dock/approval-texts.ts';
import css from './dialogs.module.css';
import { scheduleText } from './schedule.ts';

interface AutomationFactsProps {
  readonly automation: TaskRecurrence;
  readonly children?: ReactNode;
}

/** When an automation runs, and what it starts. */
export function AutomationFacts({ automation, children }: AutomationFactsProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  // Either can be missing: without a snapshot a reason takes the place of the steps, and without a
  // check its row is left out. The last outcome is shown only together with its time, and the
  // failure note from one consecutive failure upwards.
  const { check, templateSnapshot } = automation;
  return (
    <dl className={css.facts}>
      <Fact label={t('automations.schedule')}>{scheduleText(automation, texts)}</Fact>
      <Fact label={t('automations.review.starts')}>
        {templateSnapshot ? (
          <div role="group" aria-label={t('automations.template')} tabIndex={0} className={css.instructions}>
            {stepsOf(automation).map(({ title, instructions }, place) => (
              <p key={place}>
                <strong>{revealHidden(String(title))}</strong>
                {typeof instructions === 'string' && revealHidden(instructions)}
              </p>
            ))}
          </div>
        ) : (
          t('automations.reasons.template')
        )}
      </Fact>
      {check && (
        <Fact label={t('automations.review.check')}>
          {t(`automations.modes.${check.mode}`)}
          {check.lastOutcome && check.lastRunAt && (
            <small>
              {momentText(new Date(check.lastRunAt), now, texts)}:{' '}
              {t(`automations.outcomes.${check.lastOutcome}`)}
            </small>
          )}
          {check.consecutiveFailures > 0 && (
            <small>
              {check.lastError
                ? t('automations.review.failedReason', { reason: revealHidden(check.lastError) })
                : t('automations.review.failedHint')}
            </small>
          )}
        </Fact>
      )}
      {children}
    </dl>
  );
}

export function Fact({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

function stepsOf({ templateKind, templateSnapshot }: TaskRecurrence) {
  // A task template is itself the single step, while other kinds keep theirs under
  // definition.tasks: two entries there give two paragraphs. The content is loosely typed, which
  // is why the caller converts the title and tests the instructions before showing them.
  const content = templateSnapshot?.content ?? {};
  return templateKind === 'task_template'
    ? [content]
    : itemsOf(fieldsOf(content['definition'])['tasks']).map(fieldsOf);
}
