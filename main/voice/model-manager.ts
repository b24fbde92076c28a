/*
 * Configures a managed download for the speech model and keeps that model installed in the
 * background. The file is pinned by size and digest, and a trial transcription serves as the last
 * check before it counts as ready. Marker errors thrown by the URL and the check are translated
 * into the two extra outcomes, which the keeper then reads to decide whether a second attempt
 * makes sense.
 */
import type { VoiceModel } from '../engine/artifacts.ts';
import { deadlineSignal, type Scheduler } from '../support/deadline.ts';
import { ManagedDownload, type DownloadOutcome } from '../support/managed-download/manager.ts';
import type { DownloadFetch } from '../support/managed-download/transfer.ts';
import { sleep } from '../support/wait.ts';

/**
 * Two minutes, in milliseconds.
 */
const RUNTIME_CHECK_TIMEOUT_MS = 120_000;
/**
 * Ten minutes, in milliseconds.
 */
export const VOICE_MODEL_RETRY_DELAY_MS = 600_000;

type VoiceModelFailure = 'runtime' | 'unconfigured';
export type VoiceModelManager = ManagedDownload<'loading', VoiceModelFailure>;

export class VoiceModelUnavailableError extends Error {
  override readonly name = 'VoiceModelUnavailableError';
  readonly outcome: DownloadOutcome<VoiceModelFailure>;

  constructor(message: string, outcome: DownloadOutcome<VoiceModelFailure>) {
    super(message);
    this.outcome = outcome;
  }
}

/**
 * These two classes carry no data; `failureOf` tells them apart with instanceof.
 */
class RuntimeCheckError extends Error {}
class UnconfiguredError extends Error {}

/** The model lies on the update feed's host, which must speak plain HTTPS. */
export function voiceModelOrigin(feedUrl: string | undefined): string | undefined {
  const url = URL.parse(feedUrl ?? '');
  if (url?.protocol !== 'https:' || url.username || url.password || url.search || url.hash) return undefined;
  return url.origin;
}

/**
 * The digest is part of the path, so models with different content never share an address.
 */
export function voiceModelPath({ id, sha256, fileName }: Omit<VoiceModel, 'bytes'>): string {
  return `/models/${id}/${sha256}/${fileName}`;
}

interface VoiceModelOptions {
  readonly root: string;
  readonly model: VoiceModel;
  readonly origin: string | undefined;
  /** Succeeds only if Whisper loads the model and transcribes. */
  readonly probe: (modelPath: string, signal: AbortSignal) => Promise<unknown>;
  readonly signal: AbortSignal;
  readonly fetch?: DownloadFetch;
}

export function createVoiceModelManager({
  model,
  origin,
  probe,
  ...options
}: VoiceModelOptions): VoiceModelManager {
  const { bytes, sha256, fileName } = model;
  return new ManagedDownload<'loading', VoiceModelFailure>({
    ...options,
    noun: 'model',
    title: 'Voice model',
    folders: [sha256],
    file: { name: fileName, bytes, sha256 },
    download: {
      bytes,
      sha256,
      partialName: `${fileName}.partial`,
      // Throws when a URL is asked for and not at creation, so a manager without an origin can
      // still be built and report its state.
      url() {
        if (origin === undefined) throw new UnconfiguredError('Model delivery is unconfigured');
        return new URL(voiceModelPath(model), origin);
      },
    },
    lastCheck: {
      state: 'loading',
      recordKey: 'runtimeChecked',
      // Stops at whichever comes first, the caller's abort or the deadline.
      async run(file, signal) {
        await probe(file, deadlineSignal(RUNTIME_CHECK_TIMEOUT_MS, [signal]));
      },
      failed: (cause) => new RuntimeCheckError('Speech recognition could not load', { cause }),
      pending: () => new RuntimeCheckError('Runtime check pending'),
    },
    failureOf(error) {
      if (error instanceof RuntimeCheckError) return 'runtime';
      // Undefined means that the error is neither of this module's two kinds.
      return error instanceof UnconfiguredError ? 'unconfigured' : undefined;
    },
    unavailable: (message, outcome) => new VoiceModelUnavailableError(message, outcome),
  });
}

interface KeeperOptions {
  readonly model: VoiceModelManager;
  readonly signal: AbortSignal;
  readonly onFailure: (attributes: { outcome: string; attempt: number }) => void;
  readonly scheduler?: Scheduler;
}

/** Downloads silently, and once more later unless somebody has acted on the model meanwhile. Never rejects. */
export async function keepVoiceModelInstalled({
  model,
  signal,
  onFailure,
  scheduler,
}: KeeperOptions): Promise<void> {
  // Resolves to true only when a later attempt is worthwhile, and turns each failed download into
  // a result instead of a rejection.
  const needsRetry = async (attempt: number) => {
    try {
      await model.download({ background: true });
      return false;
    } catch (error) {
      // Errors of another class and failures during shutdown end the keeping without a report.
      if (!(error instanceof VoiceModelUnavailableError) || signal.aborted) return false;
      const { outcome } = error;
      if (outcome === 'cancelled') return false;
      onFailure({ outcome, attempt });
      // A failure left in state 'error' is taken as already shown to the member and is not
      // retried, except for 'runtime'. A background 'download' failure whose state is not 'error'
      // gives false here, and so a retry.
      const memberSawIt = outcome !== 'runtime' && model.snapshot().state === 'error';
      return !memberSawIt && outcome !== 'unconfigured';
    }
  };
  if (!(await needsRetry(1))) return;
  // Noted after the first failure, so that the attempt's own changes do not count as somebody
  // acting.
  const { revision } = model.snapshot();
  // An aborted wait is swallowed, and the signal check on the next line ends the work.
  await sleep(VOICE_MODEL_RETRY_DELAY_MS, signal, scheduler).catch(() => undefined);
  // The second result is ignored, so there is no third attempt.
  if (!signal.aborted && model.snapshot().revision === revision) await needsRetry(2);
}
