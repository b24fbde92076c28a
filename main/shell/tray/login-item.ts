import { access, mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { HostSystem, LoginEntry, LoginItemPort } from '../../../platform/ports.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { BACKGROUND_ARGUMENT } from '../lifecycle/single-instance.ts';

export interface LoginItemState {
  readonly available: boolean;
  readonly enabled: boolean;
  /** macOS holds the entry back until the member approves it in the system settings. */
  readonly requiresApproval: boolean;
}

export const UNAVAILABLE_LOGIN_ITEM: LoginItemState = Object.freeze({
  available: false,
  enabled: false,
  requiresApproval: false,
});

interface LoginItemOptions {
  readonly loginItem: LoginItemPort;
  readonly packaged: boolean;
  readonly platform: HostSystem;
  readonly applicationId: string;
  /** The program that Windows starts at login. */
  readonly executablePath: string;
  readonly enrollDefault?: boolean;
  readonly enrollmentStore: Pick<FileLoginItemEnrollmentStore, 'hasEnrolledDefault' | 'markDefaultEnrolled'>;
}

/** Opens the runtime at login: switched on once by default, from then on as the member wants it. */
export class RuntimeLoginItemController {
  readonly #options: LoginItemOptions;

  constructor(options: LoginItemOptions) {
    this.#options = options;
  }

  async initialize(): Promise<LoginItemState> {
    const { enrollDefault = true, enrollmentStore, packaged } = this.#options;
    if (packaged && enrollDefault && !(await enrollmentStore.hasEnrolledDefault())) {
      this.#write(true);
      await enrollmentStore.markDefaultEnrolled();
    }
    return this.read();
  }

  read(): LoginItemState {
    const { loginItem, packaged, platform } = this.#options;
    // A developer's build would enter itself into the developer's own session.
    if (!packaged) return UNAVAILABLE_LOGIN_ITEM;
    const { openAtLogin, status } = loginItem.read(this.#entry());
    const requiresApproval = platform === 'darwin' && status === 'requires-approval';
    return Object.freeze({ available: true, enabled: openAtLogin, requiresApproval });
  }

  setEnabled(enabled: boolean): LoginItemState {
    if (this.#options.packaged) this.#write(enabled);
    return this.read();
  }

  #write(openAtLogin: boolean): void {
    this.#options.loginItem.write(openAtLogin, this.#entry());
  }

  #entry(): LoginEntry | undefined {
    const { applicationId, executablePath, platform } = this.#options;
    if (platform !== 'win32') return undefined;
    return { name: applicationId, program: executablePath, arguments: [BACKGROUND_ARGUMENT] };
  }
}

/** Remembers that the default was applied, so that it never overrides the member's later choice. */
export class FileLoginItemEnrollmentStore {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  hasEnrolledDefault(): Promise<boolean> {
    return access(this.#file).then(() => true, unless('ENOENT', false));
  }

  async markDefaultEnrolled(): Promise<void> {
    await mkdir(path.dirname(this.#file), { recursive: true, mode: PRIVATE_FOLDER_MODE });
    await writeFile(this.#file, '1\n', { flag: 'wx', mode: PRIVATE_FILE_MODE }).catch(
      unless('EEXIST', undefined),
    );
  }
}

function unless<Value>(code: string, answer: Value): (error: unknown) => Value {
  return (error) => {
    if ((error as NodeJS.ErrnoException).code === code) return answer;
    throw error;
  };
}
