/*
 * Tests how the list combines its readings: a failed task changes the row of an automation with
 * the same template, and offline the member's own automations stand in for the project's. Both
 * tests render the same element and differ in the answers that its requests get.
 */
import { expect, test } from 'vitest';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { showPage, value } from '../../testing/page.tsx';
import { AutomationList } from './list.tsx';

const PROJECT = { id: 'p1', name: 'Harvest', kind: 'shared', role: 'manager', members: [] };
/**
 * The task below does not refer to the automation. They are matched by the project and by the
 * template family, here 'family'.
 */
const AUTOMATION = {
  id: 'a1',
  projectId: 'p1',
  title: 'Stock check',
  templateKind: 'task_template',
  templateSnapshot: { branch: { lineage_root_id: 'family' }, content: {} },
  ownerId: 'me',
  ownerName: 'Mara',
  active: true,
  schedule: { kind: 'weekly', every: 1, days: [1], time: '07:00' },
  anchorDate: '2026-10-05',
  timeZone: 'UTC',
  runMode: 'one_person',
  ownCopy: null,
  editable: true,
};
const list = <AutomationList project={PROJECT as unknown as ProjectView} />;

test('an automation does not look healthy once a task of its template has failed, and leads to that task', async () => {
  const task = { id: 't1', title: 'Stock check', status: 'error', projectId: 'p1' };
  const show = async (templateFamilyId: string) => {
    await showPage(list, {
      'projects.automations': () => value([AUTOMATION]),
      'tasks.list': () => value({ items: [{ ...task, templateFamilyId }], nextCursor: null }),
    });
    return document.querySelector('tbody')!.textContent;
  };
  // The texts of neighbouring elements are joined without a space in textContent.
  expect(await show('family')).toContain('A task of its template failedOpen task');
  // Without this, the query for the table body could still find the one from the first page.
  document.body.replaceChildren();
  expect(await show('another')).not.toContain('failed');
});

test('offline, the member’s own automations show while the others are still being read', async () => {
  // The project's list has no handler here, so the row must come from the member's own
  // automations. The second of them belongs to 'p2' and has to be left out.
  await showPage(list, {
    'system.loadRuntime': () => value({ cloud: 'offline' }),
    'tasks.recurrences': () =>
      value([AUTOMATION, { ...AUTOMATION, id: 'a2', title: 'Other', projectId: 'p2' }]),
  });
  expect(document.querySelector('tbody')?.textContent).toContain('Stock check');
  expect(document.body.textContent).not.toContain('Other');
  // Rows from this computer do not end the loading: a placeholder stays until the project's list
  // arrives.
  expect(document.querySelector('[role=status]')?.textContent).toBe('Loading');
});
