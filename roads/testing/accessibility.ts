import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { expect } from 'vitest';
import type { PageDriver } from '../../platform/testing/driver.ts';
import { ROOT } from '../../tooling/tool.ts';

const PATIENCE = { timeout: 20_000 };
/** Contrast measured halfway through a fade is wrong. Spinners never finish. */
const ANIMATIONS_ENDED = `Promise.allSettled(document.getAnimations()
  .filter(({ effect, playState }) => playState === 'running' && effect.getTiming().iterations !== Infinity)
  .map(({ finished }) => finished))`;

/** Defines `axe` in the page, until it reloads. */
export async function loadAxe(page: PageDriver): Promise<void> {
  if (await page.evaluate(`'axe' in globalThis`)) return;
  await page.evaluate(await readFile(path.join(ROOT, 'node_modules/axe-core/axe.min.js'), 'utf8'));
}

/** Fails with the rule and the element of every violation that axe-core finds on the current screen. */
export async function expectAccessible(page: PageDriver): Promise<void> {
  await loadAxe(page);
  const violations = `${ANIMATIONS_ENDED}.then(() => axe.run())
    .then(({ violations }) => violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => id + ': ' + html)))`;
  await expect.poll(() => page.evaluate(violations), PATIENCE).toEqual([]);
}
