import process from 'node:process';
import { z } from 'zod';
import { OFFICE_HELPER } from '../../office/skill-packages.ts';
import { runProcess } from '../../support/child-process.ts';

const RUN_HELPER = "import sys; exec(compile(sys.stdin.buffer.read(), 'ostrel_office.py', 'exec'))";
const ZOOM_DEADLINE_MS = 60_000;
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

const AnswerSchema = z.object({ data: z.string().optional(), error: z.string().optional() });

/** Returns a JPEG of the region: left, top, right and bottom as fractions. */
export type MediaZoom = (file: string, region: readonly number[], signal: AbortSignal) => Promise<Buffer>;

export function createMediaZoom(interpreter: () => Promise<string | null | undefined>): MediaZoom {
  return async (file, region, signal) => {
    const python = await interpreter();
    signal.throwIfAborted();
    if (!python) throw new Error("Zoom is unavailable: Ostrel's Python could not be prepared.");
    const words = ['-I', '-B', '-c', RUN_HELPER, 'zoom', file, '--region', region.join(',')];
    const { SystemRoot } = process.env;
    const { code, stdout } = await runProcess(python, words, {
      env: SystemRoot === undefined ? {} : { SystemRoot },
      input: OFFICE_HELPER,
      timeoutMs: ZOOM_DEADLINE_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
      signal,
    });
    const { data, error = 'Zoom failed.' } = readAnswer(stdout);
    if (code !== 0 || data === undefined) throw new Error(error);
    return Buffer.from(data, 'base64');
  };
}

function readAnswer(output: Buffer): z.infer<typeof AnswerSchema> {
  try {
    return AnswerSchema.parse(JSON.parse(output.toString()));
  } catch {
    return {};
  }
}
