/*
 * Checks that the dialog sorts one mixed list of paths into two sections, for a folder path with
 * slashes and one with backslashes.
 */
import { expect, test } from 'vitest';
import { click, showPage, value } from '../../testing/page.tsx';
import { CopyNotices } from './copy-notices.tsx';

test.each(['/home/mara/Ostrel/.cloud-copies/1/2.3', String.raw`C:\Users\Mara\Ostrel\.cloud-copies\1\2.3`])(
  'the folder of an earlier copy (%s) is not listed among the deleted files',
  async (folder) => {
    // The ids must be those of the signed-in account, or the notice would be dropped without a
    // toast.
    const notice = {
      userId: 'me',
      organizationId: 'o1',
      projectId: 'p1',
      projectName: 'Fair',
      sideBySide: [],
      notSent: [folder, 'Docs/plan.txt'],
      failed: [],
    };
    // The live subscription stays silent, so the notice can only come from the missed ones.
    await showPage(
      <CopyNotices />,
      {},
      { onProjectCopyNotice: () => () => undefined, missedCopyNotices: async () => value([notice]) as never },
    );
    await click('Show files');
    const sections = Array.from(document.querySelectorAll('section'), (section) => [
      section.querySelector('h2')?.textContent,
      section.querySelector('ul')?.textContent,
    ]);
    expect(sections).toEqual([
      ['From an earlier copy', folder],
      ['Deleted only on this computer', 'Docs/plan.txt'],
    ]);
  },
);
