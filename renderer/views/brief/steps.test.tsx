/*
 * Checks that the welcome counts five steps when at least one plan can be set up, and four when
 * its plan step is left out.
 */
import { expect, test } from 'vitest';
import { showPage } from '../../testing/page.tsx';
import Steps from './steps.tsx';

const plan = (permitted: boolean, state: string) => ({
  id: 'codex',
  permitted,
  tool: { state },
  auth: { state: 'signed-out' },
});

// The first case mixes an unsupported plan with one that can be downloaded: a single usable plan
// is enough.
test.each([
  ['can be set up', [plan(true, 'unsupported'), plan(true, 'not-downloaded')], 5],
  ['run on another computer only', [plan(true, 'unsupported')], 4],
  ['are not offered by the organization', [plan(false, 'not-downloaded')], 4],
])('the welcome with plans that %s', async (_case, providers, steps) => {
  await showPage(<Steps briefs={['welcome']} onClose={() => undefined} />, {
    'plans.load': () => ({ providers }),
  });
  expect(document.body.textContent).toContain(`Step 1 of ${steps}`);
});
