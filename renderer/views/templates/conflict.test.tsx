/*
 * Renders template views against stubbed desktop methods and checks what a member reads and what
 * is sent when two versions of a template disagree. Each test hands the page a map from method
 * name to answer, then reads the visible text or the last draft that was saved. Two tests follow a
 * copy from the button to the callback with the id of the new branch; the last one opens a dialog
 * on a template with a conflict.
 */
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { LibraryCommand } from '../../../main/contracts/product-api/library/commands.ts';
import { after, click, control, refusal, showPage, type, value } from '../../testing/page.tsx';
import { ConflictNote } from './conflict.tsx';
import { StartWorkflow } from './make-dialog.tsx';
import { TaskTemplateEditor } from './task-template.tsx';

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
  // Only the two functions that the note calls on the store. Without a fault in the state the note
  // treats the template as changed, not as deleted.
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

test('what is written in a template that was deleted elsewhere can be kept as a new one', async () => {
  // The old branch refuses every save, the new one echoes the draft back, so a write to the wrong
  // branch cannot pass.
  const save = vi.fn(({ draft }: { readonly draft: typeof TASK }) =>
    draft.branchId === 'b1' ? refusal('forbidden') : value(draft),
  );
  let isDeleted = false;
  const onCopied = vi.fn<(branchId: string) => void>();
  await showPage(<TaskTemplateEditor branchId="b1" onCopied={onCopied} />, {
    'library.taskTemplate.load': ({ branchId }: { readonly branchId: string }) =>
      isDeleted && branchId === 'b1' ? refusal('forbidden') : value({ ...TASK, branchId }),
    'library.taskTemplate.save': save,
    'library.execute': ({ command }: { readonly command: LibraryCommand }) =>
      command.kind === 'create' ? value({ id: 'b2' }) : refusal('not_found'),
  });
  // Set only after the page is shown, because the editor needs one successful load before there is
  // a draft to rescue.
  isDeleted = true;
  await type('Title', 'Answer within a day');
  // The pause after which it is saved.
  await act(() => new Promise((resolve) => setTimeout(resolve, 900)));
  expect(document.querySelector('[role=alert]')?.textContent).toContain('deleted');
  await click('Keep mine as a copy');
  await after(() => undefined);
  expect(onCopied).toHaveBeenCalledWith('b2');
  // The new branch is created with the title from before the edit; this one comes from the draft
  // that is saved into it afterwards.
  expect(save.mock.lastCall?.[0].draft).toMatchObject({
    branchId: 'b2',
    title: 'Answer within a day (copy)',
  });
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
  // Both sides have moved on from "Returns": the cloud to "Refunds" at revision 2, this computer
  // to "Complaints", still based on revision 1.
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
