/*
 * Keeps the files of one tool result within shared limits and turns what goes wrong into a value
 * that can stand in the result. `store` saves bytes or returns the earlier file with equal
 * content. `safely` runs such work and hands an error to `failure`, which also remembers the
 * envelope so that the whole result can be marked at the end. The counters and the map live as
 * long as the instance, so one instance belongs to one result.
 */
import {
  capabilityDiagnosticCause,
  CapabilityFailure,
  safeCapabilityFailure,
  type CapabilityFailureEnvelope,
} from '../../contracts/agents/failures.ts';
import type { SavedToolFile } from '../../contracts/agents/saved-tool-file.ts';
import { sha256 } from '../../support/digest.ts';
import { AttachmentFailure } from './failure.ts';
import { saveConnectorAttachment, type AttachmentContext } from './save.ts';
import { isMimeType, UNKNOWN_MIME_TYPE } from './types.ts';

const CONNECTOR_RESULT_MAX_FILES = 100;
const MAX_TOTAL_BYTES = 50 * 1024 * 1024;

/** The files of one tool result: each content saved once, all within the result's limits. */
export class ResultFiles {
  readonly execution: 'succeeded' | 'failed';
  readonly #context: AttachmentContext;
  readonly #saved = new Map<string, SavedToolFile>();
  #count = 0;
  #bytes = 0;
  #lastFailure: CapabilityFailureEnvelope | undefined;

  constructor(context: AttachmentContext, execution: ResultFiles['execution']) {
    this.#context = context;
    this.execution = execution;
  }

  get lastFailure(): CapabilityFailureEnvelope | undefined {
    return this.#lastFailure;
  }

  async store(bytes: Uint8Array, name: unknown, mimeType: unknown): Promise<SavedToolFile> {
    this.#context.signal.throwIfAborted();
    const digest = sha256(bytes);
    const known = this.#saved.get(digest);
    // Equal bytes get the first file back, with its first name and type, and use up none of the
    // limits.
    if (known) return known;
    // Counted before the save and not taken back, so a file that fails to save still uses one of
    // the 100 places.
    this.#count += 1;
    if (this.#count > CONNECTOR_RESULT_MAX_FILES || this.#bytes + bytes.length > MAX_TOTAL_BYTES) {
      throw new AttachmentFailure('attachment_limit');
    }
    this.#bytes += bytes.length;
    const file = await saveConnectorAttachment(
      this.#context,
      bytes,
      typeof name === 'string' ? name : undefined,
      isMimeType(mimeType) ? mimeType : UNKNOWN_MIME_TYPE,
    );
    this.#saved.set(digest, file);
    return file;
  }

  /** What `work` returns, or the failure to stand in its place. Only a cancellation rejects. */
  async safely(work: () => Promise<unknown>): Promise<unknown> {
    try {
      return await work();
    } catch (error) {
      // Once the signal has fired, its reason is thrown in place of the error, so a cancellation
      // is not reported as a damaged file.
      this.#context.signal.throwIfAborted();
      return this.failure(error);
    }
  }

  failure(error: unknown) {
    const envelope = safeCapabilityFailure(
      new CapabilityFailure('result_unavailable', {
        origin: 'connector_result',
        stage: 'connector_materialization',
        cause: error instanceof AttachmentFailure ? error.diagnosticCause : capabilityDiagnosticCause(error),
        execution: this.execution,
        resultAvailability: 'partial',
        recovery: 'do_not_replay',
      }),
    );
    this.#lastFailure = envelope;
    return { attachmentError: envelope.error.message, ...envelope };
  }
}
