/*
 * Runs the translation of an automation's details with English texts and compares the resulting
 * rows, joined as "label: value" with a bar between them. The cases cover a schedule that can be
 * read, one that cannot, a deadline built from two fields, and a removed check.
 */
import { expect, test } from 'vitest';
import type { ApprovalSemanticDetail } from '../../../../main/contracts/agents/approval-card.ts';
import { en } from '../../../i18n/en/index.ts';
import { createTexts } from '../../../i18n/texts.ts';
import { automationSettings } from './automation-settings.ts';

/**
 * The format follows from the value: '2' becomes a number field and '09:30' a text field, the
 * distinction that the schedule reader relies on.
 */
const field = (group: string | null, label: string, value: string) =>
  ({ type: 'field', group, label, value, format: /^\d+$/.test(value) ? 'number' : 'text' }) as const;
const zone = field(null, 'Time zone', 'Pacific/Chatham');

// The days arrive as strings and out of order, '5' before '1', yet the text must name Monday
// first. The pattern accepts the hour with or without its leading zero.
test.each<[string, ApprovalSemanticDetail[], RegExp]>([
  [
    'a weekly schedule with its zone',
    [
      zone,
      field('Schedule', 'Kind', 'weekly'),
      field('Schedule', 'Every', '2'),
      field('Schedule', 'Time', '09:30'),
      { type: 'list', group: 'Schedule', label: 'Days', values: ['5', '1'] },
    ],
    /^Schedule: Every 2 weeks, Mon and Fri at 0?9:30.*\(Pacific\/Chatham\)$/,
  ],
  [
    'a schedule that it cannot read as it came',
    [zone, field('Schedule', 'Kind', 'lunar')],
    /^Time zone: Pacific\/Chatham\|Kind: lunar$/,
  ],
  [
    'a deadline',
    [field(null, 'Due after days', '3'), field(null, 'Due day kind', 'business')],
    /^Due after: 3 working days$/,
  ],
  ['that the check goes', [field(null, 'Check', 'Not set')], /^Check: Is removed$/],
])('the card of an automation shows %s', (_case, details, shown) => {
  const facts = automationSettings(details, createTexts('en', en));
  expect(facts.map((fact) => `${fact.label}: ${'value' in fact && fact.value}`).join('|')).toMatch(shown);
});
