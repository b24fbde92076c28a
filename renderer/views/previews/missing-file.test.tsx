/*
 * Checks that a missing task file shows the given children when the project's folder is available,
 * and the notice about this computer when it is not.
 */
import { expect, test } from 'vitest';
import { showPage, value } from '../../testing/page.tsx';
import { MissingTaskFile } from './missing-file.tsx';

test.each([
  [true, 'Moved or deleted'],
  [false, '“Fair” isn’t on this computer'],
])("a task's file is missing, its project's folder is here: %s", async (available, shown) => {
  // The workspace and the listing share one label, so the test does not settle which of them the
  // notice quotes.
  const project = { id: 'p1', kind: 'shared', workspace: { label: 'Fair', sharedId: 's1' } };
  await showPage(
    <MissingTaskFile taskId="t1" onChanged={() => undefined}>
      Moved or deleted
    </MissingTaskFile>,
    {
      'tasks.load': () => value({ id: 't1', projectId: 'p1' }),
      'projects.list': () => value([project]),
      'projects.files': () => value({ available, folderLabel: 'Fair', entries: [] }),
    },
  );
  expect(document.body.textContent).toContain(shown);
});
