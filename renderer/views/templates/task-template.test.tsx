/*
 * Opens the task template editor on a stubbed answer, then looks for the wording of the dates and
 * for input fields. The cases vary who may edit the template and whether its dates have a shape
 * that the code can read.
 */
import { expect, test } from 'vitest';
import { showPage, value } from '../../testing/page.tsx';
import { TaskTemplateEditor } from './task-template.tsx';

const TEMPLATE = {
  templateId: 't1',
  branchId: 'b1',
  title: 'Ask for samples',
  description: '',
  instructions: 'Write to {{supplier}}.',
  execution: 'agent',
  priority: 'medium',
  revision: 1,
  contentHash: 'f'.repeat(64),
};
const SET = {
  template_deadline: { days: 2, day_kind: 'business' },
  template_delay: { days: 1, time: '09:00', time_zone: 'UTC' },
};
/**
 * Counts in `weeks` where `days` are expected. Such dates must not break the page: the deadline
 * falls back to the day of the start and the delay to none.
 */
const UNKNOWN = { template_deadline: { weeks: 2 }, template_delay: { weeks: 1 } };

test.each([
  [
    'of somebody else',
    false,
    SET,
    ['Write to Supplier.', '2 working days after the start', 'After 1 day, 9:00'],
  ],
  ['with dates of another version', false, UNKNOWN, ['On the day of the start', 'At once']],
  ['of one’s own, with dates of another version', true, UNKNOWN, ['Working days', 'At once']],
])('a template %s can be read', async (_case, editable, agentConfiguration, expected) => {
  await showPage(<TaskTemplateEditor branchId="b1" onCopied={() => undefined} />, {
    'library.taskTemplate.load': () => value({ ...TEMPLATE, editable, agentConfiguration }),
  });
  const { textContent } = document.body;
  for (const text of expected) expect(textContent).toContain(text);
  // A single field is enough to count as editable, while a page that can only be read must have
  // none.
  expect(document.querySelector('input, textarea, [role=combobox]') !== null).toBe(editable);
});
