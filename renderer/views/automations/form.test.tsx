import { expect, test } from 'vitest';
import { after, click, showPage, value } from '../../testing/page.tsx';
import { AutomationForm } from './form.tsx';

const TEMPLATE = {
  id: 'branch',
  componentType: 'workflow_template',
  title: 'Supplier onboarding',
  revision: 1,
};

/** Opens a new automation of a board whose template has these fields, and returns what it says. */
async function choose(fields: readonly object[]): Promise<string> {
  const board = { states: [], nodes: [], edges: [], entity: { name: 'Supplier', fields } };
  const { show } = await showPage(<AutomationForm projectId="p1" onClose={() => undefined} />, {
    'library.list': () => value({ items: [TEMPLATE], nextCursor: null }),
    'library.workflowTemplate.load': () => value({ ...TEMPLATE, settings: { workflow_board: board } }),
  });
  await click('Template');
  await after(() => document.querySelector<HTMLElement>('[role=option]')!.click());
  const { textContent } = document.body;
  await show(null);
  return textContent;
}

test('a new automation warns of a field that its template needs, and of none that it only shows', async () => {
  const field = { id: 'origin', name: 'Origin', type: 'text' };
  expect(await choose([{ ...field, required: true }])).toContain('“Origin”');
  expect(await choose([{ ...field, required: false }])).not.toContain('Origin');
});
