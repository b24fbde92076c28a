/*
 * Cuts a region out of a picture by running the Python helper in a child process. The interpreter
 * is asked for at each zoom, the helper's source goes in through stdin, and the file and region
 * are passed as arguments. One JSON object comes back on stdout, with the image in base64 or an
 * error text.
 */
import { z } from 'zod';
import { parseJson } from '../../contracts/values/json.ts';
import { OFFICE_HELPER } from '../../office/skill-packages.ts';
import { runProcess } from '../../support/child-process.ts';
import { bareEnvironment } from '../../support/windows-root.ts';

const RUN_HELPER = "import sys; exec(compile(sys.stdin.buffer.read(), 'ostrel_office.py', 'exec'))";
const ZOOM_DEADLINE_MS = 60_000;
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

const AnswerSchema = z.object({ data: z.string().optional(), error: z.string().optional() });

/** Returns a JPEG of the region: left, top, right and bottom as fractions. */
export type MediaZoom = (file: string, region: readonly number[], signal: AbortSignal) => Promise<Buffer>;

export function createMediaZoom(interpreter: () => Promise<string | null | undefined>): MediaZoom {
  return async (file, region, signal) => {
    const python = await interpreter();
    // The interpreter function gets no signal, so an abort during its wait is noticed here, before
    // a process starts.
    signal.throwIfAborted();
    if (!python) throw new Error("Zoom is unavailable: Ostrel's Python could not be prepared.");
    // `-I` keeps Python's environment variables and user packages out, and `-B` writes no
    // bytecode. The region [0, 0, 0.15, 1] travels as "0,0,0.15,1".
    const words = ['-I', '-B', '-c', RUN_HELPER, 'zoom', file, '--region', region.join(',')];
    const { code, stdout } = await runProcess(python, words, {
      env: bareEnvironment(),
      input: OFFICE_HELPER,
      timeoutMs: ZOOM_DEADLINE_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
      signal,
    });
    const answer = AnswerSchema.safeParse(parseJson(stdout.toString())).data;
    const { data, error = 'Zoom failed.' } = answer ?? {};
    // A non-zero exit code rejects even if data was printed. Without an error text in the answer,
    // the message is "Zoom failed."
    if (code !== 0 || data === undefined) throw new Error(error);
    return Buffer.from(data, 'base64');
  };
}
