/*
 * Checks on real folders and links which places the tool policy opens, guards or leaves out, and
 * which plugin paths are refused. The folders are scratch ones, and the policy is computed anew
 * for each call, so a test can change the disk between two calls.
 */
import { mkdir, realpath, rm, symlink } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { scratchFolder } from '../testing/folders.ts';
import { requireTrustedPluginPath } from './configuration.ts';
import { engineToolPolicy } from './tool-policy.ts';
import type { ActivationContext } from './types.ts';

async function policyPlaces() {
  const userData = await scratchFolder();
  const workspace = path.join(userData, 'workspaces/default/acme');
  for (const folder of [workspace, path.join(userData, 'harness'), path.join(userData, 'private')]) {
    await mkdir(folder, { recursive: true });
  }
  const policy = async (homePath = '/home/ann') =>
    engineToolPolicy({
      runtimeRootDirectory: path.join(userData, 'harness/opencode'),
      runtimeDirectory: path.join(userData, 'harness/opencode/acme/ann'),
      homePath,
      ripgrepExecutable: '/app/rg',
      organizationId: 'acme',
      accountId: 'ann',
      approvedWorkspaceRoots: [await realpath(workspace)],
      applicationRoots: [],
      programDirectory: '/app',
      platform: 'linux-x64',
    });
  return { userData, workspace, policy };
}

test("of the data folder an agent may work only in its organization's workspace, and not through a link there", async () => {
  const { userData, workspace, policy } = await policyPlaces();
  const { protectedRoots, scratchRoots } = await policy();
  // The keychain folder is protected although the platform is Linux and nothing was created there.
  expect(protectedRoots).toEqual(expect.arrayContaining([userData, '/home/ann/Library/Keychains']));
  expect(scratchRoots).toContain(workspace);

  await rm(workspace, { recursive: true });
  // The target is now approved as well, so approval alone would let it in. It is left out because
  // the real path is not the expected one below the data folder.
  await symlink(path.join(userData, 'private'), workspace);
  expect(
    (await policy()).scratchRoots?.filter((root) => !root.includes('harness/opencode/acme/ann/')),
  ).toEqual([]);
});

test('what a startup file leads to is guarded before it exists, but for a device', async () => {
  const [{ policy }, home] = [await policyPlaces(), await realpath(await scratchFolder())];
  // A relative target counts from the link's own folder, so this one means "dotfiles/gone" in the
  // home, which was never created.
  await symlink('dotfiles/gone', path.join(home, '.bash_profile'));
  await symlink('/dev/null', path.join(home, '.zshrc'));
  const { readOnlyRoots, commandPlaces } = await policy(home);
  for (const places of [readOnlyRoots, commandPlaces?.startup]) {
    expect(places).toContain(path.join(home, 'dotfiles/gone'));
    expect(places).not.toContain('/dev/null');
  }
});

// In turn: the root itself, a path that leaves it through "..", a sibling that merely shares the
// first letters, and a relative path.
test.each(['/app', '/app/../home/plugin.js', '/application/plugin.js', 'plugin.js'])(
  '%s is not trusted as a plugin inside /app',
  (trustedPluginPath) => {
    const context = {
      trustedPluginPath,
      appPrivateReadExecuteRoots: ['/app'],
    } as unknown as ActivationContext;
    expect(() => requireTrustedPluginPath(context)).toThrow(
      expect.objectContaining({ code: 'governed-config-invalid' }),
    );
  },
);
