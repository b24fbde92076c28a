/*
 * Exercises configuration, guard and layout together on real folders. Most tests start from a
 * sealed runtime, change the disk by hand, and then check either the reason of the refusal or what
 * is left after a repair, a new configuration or a scrub. Permission bits matter throughout, so
 * the helper that changes a folder restores its sealed mode.
 */
import { chmod, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { never, scratchFolder, sealedRuntime } from '../testing/folders.ts';
import {
  materializeOpenCodeConfiguration,
  scrubOpenCodeConfiguration,
  verifyMaterializedOpenCodeConfiguration,
} from './configuration.ts';
import { sealGlobalDependencyInstallGuard, verifyGlobalDependencyInstallGuard } from './install-guard.ts';
import { prepareOpenCodePrivateRuntime } from './layout.ts';

/**
 * The full content of a finished folder: three guard entries and the configuration. It is in
 * sorted order because readdir promises none.
 */
const SEALED = ['.gitignore', 'node_modules', 'opencode.json', 'package-lock.json'];

/** Changes a sealed folder as an intruder would, and seals it again. */
async function tamper(folder: string, name: string, content: string, mode = 0o400): Promise<void> {
  const file = path.join(folder, name);
  await chmod(folder, 0o700);
  // Writing over the old file would fail on its read-only mode, and writeFile applies a mode only
  // to a file it creates.
  await rm(file, { force: true });
  await writeFile(file, content, { mode });
  // Without this the checks would stop at the folder's open mode and not reach the rule under
  // test.
  await chmod(folder, 0o500);
}

/**
 * An empty list means the first pass succeeded, and one reason means that a repair was needed and
 * worked. A failed repair rejects.
 */
async function repairs(runtime: string): Promise<string[]> {
  const reasons: string[] = [];
  await prepareOpenCodePrivateRuntime(runtime, never, (reason) => reasons.push(reason));
  return reasons;
}

// Each row is caught by a different step. Mode 0o600 leaves the write bit 0o200, so those rows
// fail before any content is compared. The additional opencode.jsonc makes 5 entries where 4 are
// expected. A replaced lock file keeps the count and the mode, so only its text gives it away, and
// index.js is found because node_modules must be empty.
test.each([
  ['config-changed', '', 'opencode.json', '{"a":2}', 0o400],
  ['config-not-sealed', '', 'opencode.json', '{"a":1}', 0o600],
  ['config-not-authoritative', '', 'opencode.jsonc', '{}', 0o400],
  ['guard-changed', '', 'package-lock.json', '{}', 0o400],
  ['guard-changed', 'node_modules', 'index.js', '', 0o400],
  ['guard-invalid', '', '.gitignore', '', 0o600],
])('a launch is refused with %s after a change of %s/%s', async (reason, below, name, content, mode) => {
  const { configuration } = await sealedRuntime();
  await tamper(path.join(configuration.directory, below), name, content, mode);
  await expect(verifyMaterializedOpenCodeConfiguration(configuration, never)).rejects.toMatchObject({
    reason,
  });
});

// The empty text has 0 bytes, the second lacks quotes around a value, and the third is valid JSON
// but an array.
test.each([
  ['config-size', ''],
  ['config-json', '{"token": secret}'],
  ['config-not-object', '[]'],
])('a configuration is refused with %s, and without its text', async (reason, text) => {
  const { layout } = await sealedRuntime();
  // Turns the rejection into a value to inspect. If the call succeeded, its result would have no
  // reason and the next check would fail.
  const error = await materializeOpenCodeConfiguration(layout, text, never).catch(
    (failure: unknown) => failure,
  );
  expect(error).toMatchObject({ reason });
  expect(error).not.toHaveProperty('cause');
});

test('a configuration with the tools of many connectors is taken', async () => {
  const { layout } = await sealedRuntime();
  // The text is plain ASCII, so its length equals its bytes: 3,145,728 for the string and 12 for
  // the JSON around it, well below the 64 MiB limit.
  const text = JSON.stringify({ tools: 'x'.repeat(3 * 1024 * 1024) });
  const { filePath } = await materializeOpenCodeConfiguration(layout, text, never);
  expect((await stat(filePath)).size).toBe(text.length);
});

test('what a crash leaves needs no repair, and the next configuration replaces it', async () => {
  const { layout } = await sealedRuntime();
  // The name has the prefix and suffix of an unfinished write, and the content is JSON cut off
  // after one character.
  await tamper(layout.configDirectory, '.ostrel-opencode-config-1.tmp', '{');
  await sealGlobalDependencyInstallGuard(layout);
  // No reason reported: preparation accepts the unfinished write and simply removes the global
  // guard.
  expect(await repairs(layout.runtimeDirectory)).toEqual([]);
  const { filePath } = await materializeOpenCodeConfiguration(layout, '{"b":1}', never);
  expect(await readFile(filePath, 'utf8')).toBe('{"b":1}');
  expect((await readdir(layout.configDirectory)).toSorted()).toEqual(SEALED);
});

test('a repair rebuilds the configuration folder and keeps the chats', async () => {
  const { layout } = await sealedRuntime();
  await writeFile(layout.databasePath, 'chats');
  // The name belongs to neither the guard nor a configuration, so 4 names remain where the guard
  // has 3.
  await tamper(layout.configDirectory, 'plugin.js', '');
  expect(await repairs(layout.runtimeDirectory)).toEqual(['guard-contaminated']);
  // The rebuilt folder stays empty until the next materialization lays the guard.
  expect(await readdir(layout.configDirectory)).toEqual([]);
  expect(await readFile(layout.databasePath, 'utf8')).toBe('chats');
});

// The empty name puts the link in place of the runtime folder itself, where the repair's own first
// check stops it. With `cache` the repair runs, and its second pass meets the link again.
test.each(['', 'cache'])(
  'a link in place of runtime/%s is refused, and nothing behind it is removed',
  async (name) => {
    const folder = await scratchFolder();
    const runtime = path.join(folder, 'runtime');
    // `config` is a name that a repair removes, so it would vanish if the repair went through the
    // link.
    await mkdir(path.join(folder, 'other/config'), { recursive: true });
    await mkdir(path.dirname(path.join(runtime, name)), { recursive: true });
    await symlink(path.join(folder, 'other'), path.join(runtime, name));
    await expect(repairs(runtime)).rejects.toMatchObject({ reason: 'runtime-non-directory' });
    expect(await readdir(path.join(folder, 'other'))).toEqual(['config']);
  },
);

test('an engine that has filled its global configuration folder is refused', async () => {
  const { layout } = await sealedRuntime();
  // Works without the recursive option because preparation keeps the parent folder and leaves no
  // global folder in it.
  await mkdir(layout.globalConfigDirectory);
  await writeFile(path.join(layout.globalConfigDirectory, 'package.json'), '{}');
  await expect(sealGlobalDependencyInstallGuard(layout)).rejects.toMatchObject({
    reason: 'global-config-early',
  });
});

test('a scrub leaves no configuration and no guard', async () => {
  const { layout } = await sealedRuntime();
  await sealGlobalDependencyInstallGuard(layout);
  await verifyGlobalDependencyInstallGuard(layout);
  await scrubOpenCodeConfiguration(layout);
  expect(await readdir(layout.configDirectory)).toEqual([]);
  // The parent folder itself survives the scrub, only without the engine's folder in it.
  expect(await readdir(path.dirname(layout.globalConfigDirectory))).toEqual([]);
  // The mask drops the file type bits, leaving the permissions to compare.
  expect((await stat(layout.configDirectory)).mode & 0o777).toBe(0o500);
});
