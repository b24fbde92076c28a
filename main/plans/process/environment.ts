import path from 'node:path';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { wordSet } from '../../contracts/values/text.ts';
import type { HostSystem } from '../../../platform/ports.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

/** Nothing else reaches a tool: an API key in the member's environment would bill another account than the plan. */
const PASSED_THROUGH = wordSet(
  `PATH HOME SHELL USER LOGNAME USERNAME LANG LC_ALL LC_CTYPE LC_MESSAGES TMPDIR TMP TEMP
  SYSTEMROOT SYSTEMDRIVE WINDIR COMSPEC PATHEXT APPDATA LOCALAPPDATA USERPROFILE HOMEDRIVE HOMEPATH
  PROGRAMDATA PROGRAMFILES PROGRAMFILES(X86)
  HTTP_PROXY HTTPS_PROXY NO_PROXY ALL_PROXY NODE_EXTRA_CA_CERTS SSL_CERT_FILE SSL_CERT_DIR`,
);

interface PlanCliEnvironmentOptions {
  readonly id: PlanCliId;
  readonly configDirectory: string;
  readonly ambient: Environment;
  readonly gitBashPath?: string | undefined;
  /** By default the real system, on which the tool runs. */
  readonly platform?: HostSystem | undefined;
}

export function planCliEnvironment(options: PlanCliEnvironmentOptions): Record<string, string> {
  const {
    id,
    configDirectory,
    ambient,
    gitBashPath,
    platform = path.sep === '\\' ? 'win32' : 'darwin',
  } = options;
  const environment: Record<string, string> = {};
  for (const [name, value] of Object.entries(ambient)) {
    if (value !== undefined && PASSED_THROUGH.has(name.toUpperCase())) environment[name] = value;
  }
  if (id === 'codex') return { ...environment, CODEX_HOME: configDirectory };
  if (platform === 'win32') withWindowsPowerShell(environment);
  return {
    ...environment,
    CLAUDE_CONFIG_DIR: configDirectory,
    DISABLE_AUTOUPDATER: '1',
    CLAUDE_CODE_ENABLE_TASKS: 'false',
    CLAUDE_CODE_MAX_MCP_DESCRIPTION_LENGTH: '32768',
    API_TIMEOUT_MS: '120000',
    ...(gitBashPath !== undefined && { CLAUDE_CODE_GIT_BASH_PATH: gitBashPath }),
  };
}

/** Keeps the sign-in in the configuration folder, not in the system's key store, which all members here share. */
export function codexIsolationArguments(): string[] {
  return ['-c', 'cli_auth_credentials_store="file"'];
}

/** How this environment spells a variable; Windows ignores letter case. */
export function environmentKey(environment: Environment, name: string): string | undefined {
  return Object.keys(environment).find((key) => key.toUpperCase() === name.toUpperCase());
}

/** The first value that is not empty, whatever the letter case of its name. */
export function environmentValue(environment: Environment, name: string): string | undefined {
  return Object.entries(environment).find(
    ([key, value]) => value && key.toUpperCase() === name.toUpperCase(),
  )?.[1];
}

function withWindowsPowerShell(environment: Record<string, string>): void {
  const key = environmentKey(environment, 'PATH') ?? 'Path';
  const system = path.win32.join(environmentValue(environment, 'SYSTEMROOT') ?? 'C:\\Windows', 'System32');
  const entries = (environment[key] ?? '').split(';').filter(Boolean);
  const comparable = (entry: string) => entry.replace(/[\\/]+$/, '').toLowerCase();
  const present = new Set(entries.map(comparable));
  const missing = [path.win32.join(system, 'WindowsPowerShell', 'v1.0'), system].filter(
    (folder) => !present.has(comparable(folder)),
  );
  if (missing.length > 0) environment[key] = [...entries, ...missing].join(';');
}
