/*
 * Provides the configuration text for both kinds of engine and the path check that a governed one
 * must pass first. The local text is fixed, while the governed one is handed to the governance
 * compiler along with the versions from the loaded artifact. A bad plugin path and a failed
 * compilation surface as the same error code, so callers cannot tell them apart by it.
 */
import path from 'node:path';
import {
  OPENCODE_PINNED_VERSION,
  OSTREL_METADATA_PLUGIN_FILE_NAME,
} from '../../contracts/agents/engine-names.ts';
import { compileGovernedOpenCodeConfiguration } from '../../governance/configuration.ts';
import type { CompileGovernedOpenCodeConfigurationRequest } from '../../governance/records.ts';
import { isInside } from '../../support/contained-path.ts';
import type { OpenCodeArtifactManifest } from '../artifacts/engine-manifest.ts';
import type { IsolationPlatform } from '../isolation/types.ts';
import { DesktopOpenCodeRuntimeError } from './failures.ts';
import type { ActivationContext } from './types.ts';

/** No plugin, provider, connector or skill, and every tool denied. */
export function localOpenCodeConfiguration(): string {
  const config = {
    autoupdate: false,
    formatter: false,
    lsp: false,
    share: 'disabled',
    plugin: [],
    permission: { '*': 'deny' },
    provider: {},
    mcp: {},
    skills: { paths: [] },
    experimental: { policies: [{ action: 'provider.use', resource: '*', effect: 'deny' }] },
  };
  return `${JSON.stringify(config, null, 2)}\n`;
}

/** The engine runs the plugin with its own rights, so it must be one of the application's files. */
export function requireTrustedPluginPath({
  trustedPluginPath: file,
  appPrivateReadExecuteRoots,
}: ActivationContext): string {
  // Applied to the roots as well as the file, so an unusable root is passed over and does not fail
  // the check. With roots plugins and /app/plugins, the file /app/plugins/a.js is accepted through
  // the second. An empty list of roots accepts nothing.
  const isUsable = (one: string) => path.isAbsolute(one) && !one.includes('\0');
  if (isUsable(file) && appPrivateReadExecuteRoots.some((root) => isUsable(root) && isInside(root, file))) {
    return path.resolve(file);
  }
  throw new DesktopOpenCodeRuntimeError('governed-config-invalid');
}

export function compileRuntimeConfiguration(
  request: Omit<CompileGovernedOpenCodeConfigurationRequest, 'compatibility' | 'trustedMetadataPluginPath'>,
  manifest: OpenCodeArtifactManifest,
  platform: IsolationPlatform,
) {
  try {
    // The request is spread first, so the fields set here win over anything of the same name in
    // it. The metadata plugin is looked for beside the trusted one: for /app/plugins/a.js the
    // folder is /app/plugins, so both files must be kept together.
    return compileGovernedOpenCodeConfiguration({
      ...request,
      trustedMetadataPluginPath: path.join(
        path.dirname(request.trustedPluginPath),
        OSTREL_METADATA_PLUGIN_FILE_NAME,
      ),
      compatibility: {
        cliVersion: manifest.opencode_version,
        sdkVersion: manifest.sdk_version,
        pluginVersion: OPENCODE_PINNED_VERSION,
        isolation: {
          hostSecurityModel: `${platform}-user-mode`,
          privateConfigDirectory: true,
          privateHomeDirectory: true,
          privateXdgDirectories: true,
          projectConfigDisabled: true,
          pureMode: false,
          workspaceConfigReadsBlocked: false,
        },
        externalPluginRequested: true,
      },
    });
  } catch {
    // Without its cause, which may quote the request and the capabilities in it.
    throw new DesktopOpenCodeRuntimeError('governed-config-invalid');
  }
}
