import path from 'node:path';
import { areEngineArguments } from '../process/command-line.ts';
import { privateFolderEnvironment } from '../process/environment.ts';
import { calculateLaunchSha256 } from './launch-digest.ts';
import type {
  IsolatedProcessSpecification,
  IsolationPlatform,
  OpenCodeIsolationLease,
  OpenCodeIsolationRequest,
  SidecarLaunchSpecification,
} from './types.ts';

const MAX_ENVIRONMENT_ENTRIES = 64;

/** With one of these the engine would reach a model past the gateway, or run under another configuration. */
const FORBIDDEN_VARIABLES = new Set([
  ...[
    'ANTHROPIC',
    'CEREBRAS',
    'COHERE',
    'DEEPINFRA',
    'DEEPSEEK',
    'EXA',
    'GEMINI',
    'GOOGLE',
    'GOOGLE_GENERATIVE_AI',
    'GROQ',
    'MISTRAL',
    'OPENAI',
    'OPENROUTER',
    'PARALLEL',
    'PERPLEXITY',
    'TOGETHERAI',
    'TOGETHER',
    'VERCEL',
    'XAI',
  ].map((provider) => `${provider}_API_KEY`),
  'OPENCODE_AUTH_CONTENT',
  'OPENCODE_CONFIG',
  'OPENCODE_CONFIG_CONTENT',
]);

type UserModeIsolationPolicy = Pick<
  OpenCodeIsolationRequest,
  | 'executablePath'
  | 'executableSha256'
  | 'runtimeDirectory'
  | 'workingDirectory'
  | 'configurationDirectory'
  | 'databasePath'
>;

class OpenCodeIsolationLeaseError extends Error {
  override readonly name = 'OpenCodeIsolationLeaseError';
  readonly code = 'opencode-isolation-lease-invalid';

  constructor() {
    super('The governed OpenCode isolation lease is not launchable.');
  }
}

export function samePath(left: string, right: string, platform: IsolationPlatform): boolean {
  const normal = (file: string) =>
    platform === 'windows' ? path.win32.resolve(file).toLowerCase() : path.resolve(file);
  return normal(left) === normal(right);
}

export class UserModeIsolationLease implements OpenCodeIsolationLease {
  readonly platform: IsolationPlatform;
  readonly #policy: UserModeIsolationPolicy;
  #spent = false;

  constructor(policy: UserModeIsolationPolicy, platform: IsolationPlatform) {
    this.#policy = policy;
    this.platform = platform;
  }

  consume(launch: SidecarLaunchSpecification): IsolatedProcessSpecification {
    const wasSpent = this.#spent;
    this.#spent = true;
    if (wasSpent || !this.#admits(launch)) throw new OpenCodeIsolationLeaseError();
    return Object.freeze({
      executablePath: launch.executablePath,
      workingDirectory: launch.workingDirectory,
      arguments: Object.freeze([...launch.arguments]),
      environment: Object.freeze({ ...launch.environment }),
      isolation: Object.freeze({
        kind: `${this.platform}-user-mode-supervised`,
        executableSha256: this.#policy.executableSha256,
        launchSha256: calculateLaunchSha256(launch),
      }),
    });
  }

  revoke(): void {
    this.#spent = true;
  }

  release(): void {
    this.#spent = true;
  }

  #admits(launch: SidecarLaunchSpecification): boolean {
    const policy = this.#policy;
    const { environment } = launch;
    const variables = Object.entries(environment);
    const expectedPaths = Object.entries({
      ...privateFolderEnvironment(policy.runtimeDirectory),
      OPENCODE_CONFIG_DIR: policy.configurationDirectory,
      OPENCODE_DB: policy.databasePath,
    });
    const isAt = (given: string | undefined, expected: string) =>
      given !== undefined && samePath(given, expected, this.platform);
    return (
      isAt(launch.executablePath, policy.executablePath) &&
      isAt(launch.workingDirectory, policy.workingDirectory) &&
      areEngineArguments(launch.arguments) &&
      expectedPaths.every(([name, expected]) => isAt(environment[name], expected)) &&
      environment['OPENCODE_DISABLE_PROJECT_CONFIG'] === '1' &&
      variables.length <= MAX_ENVIRONMENT_ENTRIES &&
      variables.every(
        ([name, value]) =>
          /^[A-Za-z_]\w*$/.test(name) && !FORBIDDEN_VARIABLES.has(name) && !value.includes('\0'),
      )
    );
  }
}
