/*
 * Checks that common cron expressions are told in plain English and that the others are quoted as
 * custom.
 */
import { expect, test } from 'vitest';
import { en } from '../../i18n/en/index.ts';
import { createTexts } from '../../i18n/texts.ts';
import { ownTimeZone } from '../../rules/days.ts';
import { scheduleText } from './schedule.ts';

test.each([
  ['*/20 * * * *', /^Every 20 minutes$/],
  ['5 */2 * * *', /^Every 2 hours$/],
  ['5 3 * * *', /^Every day at 0?3:05/],
  ['0 9 * * 1-5', /^Every Mon, Tue, Wed, Thu, and Fri at 0?9:00/],
  ['0 9 * * 0', /^Every Sunday at 0?9:00/],
  ['0 9 1,15 * *', /^Monthly on day 1 and 15 at 0?9:00/],
  ['0 9 1 * 1', /^Custom: 0 9 1 \* 1$/],
  ['0 9 * 6 *', /^Custom: 0 9 \* 6 \*$/],
  ['0 9,17 * * *', /^Custom: /],
])('the cron expression %s is told in words where it can be', (expression, text) => {
  // The zone must be this computer's own, or its name would follow the text and break the patterns
  // that end in `$`.
  const timing = { schedule: { kind: 'cron', expression }, timeZone: ownTimeZone() } as const;
  expect(scheduleText(timing, createTexts('en', en))).toMatch(text);
});
