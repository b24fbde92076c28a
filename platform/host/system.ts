import { readFileSync } from 'node:fs';
import { release } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { once } from '../../main/support/once.ts';
import type { HostArchitecture, HostPort, HostSystem } from '../ports.ts';
import { readBootId } from './boot.ts';

/** What a Linux machine stands for: it shares macOS's paths, modes and signals, and that system's programs exist for arm64. */
const STANDIN = { system: 'darwin', architecture: 'arm64', version: '15.0' } as const;

interface SystemClaim {
  readonly system: HostSystem;
  readonly architecture: HostArchitecture;
  readonly version: string;
}

/** The one place that decides which system the runtime believes it runs on. */
export function claimSystem(packaged: boolean, environment: NodeJS.ProcessEnv): SystemClaim {
  const wish = packaged ? undefined : environment['OSTREL_HOST_STANDIN'];
  if (wish !== undefined && wish !== '') {
    const [system, architecture] = wish.split('-');
    if ((system !== 'darwin' && system !== 'win32') || (architecture !== 'arm64' && architecture !== 'x64')) {
      throw new Error(`OSTREL_HOST_STANDIN is "${wish}"; it must be darwin or win32, "-", and arm64 or x64.`);
    }
    return { system, architecture, version: system === 'darwin' ? STANDIN.version : '10.0.22631' };
  }
  if (process.platform === 'linux') return STANDIN;
  // Any other system passes through as it is; the start-up refuses it by name.
  return {
    system: process.platform as HostSystem,
    architecture: process.arch as HostArchitecture,
    version: process.platform === 'darwin' ? macVersion() : release(),
  };
}

function macVersion(): string {
  const facts = readFileSync('/System/Library/CoreServices/SystemVersion.plist', 'utf8');
  return /<key>ProductVersion<\/key>\s*<string>([\d.]+)</.exec(facts)?.[1] ?? '0';
}

/** The member's languages in order, from the settings that Linux programs read. */
export function languagesOf(environment: NodeJS.ProcessEnv): readonly string[] {
  const one = environment['LC_ALL'] || environment['LC_MESSAGES'] || environment['LANG'] || '';
  const named = [...(environment['LANGUAGE'] ?? '').split(':'), one]
    .map((name) => name.replace(/[.@].*$/, '').replaceAll('_', '-'))
    .filter((name) => /^[a-z]{2,3}(?:-[a-z0-9]{2,8})*$/i.test(name) && name.toLowerCase() !== 'posix');
  return named.length > 0 ? [...new Set(named)] : ['en-US'];
}

interface ApplicationFacts {
  readonly version: string;
  readonly packaged: boolean;
}

/** The packing step writes its own package file, so no setting of the environment can turn a build into the other kind. */
export function readApplicationFacts(application: string): ApplicationFacts {
  const facts = JSON.parse(readFileSync(path.join(application, 'package.json'), 'utf8'));
  return { version: String(facts.version), packaged: facts.packaged === true };
}

interface HostOptions {
  readonly facts: ApplicationFacts;
  readonly environment: NodeJS.ProcessEnv;
  /** The browser's version, known once it has answered. */
  readonly shellVersion: () => string;
  /** Set by the development port. */
  readonly scriptedLanguages: () => readonly string[] | null;
}

export function createHost(options: HostOptions): HostPort {
  const { facts, environment } = options;
  const claim = claimSystem(facts.packaged, environment);
  return {
    ...claim,
    native: { system: process.platform, architecture: process.arch },
    // Names the real system where another is claimed, so that no report about a fault misleads.
    release: process.platform === claim.system ? release() : `${process.platform}-${release()}`,
    packaged: facts.packaged,
    applicationVersion: facts.version,
    scriptRuntimeVersion: process.versions.node,
    get shellVersion() {
      return options.shellVersion();
    },
    bootId: once(readBootId),
    languages() {
      const scripted = options.scriptedLanguages();
      if (scripted !== null) return scripted;
      if (process.platform === 'linux') return languagesOf(environment);
      return [new Intl.DateTimeFormat().resolvedOptions().locale];
    },
    proxies: () => ({}),
  };
}
