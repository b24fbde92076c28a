import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import path from 'node:path';
import type { DiagnosticEvent } from '../../contracts/diagnostics/events.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';

const MIN_CAPACITY = 1024;

interface DiagnosticFileSink {
  (event: DiagnosticEvent): void;
  isWritable(): boolean;
}

/**
 * Writes events as lines into a file of bounded size, and keeps the one before it with ".1" added to its name.
 * It writes at once, so that the last line before a crash is there. A file that fails once is left alone.
 */
export function createBoundedDiagnosticFileSink(options: {
  readonly filePath: string;
  readonly maxBytes: number;
}): DiagnosticFileSink {
  const { maxBytes } = options;
  if (!Number.isSafeInteger(maxBytes) || maxBytes < MIN_CAPACITY) {
    throw new Error('Diagnostic file capacity must be at least 1024 bytes');
  }
  const file = path.resolve(options.filePath);
  let writable = true;
  let size = 0;
  let descriptor = -1;

  const attempt = (work: () => void) => {
    try {
      work();
    } catch {
      writable = false;
    }
  };

  const open = () => {
    descriptor = openSync(file, 'a', PRIVATE_FILE_MODE);
    ({ size } = fstatSync(descriptor));
  };

  attempt(() => {
    mkdirSync(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER_MODE });
    open();
  });

  const write = (event: DiagnosticEvent) => {
    if (!writable) return;
    attempt(() => {
      const line = serialize(event, maxBytes);
      if (size > 0 && size + line.byteLength > maxBytes) {
        closeSync(descriptor);
        renameSync(file, `${file}.1`);
        open();
      }
      writeSync(descriptor, line);
      size += line.byteLength;
    });
  };
  return Object.assign(write, { isWritable: () => writable });
}

function serialize(event: DiagnosticEvent, maxBytes: number): Buffer {
  const { runId, sequence, recordedAt, level, component, code, attributes } = event;
  const whole = toLine({ runId, sequence, recordedAt, level, component, code, attributes });
  return whole.byteLength <= maxBytes ? whole : toLine({ sequence, recordedAt, level, component, code });
}

function toLine(record: object): Buffer {
  return Buffer.from(`${JSON.stringify(record)}\n`);
}
