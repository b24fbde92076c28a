import { expect, test, vi } from 'vitest';
import { after, click, control, showPage, value } from '../../testing/page.tsx';
import { ConflictNote } from './conflict.tsx';
import { StartWorkflow } from './make-dialog.tsx';

const TASK = {
  templateId: 't1',
  branchId: 'b1',
  title: 'Answer a complaint',
  description: '',
  instructions: '',
  execution: 'user',
  priority: 'medium',
  agentConfiguration: null,
  guideStorageReference: null,
  revision: 1,
  contentHash: 'f'.repeat(64),
  editable: true,
};

test('a version that is kept as a copy can be told from the other one', async () => {
  const save = vi.fn(({ draft }: { readonly draft: typeof TASK }) => value(draft));
  const store = { get: () => ({ draft: TASK }), takeTheirs: () => Promise.resolve(true) };
  const onCopied = vi.fn<(branchId: string) => void>();
  await showPage(<ConflictNote branchId="b1" store={store as never} onCopied={onCopied} />, {
    'library.execute': () => value({ id: 'b2' }),
    'library.taskTemplate.load': () => value({ ...TASK, branchId: 'b2' }),
    'library.taskTemplate.save': save,
  });
  await click('Keep mine as a copy');
  await after(() => undefined);
  expect(onCopied).toHaveBeenCalledWith('b2');
  expect(save.mock.lastCall?.[0].draft).toMatchObject({ branchId: 'b2', title: 'Answer a complaint (copy)' });
});

test('nothing begins with a template of which two versions differ', async () => {
  const base = {
    templateId: 't1',
    branchId: 'b1',
    title: 'Returns',
    description: '',
    nodes: [],
    connections: [],
    settings: {},
    revision: 1,
    contentHash: 'a'.repeat(64),
    editable: true,
  };
  await showPage(<StartWorkflow branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    'library.workflowTemplate.load': () =>
      value({ ...base, title: 'Refunds', revision: 2, contentHash: 'b'.repeat(64) }),
    'library.workflowTemplate.localLoad': () =>
      value({ base, draft: { ...base, title: 'Complaints' }, recoveryRevision: 1 }),
  });
  await after(() => undefined);
  expect(document.querySelector('[role=dialog]')?.textContent).toContain('which one to keep');
  expect(control('Close')).toBeTruthy();
});
