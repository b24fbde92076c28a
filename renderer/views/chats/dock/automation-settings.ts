/*
 * Rewrites the details of an automation, which arrive under English labels, as rows in the
 * member's language. It first tries to rebuild a schedule from the rows of the Schedule group; if
 * that works, one sentence replaces those rows and the time zone and goes to the top. The
 * deadline's two fields merge into one row, and the others are translated through a table. Rows
 * that the table does not know pass through unchanged.
 */
import type { ApprovalSemanticDetail } from '../../../../main/contracts/agents/approval-card.ts';
import { parseTaskRecurrenceSchedule } from '../../../../main/contracts/automations/recurrence.ts';
import type { PlainTextKey, Texts } from '../../../i18n/texts.ts';
import { ownTimeZone } from '../../../rules/days.ts';
import { scheduleText } from '../../automations/schedule.ts';

type Details = readonly ApprovalSemanticDetail[];

/** By the runtime's English label: the label to show, and the words for each known value. */
const SETTINGS: ReadonlyMap<string, readonly [PlainTextKey, ReadonlyMap<string, PlainTextKey>?]> = new Map([
  ['Active', ['automations.status', words({ Yes: 'projects.on', No: 'projects.off' })]],
  ['Check', ['automations.review.check', words({ 'Not set': 'automations.card.noCheck' })]],
  [
    'Check.Mode',
    [
      'automations.review.check',
      words({ batch: 'automations.modes.batch', per_item: 'automations.modes.per_item' }),
    ],
  ],
  [
    'Check.On failure',
    ['automations.card.onFailure', words({ skip: 'automations.card.skip', run: 'automations.card.run' })],
  ],
  ['Check.Start from', ['automations.card.startFrom']],
  ['Check.Lookback days', ['automations.card.lookback']],
  ['Check.Script', ['automations.card.script']],
]);

/**
 * This must stay a function declaration: the table above calls it while the module loads, which
 * works because declarations are hoisted.
 */
function words(keys: Readonly<Record<string, PlainTextKey>>) {
  return new Map(Object.entries(keys));
}

/**
 * The group is part of the key, so a plain 'Check' and the 'Mode' inside the group 'Check'
 * ('Check.Mode') stay apart.
 */
const nameOf = ({ group, label }: ApprovalSemanticDetail) => (group === null ? label : `${group}.${label}`);
const field = (label: string, value: string) =>
  ({ type: 'field', group: null, label, value, format: 'text' }) as const;

/**
 * A detail of another type, such as a list, counts as absent here.
 */
function valueOf(details: Details, name: string): string | undefined {
  const detail = details.find((one) => nameOf(one) === name);
  return detail?.type === 'field' ? detail.value : undefined;
}

/** The settings of an automation in the member's words. What is not understood stays as the runtime gave it. */
export function automationSettings(details: Details, texts: Texts): Details {
  const { t } = texts;
  const schedule = scheduleOf(details);
  const timeZone = valueOf(details, 'Time zone') ?? ownTimeZone();
  // A missing field gives NaN, which the deadline step below tests for before it makes a row.
  const dueDays = Number(valueOf(details, 'Due after days'));
  const dayKind = valueOf(details, 'Due day kind') === 'business' ? 'business' : 'calendar';
  const rest = details.flatMap((detail): Details => {
    const name = nameOf(detail);
    // The day kind is dropped because the deadline row already words it. Schedule rows and the
    // time zone go only when the sentence replaces them; with a kind such as 'lunar' they stay, so
    // the member still sees every setting.
    if (name === 'Due day kind' || (schedule && (detail.group === 'Schedule' || name === 'Time zone')))
      return [];
    if (name === 'Due after days') {
      const days = t(`automations.card.days.${dayKind}`, { count: dueDays });
      return Number.isNaN(dueDays) ? [] : [field(t('automations.card.due'), days)];
    }
    const [label, values] = SETTINGS.get(name) ?? [];
    if (!label || detail.type !== 'field') return [detail];
    const value = values?.get(detail.value);
    // A value without a translation is shown as it came, under the translated label.
    return [field(t(label), value ? t(value) : detail.value)];
  });
  return schedule
    ? [field(t('automations.schedule'), scheduleText({ schedule, timeZone }, texts)), ...rest]
    : rest;
}

function scheduleOf(details: Details) {
  // Builds the object that the parser expects from lower-cased labels: 'Every' with the number
  // field '2' becomes every: 2, and 'Days' with '5' and '1' becomes days: [5, 1]. If a label
  // occurs twice, the later one wins.
  const entries = details
    .filter(({ group }) => group === 'Schedule')
    .map((detail) => {
      const key = detail.label.toLowerCase();
      if (detail.type === 'list') return [key, detail.values.map(Number)];
      return [
        key,
        detail.type === 'field' && (detail.format === 'number' ? Number(detail.value) : detail.value),
      ];
    });
  try {
    return parseTaskRecurrenceSchedule(Object.fromEntries(entries));
  } catch {
    // Null tells the caller to keep the raw rows, so a schedule that the parser rejects does not
    // break the card.
    return null;
  }
}
