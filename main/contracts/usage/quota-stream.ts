/*
 * Takes apart a byte stream in which a provider's body travels between two quota snapshots.
 * FrameAssembler restores whole frames from chunks cut anywhere; data payloads then pass through
 * QuotaCompletionGate, while snapshots are parsed, checked against the first and handed to the
 * callback. Bytes that the gate holds back are yielded after the source has ended in the right
 * order, so a broken stream throws before its ending gets out.
 */
import { QuotaCompletionGate } from './completion-gate.ts';
import { UsageQuotaSnapshotSchema, type UsageQuotaSnapshot } from './quota.ts';

/** A gateway response cut into frames, with the member's quota before and after the provider's own bytes. */
export const QUOTA_STREAM_CONTENT_TYPE = 'application/vnd.ostrel.quota-stream';

const MAX_FRAME = 1_048_576;
const HEADER_BYTES = 5;
const DATA_FRAME = 0;
const SNAPSHOT_FRAME = 1;

/** Yields the provider's body and hands each quota snapshot to `onSnapshot` before reading on. */
export async function* unframeQuotaStream(
  source: ReadableStream<Uint8Array>,
  onSnapshot: (snapshot: UsageQuotaSnapshot) => void,
  contentType?: string | null,
): AsyncGenerator<Uint8Array, void, undefined> {
  const frames = new FrameAssembler();
  // Without an event stream's content type the gate holds the whole body, and nothing is yielded
  // until the source ends.
  const gate = new QuotaCompletionGate(contentType);
  let first: UsageQuotaSnapshot | undefined;
  let snapshots = 0;
  let endsWithSnapshot = false;
  const reader = source.getReader();
  try {
    for (let read = await reader.read(); !read.done; read = await reader.read()) {
      for (const { kind, payload } of frames.push(read.value)) {
        endsWithSnapshot = kind === SNAPSHOT_FRAME;
        if (kind === DATA_FRAME) {
          // Data belongs between the two snapshots: a count of 0 means it came too early, 2 that
          // it came too late.
          if (snapshots !== 1) throw new Error('invalid_quota_snapshot_sequence');
          yield* gate.push(payload);
          continue;
        }
        const snapshot = UsageQuotaSnapshotSchema.parse(JSON.parse(new TextDecoder().decode(payload)));
        // Checked before the callback runs, so a third snapshot or one that does not follow the
        // first never reaches the caller.
        if (snapshots === 2 || (first !== undefined && !follows(first, snapshot))) {
          throw new Error('invalid_quota_snapshot_sequence');
        }
        first ??= snapshot;
        snapshots += 1;
        onSnapshot(snapshot);
      }
    }
    // Must come before finish(), which would release the held ending even if the closing snapshot
    // were missing or a frame cut short.
    if (!frames.isEmpty || !endsWithSnapshot || snapshots !== 2) throw new Error('incomplete_quota_stream');
    const rest = gate.finish();
    if (rest.length > 0) yield rest;
  } finally {
    // Whoever stopped reading has no use for a failure to cancel, nor a reason to wait for it.
    reader.cancel().catch(() => {});
    // Comes after the cancel call, because a released reader can no longer cancel its stream.
    reader.releaseLock();
  }
}

/**
 * Equal revisions and windows pass. Windows are compared as instants, so 00:00+01:00 equals 23:00Z
 * of the day before.
 */
function follows(first: UsageQuotaSnapshot, next: UsageQuotaSnapshot): boolean {
  return (
    next.organizationId === first.organizationId &&
    next.userId === first.userId &&
    next.policyRevision >= first.policyRevision &&
    Date.parse(next.windowStart) >= Date.parse(first.windowStart)
  );
}

/** A frame: one byte for its kind, four for the payload's length, most significant first, then the payload. */
class FrameAssembler {
  readonly #header = new Uint8Array(HEADER_BYTES);
  #headerBytes = 0;
  #payload = new Uint8Array();
  #payloadBytes = 0;

  get isEmpty(): boolean {
    return this.#headerBytes === 0;
  }

  *push(chunk: Uint8Array): Generator<{ readonly kind: number; readonly payload: Uint8Array }> {
    let rest = chunk;
    while (rest.length > 0) {
      if (this.#headerBytes < HEADER_BYTES) {
        const part = rest.subarray(0, HEADER_BYTES - this.#headerBytes);
        this.#header.set(part, this.#headerBytes);
        this.#headerBytes += part.length;
        rest = rest.subarray(part.length);
        if (this.#headerBytes < HEADER_BYTES) return;
        // A new array for each frame, because the gate may keep views of earlier payloads.
        this.#payload = new Uint8Array(this.#announcedLength());
        this.#payloadBytes = 0;
      }
      const part = rest.subarray(0, this.#payload.length - this.#payloadBytes);
      this.#payload.set(part, this.#payloadBytes);
      this.#payloadBytes += part.length;
      rest = rest.subarray(part.length);
      // An empty payload passes here at once, so its frame is yielded without waiting for another
      // chunk.
      if (this.#payloadBytes < this.#payload.length) return;
      this.#headerBytes = 0;
      yield { kind: this.#header[0] ?? DATA_FRAME, payload: this.#payload };
    }
  }

  #announcedLength(): number {
    const header = new DataView(this.#header.buffer);
    // Skips the kind byte and reads big-endian, the default of DataView: 0, 0, 1, 0 gives 256.
    const length = header.getUint32(1);
    // Refuses the frame before memory is set aside for it. A length of exactly MAX_FRAME still
    // passes.
    if (header.getUint8(0) > SNAPSHOT_FRAME || length > MAX_FRAME) throw new Error('invalid_quota_frame');
    return length;
  }
}
