/*
 * Turns a bound launch specification into a supervised process. The specification is checked
 * against the rules of the given platform and against the digest that it carries, then its
 * program, arguments, environment and working directory are passed on unchanged. A failed check
 * starts nothing and rejects with one message that does not tell which rule was broken.
 */
import path from 'node:path';
import type { Readable } from 'node:stream';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { SupervisedProcess, type ProcessExit } from '../../support/child-process.ts';
import { calculateLaunchSha256 } from '../isolation/launch-digest.ts';
import type { IsolatedProcessSpecification, IsolationPlatform } from '../isolation/types.ts';
import { areEngineArguments } from './command-line.ts';
import { SidecarStartupError } from './errors.ts';

export interface SidecarProcess {
  /**
   * The pid can be missing, so readers must allow for undefined.
   */
  readonly child: { readonly pid?: number | undefined; readonly stdout: Readable; readonly stderr: Readable };
  readonly exited: Promise<ProcessExit>;
  /** Resolves when the whole tree was told, not when it has ended. */
  terminate(force: boolean): Promise<void>;
}

export interface SidecarLauncher {
  launch(specification: IsolatedProcessSpecification): Promise<SidecarProcess>;
}

/** Starts nothing but a launch that a lease has bound and nobody has changed since. */
export class ProcessSidecarLauncher implements SidecarLauncher {
  readonly #platform: IsolationPlatform;

  constructor(platform: IsolationPlatform) {
    this.#platform = platform;
  }

  async launch(specification: IsolatedProcessSpecification): Promise<SidecarProcess> {
    // No await stands between the check and the start, so other code cannot alter the
    // specification in the meantime.
    if (!this.#isBound(specification))
      throw new SidecarStartupError('OpenCode sidecar isolation is unavailable');
    return SupervisedProcess.start(specification.executablePath, specification.arguments, {
      env: specification.environment,
      cwd: specification.workingDirectory,
    });
  }

  #isBound(specification: IsolatedProcessSpecification): boolean {
    const { executablePath, workingDirectory, isolation } = specification;
    const isWindows = this.#platform === 'windows';
    // Path rules follow the given platform and not the host, so C:\engine\x.exe is judged the same
    // on either.
    const rules = isWindows ? path.win32 : path.posix;
    return (
      isolation.kind === `${this.#platform}-user-mode-supervised` &&
      // A network or device path could name a file that was never verified.
      (!isWindows || /^[a-z]:\\/i.test(executablePath)) &&
      rules.isAbsolute(executablePath) &&
      rules.isAbsolute(workingDirectory) &&
      areEngineArguments(specification.arguments) &&
      SHA256_HEX_PATTERN.test(isolation.executableSha256) &&
      calculateLaunchSha256(specification) === isolation.launchSha256
    );
  }
}
