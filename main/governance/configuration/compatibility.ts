/*
 * Checks the engine's versions and its isolation against what the policy relies on, and reports
 * each failed check by name. It does not throw; the caller decides what a blocker means.
 */
import { OPENCODE_PINNED_VERSION } from '../../contracts/agents/engine-names.ts';
import type { OpenCodeCompatibilityInput } from '../records/compile-request.ts';

/** Whether this engine, started this way, can be held to the policy. */
export function assessOpenCodeCompatibility(input: OpenCodeCompatibilityInput) {
  const { isolation, externalPluginRequested } = input;
  // Pure mode and the plugin request must be opposites: with a plugin requested pure mode has to
  // be off, and without one it has to be on.
  const isIsolated =
    isolation.privateConfigDirectory &&
    isolation.privateHomeDirectory &&
    isolation.privateXdgDirectories &&
    isolation.projectConfigDisabled &&
    // In pure mode the engine loads no plugin.
    isolation.pureMode !== externalPluginRequested;
  // Each pair is a blocker and whether its check passed. The last one demands blocked workspace
  // reads under 'macos-sandbox' alone.
  const checks = [
    ['cli_version_mismatch', input.cliVersion === OPENCODE_PINNED_VERSION],
    ['sdk_version_mismatch', input.sdkVersion === OPENCODE_PINNED_VERSION],
    ['plugin_version_mismatch', input.pluginVersion === OPENCODE_PINNED_VERSION],
    ['runtime_isolation_incomplete', isIsolated],
    [
      'project_configuration_bypass',
      isolation.hostSecurityModel !== 'macos-sandbox' || isolation.workspaceConfigReadsBlocked,
    ],
  ] as const;
  const blockers = checks.filter(([, passed]) => !passed).map(([blocker]) => blocker);
  return {
    governedProductionSupported: blockers.length === 0,
    pinnedVersion: OPENCODE_PINNED_VERSION,
    gatewayMode: externalPluginRequested ? 'trusted_native_plugin' : 'authoritative_config',
    blockers,
    requiredFutureCapability: null,
  } as const;
}
