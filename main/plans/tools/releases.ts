import { existsSync } from 'node:fs';
import path from 'node:path';
import type { PlanCliPlatform, PlanCliReleases } from '../../contracts/plans/releases.ts';
import type { ArtifactPlatform } from '../../engine/resources.ts';

/**
 * The one release of each tool that this runtime runs. Addresses, digests and signers are to be entered from the
 * vendors' published releases; a platform without an entry reads "unsupported".
 */
export const PLAN_CLI_RELEASES: PlanCliReleases = {
  'claude-code': { id: 'claude-code', version: '2.1.308', redirectHosts: [], signer: null, platforms: {} },
  codex: { id: 'codex', version: '0.165.0', redirectHosts: [], signer: null, platforms: {} },
};

/** The agent library of that Claude Code release. A build has to bring it along. */
export function claudeLibraryPath(artifactsDirectory: string): string {
  const { id, version } = PLAN_CLI_RELEASES['claude-code'];
  return path.join(artifactsDirectory, id, `v${version}`, 'library.mjs');
}

/** Without its library, Claude Code would be downloaded and then fail in every chat. */
export function runnableReleases(releases: PlanCliReleases, libraryPath: string): PlanCliReleases {
  if (existsSync(libraryPath)) return releases;
  return { ...releases, 'claude-code': { ...releases['claude-code'], platforms: {} } };
}

export function planCliPlatform(computer: ArtifactPlatform): PlanCliPlatform | undefined {
  if (computer === 'darwin-arm64') return computer;
  return computer === 'windows-x64' ? 'win32-x64' : undefined;
}
