/*
 * Runs the actual helper under the system's Python, so the argument format, the JSON answer and
 * the error path are tested together rather than against a mock.
 */
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { loadImage } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { SYSTEM_PYTHON } from '../../../tooling/system-packages.mjs';
import { pictureOf } from '../../media/testing/documents.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { createMediaZoom } from './zoom.ts';

test("a region comes back enlarged, and a refusal in the helper's words", async () => {
  const { signal } = new AbortController();
  const zoom = createMediaZoom(async () => SYSTEM_PYTHON);
  const file = path.join(testFolder(), 'label.png');
  await writeFile(file, pictureOf('Small print'));
  // The strip spans 0.15 of the width and the full height. A result twice as high as wide
  // therefore fits a picture whose height is 0.3 of its width.
  const { width, height } = await loadImage(await zoom(file, [0, 0, 0.15, 1], signal));
  expect(height).toBeGreaterThan(1000);
  expect(height / width).toBeCloseTo(2);
  // Each number lies within 0 to 1, but left 1 is beyond right 0, so the order alone causes the
  // refusal.
  await expect(zoom(file, [1, 0, 0, 1], signal)).rejects.toThrow('The region must be four fractions');
});
