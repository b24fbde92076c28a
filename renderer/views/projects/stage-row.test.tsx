/*
 * Checks that the same count gets a plus sign in a final stage and none in another.
 */
import { expect, test } from 'vitest';
import type { BuildWorkflow } from '../../../main/contracts/boards/build-overview.ts';
import { showPage } from '../../testing/page.tsx';
import { StageRow } from './stage-row.tsx';

test('a stage with more finished items than are counted says so', async () => {
  // Zero for needsSomeone and failed keeps their badges, and so their numbers, out of the text
  // compared below.
  const stage = { icon: 'circle-check', color: 'green', count: 10, needsSomeone: 0, failed: 0 };
  const stages = [
    { ...stage, id: 's1', name: 'Tasting', final: false },
    { ...stage, id: 's2', name: 'Done', final: true },
  ];
  const workflow = { stages, routes: [] } as unknown as BuildWorkflow;
  await showPage(
    <StageRow workflow={workflow} mine={false} openStageId={undefined} onOpen={() => undefined} />,
    {},
  );
  const counts = Array.from(document.querySelectorAll('[data-stage]'), ({ textContent }) => textContent);
  // textContent includes visually hidden words, hence 'items' straight after the number.
  expect(counts).toEqual(['Tasting10 items', 'Done10+ items']);
});
