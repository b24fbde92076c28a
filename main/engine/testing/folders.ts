/*
 * Gives engine tests real folders to work in: a temporary one that is removed when the test
 * finishes and, built on it, a prepared runtime with a small JSON configuration.
 */
import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { removeSealedTree } from '../../support/remove-tree.ts';
import { materializeOpenCodeConfiguration } from '../private-files/configuration.ts';
import { prepareOpenCodePrivateRuntime } from '../private-files/layout.ts';

/**
 * Its controller is not kept, so nothing can abort it.
 */
export const never = new AbortController().signal;

export async function scratchFolder(): Promise<string> {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-engine-')));
  // Registers with the running test, so call this only from inside one.
  onTestFinished(() => removeSealedTree(folder));
  return folder;
}

/** A private runtime folder with a sealed configuration in it. */
export async function sealedRuntime() {
  const folder = await scratchFolder();
  const layout = await prepareOpenCodePrivateRuntime(path.join(folder, 'runtime'), never, () => undefined);
  return { folder, layout, configuration: await materializeOpenCodeConfiguration(layout, '{"a":1}', never) };
}
