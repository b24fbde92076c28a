/*
 * Runs the artifact build against a scratch folder and loads the agent scripts from it as the
 * runtime does. The steps build on one another: two builds at once, a damaged file that loading
 * must refuse, then a further build that must repair it and clear away only the old version.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, utimes, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { AGENT_SCRIPT_NAMES, loadAgentScripts } from '../main/engine/artifacts.ts';
import { resolveOpenCodeArtifactPlatform } from '../main/engine/resources.ts';
import { never, scratchFolder } from '../main/engine/testing/folders.ts';
import { buildArtifacts } from './artifacts.ts';

test('builds may run side by side, mend a changed file, and leave a running runtime its version', async () => {
  const folder = await scratchFolder();
  const location = {
    platform: resolveOpenCodeArtifactPlatform(process.platform, process.arch),
    manifestsDirectory: path.join(folder, 'manifests'),
    artifactsDirectory: path.join(folder, 'artifacts'),
  };
  // Both builds start on an empty folder, so they write the same files at the same time.
  await Promise.all([buildArtifacts(folder), buildArtifacts(folder)]);
  const scripts = await loadAgentScripts(location, never);

  const plugin = path.join(scripts, AGENT_SCRIPT_NAMES.plugin);
  // Installed files are read-only, so the test must first allow writing.
  await chmod(plugin, 0o700);
  await writeFile(plugin, 'export const server = async () => ({});');
  await expect(loadAgentScripts(location, never)).rejects.toThrow('did not match its immutable manifest');

  const [recent = '', old = ''] = ['recent', 'old'].map((name) => path.join(scripts, '..', name));
  await Promise.all([mkdir(recent), mkdir(old)]);
  // Sets the folder's time to 1970, far beyond the day for which superseded versions are kept. The
  // other folder has just been made and must stay.
  await utimes(old, 0, 0);
  await buildArtifacts(folder);
  await loadAgentScripts(location, never);
  expect([recent, old].map((version) => existsSync(version))).toEqual([true, false]);
});
