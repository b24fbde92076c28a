/*
 * Ties one pinned release to a `ManagedDownload` and reports "unsupported" where there is none.
 * That download exists only when the release has both an artifact for the platform and a signer.
 * Without it, reading, cancelling, removing and disposing still work and do nothing, while
 * `download` and `use` throw. The signature check is passed in as the download's last check, and
 * its failure comes back as the reason `signature`. An operation gets the executable's path
 * through `use`, after the leftovers have been dealt with.
 */
import type { PlanCliSnapshot } from '../../contracts/ipc/plan-view.ts';
import type { PlanCliPlatform, PlanCliRelease } from '../../contracts/plans/releases.ts';
import { ManagedDownload } from '../../support/managed-download/manager.ts';
import type { DownloadFetch } from '../../support/managed-download/transfer.ts';
import { raceSignal } from '../../support/wait.ts';
import { PlanCliUnavailableError } from '../errors.ts';
import type { PlanCliSignatureVerifier } from './signature.ts';

const EXECUTABLE_MODE = 0o755;
/**
 * A full set of the download's fields, so that a snapshot has the same shape with or without a
 * download behind it.
 */
const UNSUPPORTED = {
  revision: 0,
  state: 'unsupported',
  downloadedBytes: 0,
  totalBytes: 0,
  failure: 'unsupported',
  inUse: false,
} as const;

interface PlanCliManagerOptions {
  readonly root: string;
  readonly release: PlanCliRelease;
  readonly platform: PlanCliPlatform | undefined;
  readonly signal: AbortSignal;
  readonly verifySignature: PlanCliSignatureVerifier;
  /** Awaited before every use; never rejects. */
  readonly leftoversStopped: () => Promise<unknown>;
  readonly fetch?: DownloadFetch | undefined;
}

/**
 * A class of its own lets `failureOf` tell a refused signature from other errors of the download.
 */
class SignatureError extends Error {
  override readonly name = 'SignatureError';
}

/** Keeps the pinned release of one tool on this computer. */
export class PlanCliManager {
  readonly #options: PlanCliManagerOptions;
  /** Null where nothing is pinned for this computer. */
  readonly #download: ManagedDownload<'installing', 'signature'> | null;

  constructor(options: PlanCliManagerOptions) {
    this.#options = options;
    this.#download = createDownload(options);
  }

  snapshot(): PlanCliSnapshot {
    const { id, version } = this.#options.release;
    return { id, version, ...(this.#download?.snapshot() ?? UNSUPPORTED) };
  }

  subscribe(listener: () => void): void {
    this.#download?.subscribe(listener);
  }

  /**
   * The result of the download's own `status` is dropped and the snapshot built afterwards,
   * because only that one carries the tool's id and version.
   */
  async status(): Promise<PlanCliSnapshot> {
    await this.#download?.status();
    return this.snapshot();
  }

  async download(): Promise<void> {
    if (!this.#download) throw new PlanCliUnavailableError('Unsupported platform');
    await this.#download.download();
  }

  async cancel(): Promise<void> {
    await this.#download?.cancel();
  }

  async remove(): Promise<void> {
    await this.#download?.remove();
  }

  /** The only way to the executable. The tool cannot be removed while the operation runs. */
  async use<Value>(signal: AbortSignal, operation: (executable: string) => Promise<Value>): Promise<Value> {
    if (!this.#download) throw new PlanCliUnavailableError('Plan tool is not ready');
    return this.#download.use(signal, async (executable) => {
      // This wait happens inside the download's `use`, so the tool is already held against
      // removal, and the operation cannot start beside a leftover that is still being stopped.
      // Racing the caller's signal keeps an abort from having to sit the wait out.
      await raceSignal(this.#options.leftoversStopped(), signal);
      return operation(executable);
    });
  }

  async dispose(): Promise<void> {
    await this.#download?.dispose();
  }
}

function createDownload({ root, release, platform, signal, verifySignature, fetch }: PlanCliManagerOptions) {
  const { id, version, signer, redirectHosts } = release;
  const artifact = platform && release.platforms[platform];
  // A release with `platforms: {}` or `signer: null` ends here, so a tool whose signature could
  // not be checked is never downloaded.
  if (!artifact || !signer) return null;
  // Two sizes and digests are in play: `bytes` and `sha256` describe what is transferred in its
  // encoding, those under `binary` the executable that is installed.
  const { url, bytes, sha256, encoding, binary } = artifact;
  return new ManagedDownload<'installing', 'signature'>({
    noun: 'plan tool',
    title: 'Plan tool',
    root,
    folders: [id, version],
    file: { name: binary.fileName, bytes: binary.bytes, sha256: binary.sha256, mode: EXECUTABLE_MODE },
    download: {
      bytes,
      sha256,
      partialName: 'download.partial',
      // Parsed on demand, so a malformed address fails the download and not the construction of
      // the manager.
      url: () => new URL(url),
      redirectHosts,
      encoding,
      workingBytes: binary.bytes,
    },
    lastCheck: {
      state: 'installing',
      recordKey: 'signatureChecked',
      run: (executable, jobSignal) => verifySignature(executable, signer, platform, jobSignal),
      failed: (cause) => new SignatureError('Plan tool signature check failed', { cause }),
    },
    failureOf: (error) => (error instanceof SignatureError ? 'signature' : undefined),
    unavailable: (message) => new PlanCliUnavailableError(message),
    signal,
    fetch,
  });
}
