/*
 * Drives the map dialog on a test page with stubbed calls. One test checks how the member's own
 * choices are merged into a newer saved list, the other that templates from every library page are
 * offered.
 */
import { expect, test } from 'vitest';
import type { BuildOverview } from '../../../main/contracts/boards/build-overview.ts';
import { click, control, showPage, value } from '../../testing/page.tsx';
import { EditMap } from './edit-map.tsx';

/**
 * Holds just the fields the dialog reads, hence the cast. Family ids equal the titles, so
 * expectations can be read by name.
 */
const map = (projectRevision: number, savedFamilyIds: readonly string[]) =>
  ({
    projectId: 'p1',
    projectRevision,
    savedFamilyIds,
    workflows: ['Orders', 'Returns', 'Hiring'].map((title) => ({ familyId: title, title })),
  }) as unknown as BuildOverview;

test('choosing a workflow for the map leaves what a colleague chose meanwhile', async () => {
  const saved: unknown[] = [];
  const dialog = (shown: BuildOverview) => <EditMap map={shown} onClose={() => undefined} />;
  // push returns the new length, which is never 0 here, so the stub goes on to answer with
  // value(null).
  const { show } = await showPage(dialog(map(1, ['Orders'])), {
    'projects.buildList.set': (list: unknown) => saved.push(list) && value(null),
  });
  await click('Returns');
  await click('Orders');
  // Revision 2 arrives with Hiring added. Orders was cleared and Returns ticked before, so Hiring
  // stays, Orders goes and Returns is appended.
  await show(dialog(map(2, ['Orders', 'Hiring'])));
  await click('Save');
  expect(saved).toEqual([{ projectId: 'p1', expectedRevision: 2, workflowFamilies: ['Hiring', 'Returns'] }]);
});

test('the map takes up a workflow from any page of the library', async () => {
  const template = (title: string) => ({ id: title, lineageRootId: title, title, entityIcon: 'box' });
  await showPage(<EditMap map={map(1, [])} onClose={() => undefined} />, {
    'library.list': ({ page }: { readonly page: { readonly cursor: string | null } }) =>
      page.cursor === null
        ? value({ items: [template('Onboarding')], nextCursor: 'later' })
        : value({ items: [template('Audits')], nextCursor: null }),
  });
  expect(control('Onboarding')).toBeDefined();
  expect(control('Audits')).toBeDefined();
});
