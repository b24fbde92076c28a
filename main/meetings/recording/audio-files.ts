import { lstat, mkdir, open, readdir, rm, type FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { BYTES_PER_SAMPLE } from '../../contracts/media/wav.ts';
import { MEETING_SOURCES, type MeetingSource } from '../../contracts/meetings/records.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

// One headerless PCM file for each source. Sample n of both files is the same moment of the recording.

const MEETING_ID = /^[\w-]{1,64}$/;

/** One source of a meeting, as far as it was on disk when it was looked at. */
export interface MeetingAudioSource {
  readonly source: MeetingSource;
  readonly sampleCount: number;
  /** Returns fewer samples at the end of the file, and none past it. */
  read(startSample: number, sampleCount: number): Promise<Uint8Array>;
}

/** What a recording writes one source to. */
export interface MeetingAudioSink {
  /** Accepted so far, whether written or still queued. */
  readonly bytes: number;
  readonly failure: Error | null;
  append(pcm: Uint8Array): void;
  /** Resolves when all that was appended so far is written. Never rejects. */
  flushed(): Promise<void>;
  /** Rejects with the first failure. */
  close(): Promise<void>;
}

function meetingAudioDirectory(audioRoot: string, meetingId: string): string {
  if (!MEETING_ID.test(meetingId)) throw new TypeError('Invalid meeting id');
  return path.join(audioRoot, meetingId);
}

export function meetingAudioPath(audioRoot: string, meetingId: string, source: MeetingSource): string {
  return path.join(meetingAudioDirectory(audioRoot, meetingId), `${source}.pcm`);
}

export class MeetingAudioFileWriter implements MeetingAudioSink {
  readonly #file: FileHandle;
  readonly #writes = new SerialQueue();
  #bytes: number;
  #failure: Error | null = null;
  #isClosed = false;

  private constructor(file: FileHandle, bytes: number) {
    this.#file = file;
    this.#bytes = bytes;
  }

  /** Continues an existing file. */
  static async open(
    audioRoot: string,
    meetingId: string,
    source: MeetingSource,
  ): Promise<MeetingAudioFileWriter> {
    const folder = meetingAudioDirectory(audioRoot, meetingId);
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    if (!(await lstat(folder)).isDirectory()) throw new Error('Unsafe meeting audio directory');
    const name = meetingAudioPath(audioRoot, meetingId, source);
    const bytes = (await lstatIfPresent(name))?.size ?? 0;
    return new MeetingAudioFileWriter(await open(name, 'a', PRIVATE_FILE_MODE), bytes);
  }

  get bytes(): number {
    return this.#bytes;
  }

  get failure(): Error | null {
    return this.#failure;
  }

  append(pcm: Uint8Array): void {
    if (this.#isClosed) throw new Error('Meeting audio writer is closed');
    if (this.#failure) return;
    // The caller may reuse its buffer.
    const copy = new Uint8Array(pcm);
    this.#bytes += copy.byteLength;
    void this.#writes.run(async () => {
      try {
        // Writing on after a gap would shift the rest of the timeline.
        if (!this.#failure) await this.#file.appendFile(copy);
      } catch (error) {
        this.#failure = error instanceof Error ? error : new Error('Meeting audio write failed');
      }
    });
  }

  flushed(): Promise<void> {
    return this.#writes.idle();
  }

  async close(): Promise<void> {
    const wasClosed = this.#isClosed;
    this.#isClosed = true;
    await this.flushed();
    if (wasClosed) return;
    await this.#file.close();
    if (this.#failure) throw this.#failure;
  }
}

export async function deleteMeetingAudio(audioRoot: string, meetingId: string): Promise<void> {
  await rm(meetingAudioDirectory(audioRoot, meetingId), { recursive: true, force: true });
}

/** The ids of the meetings that have an audio folder. */
export async function listMeetingAudio(audioRoot: string): Promise<string[]> {
  if (!(await lstatIfPresent(audioRoot))) return [];
  const entries = await readdir(audioRoot, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory() && MEETING_ID.test(entry.name))
    .map(({ name }) => name);
}

/** "You" first, then "meeting". A missing file has no samples. */
export function readMeetingSources(audioRoot: string, meetingId: string): Promise<MeetingAudioSource[]> {
  return Promise.all(
    MEETING_SOURCES.map(async (source): Promise<MeetingAudioSource> => {
      const file = meetingAudioPath(audioRoot, meetingId, source);
      const bytes = (await lstatIfPresent(file))?.size ?? 0;
      return {
        source,
        sampleCount: Math.floor(bytes / BYTES_PER_SAMPLE),
        read: (startSample, sampleCount) => readMeetingPcm(file, startSample, sampleCount),
      };
    }),
  );
}

/** When audio of the meeting last reached the disk, in milliseconds; null without any file. */
export async function lastAudioWrite(audioRoot: string, meetingId: string): Promise<number | null> {
  const entries = await Promise.all(
    MEETING_SOURCES.map((source) => lstatIfPresent(meetingAudioPath(audioRoot, meetingId, source))),
  );
  const times = entries.flatMap((entry) => entry?.mtimeMs ?? []);
  return times.length > 0 ? Math.max(...times) : null;
}

async function readMeetingPcm(name: string, startSample: number, sampleCount: number): Promise<Uint8Array> {
  if (!(await lstatIfPresent(name))) return new Uint8Array();
  await using file = await open(name, 'r');
  const pcm = new Uint8Array(sampleCount * BYTES_PER_SAMPLE);
  const { bytesRead } = await file.read(pcm, 0, pcm.byteLength, startSample * BYTES_PER_SAMPLE);
  return pcm.subarray(0, bytesRead - (bytesRead % BYTES_PER_SAMPLE));
}
