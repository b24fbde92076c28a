/*
 * Covers the signature check, the choice of leftover processes and the filtering of releases, with
 * canned output in place of system commands, so nothing is really verified or killed. The leftover
 * tests still run the real parsing and selection, because just the command runner or the `stop`
 * port is replaced. The release test uses a real folder, since the code under test looks for a
 * file.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { testFolder } from '../../support/testing/folder.ts';
import { stopLeftoverPlanTools, systemLeftoverPorts } from './leftovers.ts';
import { claudeLibraryPath, PLAN_CLI_RELEASES, runnableReleases } from './releases.ts';
import { createPlanCliSignatureVerifier } from './signature.ts';

const SIGNER = { appleTeamId: 'TEAM000001', windowsSubject: 'Vendor Ltd' };
const never = new AbortController().signal;
/**
 * The signer's authority comes before the root's, as codesign prints them, and the mixed line
 * endings exercise both forms that the parser splits on.
 */
const details = (authority: string, team: string) =>
  `Authority=${authority}\r\nAuthority=Root\nTeamIdentifier=${team}`;

test.each([
  [details('Developer ID Application: Vendor (TEAM000001)', 'TEAM000001'), undefined],
  [
    details('Developer ID Application: Other (TEAM000002)', 'TEAM000002'),
    'Unexpected signing team: TEAM000002',
  ],
  [details('Development: Vendor (TEAM000001)', 'TEAM000001'), 'Binary is not signed with a Developer ID'],
  ['Signature=adhoc', 'Unexpected signing team: none'],
])('on macOS the signature %j gives %s', async (output, problem) => {
  const verify = createPlanCliSignatureVerifier({ codesign: async () => output });
  // Success resolves to undefined and a failure is turned into its message, so one comparison
  // serves both kinds of row.
  expect(await verify('/tool', SIGNER, 'darwin-arm64', never).catch(({ message }: Error) => message)).toBe(
    problem,
  );
});

test('a broken seal fails although the details name the right team, as does a problem on Windows', async () => {
  const verify = createPlanCliSignatureVerifier({
    // The details would pass, so the test fails if the result of the verifying call is ever
    // ignored.
    async codesign([verb]) {
      if (verb === '--verify') throw new Error('modified');
      return details('Developer ID Application: Vendor (TEAM000001)', 'TEAM000001');
    },
    windows: async ([subject]) => `Not by ${subject}`,
  });
  await expect(verify('/tool', SIGNER, 'darwin-arm64', never)).rejects.toThrow('modified');
  await expect(verify('/tool', SIGNER, 'win32-x64', never)).rejects.toThrow('Not by Vendor Ltd');
});

test('on Windows leftover tools are killed with their descendants, and nothing else', async () => {
  // Such high ids keep clear of the test's own process and its parent, which the selection leaves
  // out.
  const [tool, grandchild, child, older, neighbour] = [9_000_001, 9_000_002, 9_000_003, 9_000_004, 9_000_005];
  // The grandchild is listed before the child that leads to it. The tool's path differs from the
  // folder in case only. `older` names the tool as its parent but started at 50, before the tool's
  // 100, so that id must have been reused. The last row lies in the folder and is spared as the
  // parent of this process.
  const rows = [
    [grandchild, child, 300, ''],
    [tool, 1, 100, 'C:\\DATA\\Plan-Tools\\codex\\codex.exe'],
    [child, tool, 200, 'C:\\Windows\\cmd.exe'],
    [older, tool, 50, 'C:\\Editor.exe'],
    [neighbour, 1, 100, 'C:\\Data\\plan-tools-old\\codex.exe'],
    [process.ppid, 1, 100, 'C:\\Data\\plan-tools\\codex\\codex.exe'],
  ];
  const calls: string[] = [];
  // One stub answers both commands: `calls[0]` is the listing and `calls[1]` the kill, whose
  // output is not used.
  const ports = systemLeftoverPorts('win32', async (_, words) => {
    calls.push(words.join(' '));
    return rows.map((row) => row.join('\t')).join('\r\n');
  });
  expect(await stopLeftoverPlanTools('C:\\Data\\plan-tools', 'win32', ports)).toBe(3);
  // The order shows how the set grew: the tool by its path, then its child, then the grandchild.
  expect(calls[1]).toBe(`/F /PID ${tool} /PID ${child} /PID ${grandchild}`);
});

test('on macOS only a process whose own program lies in the folder is chosen', async () => {
  const listing =
    '   11     1 /My Data/plan-tools/codex/codex\n   12    11 /bin/sh\n13 1 /my data/plan-tools/x\n';
  const stopped: number[] = [];
  // Ids 11 to 13 become 9000011 to 9000013, while the parent id 1 stays. The shell is not chosen
  // despite its parent, as `ps` rows carry no start time, and the third path fails because case
  // counts here.
  await stopLeftoverPlanTools('/My Data/plan-tools', 'darwin', {
    ...systemLeftoverPorts('darwin', async () => listing.replaceAll(/\b1(\d)\b/g, '900001$1')),
    stop: async (pids) => void stopped.push(...pids),
  });
  expect(stopped).toEqual([9_000_011]);
});

test('Claude Code is offered only by a build that brings its library along', () => {
  const binary = { fileName: 'tool', bytes: 1, sha256: '' };
  const artifact = { url: 'https://x', bytes: 1, sha256: '', encoding: 'identity', binary } as const;
  // The pinned entries list no platforms, so both tools get an artifact here; otherwise neither
  // could be offered.
  const [claude, codex] = (['claude-code', 'codex'] as const).map((id) => {
    return { ...PLAN_CLI_RELEASES[id], platforms: { 'darwin-arm64': artifact } };
  });
  const library = claudeLibraryPath(testFolder());
  const offered = () =>
    Object.values(runnableReleases({ 'claude-code': claude!, codex: codex! }, library)).flatMap(
      ({ id, platforms }) => (platforms['darwin-arm64'] ? [id] : []),
    );
  expect(offered()).toEqual(['codex']);
  mkdirSync(path.dirname(library), { recursive: true });
  // An empty file will do, because only its existence is checked.
  writeFileSync(library, '');
  expect(offered()).toEqual(['claude-code', 'codex']);
});
