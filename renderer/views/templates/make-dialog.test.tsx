import { expect, test, vi } from 'vitest';
import { click, control, refusal, showPage } from '../../testing/page.tsx';
import { MakeTask, StartWorkflow } from './make-dialog.tsx';

test.each([
  ['task', MakeTask, 'library.taskTemplate.load'],
  ['workflow', StartWorkflow, 'library.workflowTemplate.load'],
])('a %s whose template cannot be read says so, and tries again', async (_kind, Make, load) => {
  const read = vi.fn(() => refusal('unavailable'));
  await showPage(<Make branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    [load]: read,
    'library.workflowTemplate.localLoad': () => ({ ok: true, value: null }),
  });
  expect(control('Close')).toBeTruthy();
  await click('Try again');
  expect(read).toHaveBeenCalledTimes(2);
});
