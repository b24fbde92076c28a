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

export function planCliPlatform(computer: ArtifactPlatform): PlanCliPlatform | undefined {
  if (computer === 'darwin-arm64') return computer;
  return computer === 'windows-x64' ? 'win32-x64' : undefined;
}
