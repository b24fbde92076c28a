import { expect, test, vi } from 'vitest';
import { click, refusal, showPage, type, value } from '../../testing/page.tsx';
import { NewTemplate } from './new-item.tsx';

const STORED = {
  templateId: 't1',
  branchId: 'b1',
  title: 'Roast',
  description: '',
  revision: 1,
  contentHash: 'a'.repeat(64),
  editable: true,
};
const TASK = {
  ...STORED,
  instructions: '',
  execution: 'user',
  priority: 'medium',
  agentConfiguration: null,
  guideStorageReference: null,
};
const WORKFLOW = { ...STORED, nodes: [], connections: [], settings: {} };

test.each([
  ['task_template', 'library.taskTemplate', TASK],
  ['workflow_template', 'library.workflowTemplate', WORKFLOW],
] as const)('a %s whose answer was lost gets the name typed since', async (kind, editor, template) => {
  const created: unknown[] = [];
  const saved = vi.fn();
  const onCreated = vi.fn();
  const branch = { id: 'b1', componentType: kind, title: 'Roast' };
  await showPage(<NewTemplate kind={kind} onCreated={onCreated} onClose={() => undefined} />, {
    'library.execute'({ command }: { command: { title: string } }, id) {
      created.push([command.title, id]);
      return created.length === 1 ? { ...refusal('offline'), retryable: true } : value(branch);
    },
    [`${editor}.load`]: () => value(template),
    [`${editor}.save`]({ draft }: { draft: object }) {
      saved(draft);
      return value(draft);
    },
  });
  await type('Name', 'Roast');
  await click('Create');
  await type('Name', 'Roast gently');
  await click('Create');
  expect(created).toEqual([created[0], created[0]]);
  expect(saved).toHaveBeenCalledExactlyOnceWith({ ...template, title: 'Roast gently' });
  expect(onCreated).toHaveBeenCalledWith(branch);
});
