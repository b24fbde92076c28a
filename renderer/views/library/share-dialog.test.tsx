import { expect, test, vi } from 'vitest';
import { after, click, showPage, value } from '../../testing/page.tsx';
import type { Share } from './items.ts';
import { ShareDialog } from './share-dialog.tsx';

const JO = { id: 'jo', name: 'Jo', initials: 'J' };

test.each([
  ['workflow_template', 'Later changes don’t reach it'],
  ['task_template', 'Your later changes reach them too'],
  ['skill', 'Your later changes reach them too'],
] as const)('whoever shares a %s is told what becomes of later changes', async (componentType, expected) => {
  const item = { id: 'b1', title: 'Letter', componentType };
  await showPage(<ShareDialog item={item} onClose={() => undefined} />, {});
  expect(document.querySelector('[role=dialog]')?.textContent).toContain(expected);
});

test('a colleague who has not answered yet gets no second offer', async () => {
  const items: Partial<Share>[] = [];
  const execute = vi.fn(() => {
    const share = { id: 's1', branchId: 'b1', status: 'pending', revision: 1, recipient: JO } as const;
    items.push(share);
    return value(share);
  });
  const item = { id: 'b1', title: 'Letter', componentType: 'skill' } as const;
  await showPage(<ShareDialog item={item} onClose={() => undefined} />, {
    'library.sharesPage': () => value({ items: [...items], nextCursor: null }),
    'library.execute': execute,
    'people.search': () => value({ items: [JO] }),
    'people.resolve': () => value({ items: [JO] }),
  });
  for (const _time of ['first', 'second']) {
    await click('Share with');
    await after(() => undefined);
    await after(() => document.querySelector<HTMLElement>('[role=option]:last-of-type')?.click());
    await click('Share');
    await after(() => undefined);
  }
  expect(execute).toHaveBeenCalledTimes(1);
  expect(document.body.textContent).toContain('Not answered yet');
});
