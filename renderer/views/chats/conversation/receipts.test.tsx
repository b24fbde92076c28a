/*
 * Checks that the card of a task finished by an agent tells a result that still needs attention
 * from one that is completed.
 */
import { expect, test } from 'vitest';
import type { TaskNavigationCard } from '../../../../main/contracts/chat/cards.ts';
import { NavigationProvider } from '../../../app/route.tsx';
import { showPage } from '../../../testing/page.tsx';
import { TaskCard } from './receipts.tsx';

test.each([
  ['needs_attention', 'Waits for review'],
  ['completed', 'Task finished'],
] as const)('a task that an agent has finished and is now "%s" says so', async (status, shown) => {
  const card = { taskId: 't1', title: 'Letter', executionType: 'agent_review', action: 'finished', status };
  await showPage(
    <NavigationProvider>
      <TaskCard card={card as unknown as TaskNavigationCard} />
    </NavigationProvider>,
    {},
  );
  // The first paragraph holds the facts; with no due date, just these two are joined.
  expect(document.querySelector('p')?.textContent).toBe(`${shown} · Agent, then review`);
});
