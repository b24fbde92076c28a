/*
 * Builds the argument list that starts the app server with Ostrel's own permission profile, tool
 * host and feature set. Settings are collected as overrides, those that do not apply become empty
 * values, and the rest are passed as `-c` pairs.
 */
import { codexIsolationArguments } from '../../process/environment.ts';
import type { PlanFilesystem, PlanTools } from '../runner.ts';

/** The command line names only this variable, so the token never shows in a process list. */
export const OSTREL_MCP_TOKEN_VARIABLE = 'OSTREL_PLAN_MCP_TOKEN';

const CODEX_DISABLED_FEATURES = [
  'apps',
  'plugins',
  'remote_plugin',
  'hooks',
  'browser_use',
  'browser_use_external',
  'browser_use_full_cdp_access',
  'computer_use',
  'code_mode_host',
  'image_generation',
  'in_app_browser',
  'skill_mcp_dependency_install',
  'tool_suggest',
  'daemon_auto_start',
];

export interface AppServerSetup {
  readonly tools: PlanTools | null;
  readonly filesystem: PlanFilesystem;
  /** Titles and compactions are read-only and get no network. */
  readonly mode: 'workspace' | 'read-only';
  readonly modelCatalog: string | null;
}

/** JSON strings are valid TOML strings. */
const quoted = (text: string) => JSON.stringify(text);

export function codexAppServerArguments({ tools, filesystem, mode, modelCatalog }: AppServerSetup): string[] {
  // The order of the three lists decides conflicts, because a later entry for the same path
  // replaces the earlier level: write beats read, and read beats deny. A path in both `deny` and
  // `read` is therefore readable.
  const access = new Map([
    ...filesystem.deny.map((path) => [path, 'none'] as const),
    ...filesystem.read.map((path) => [path, 'read'] as const),
    ...filesystem.write.map((path) => [path, 'write'] as const),
  ]);
  // Paths are quoted as keys, so a quote or brace in a name cannot end the table early.
  const rules = [...access].map(([path, level]) => `${quoted(path)}=${quoted(level)}`).join(',');
  const overrides = [
    modelCatalog && `model_catalog_json=${quoted(modelCatalog)}`,
    'default_permissions="ostrel"',
    `permissions.ostrel.extends=":${mode}"`,
    mode === 'workspace' && 'permissions.ostrel.network.enabled=true',
    rules && `permissions.ostrel.filesystem={${rules}}`,
    ...(tools
      ? [
          `mcp_servers.ostrel.url=${quoted(tools.url)}`,
          `mcp_servers.ostrel.bearer_token_env_var="${OSTREL_MCP_TOKEN_VARIABLE}"`,
          // The tool host asks for its own approvals.
          'mcp_servers.ostrel.default_tools_approval_mode="approve"',
          'mcp_servers.ostrel.omit_tools_from=["deferred"]',
        ]
      : []),
    (tools !== null || mode === 'read-only') && 'web_search="disabled"',
  ];
  // Null, false and empty overrides are dropped here, so no `-c` is left without a value.
  return [
    'app-server',
    ...codexIsolationArguments(),
    ...overrides.flatMap((override) => (override ? ['-c', override] : [])),
    ...CODEX_DISABLED_FEATURES.flatMap((feature) => ['--disable', feature]),
  ];
}
