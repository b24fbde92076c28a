/*
 * Formats the texts that the helper shows and waits for its answer. The wait joins three sources,
 * the session folder, the child process and the caller's signal, in one promise that the first of
 * them settles.
 */
import type { ChildProcess } from 'node:child_process';
import { watch } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { SESSION_FILES } from '../helper-protocol.ts';

const MAX_TEXT_CHARACTERS = 200;

/**
 * A child ended by a signal has no exit code, so both fields are checked.
 */
export function hasExited(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

/** One "key=value" line for each text that cannot break that form. */
export function formatHelperText(texts: Readonly<Record<string, string>>): string {
  return Object.entries(texts)
    .filter(([key]) => /^[A-Za-z]{1,32}$/.test(key))
    .filter(
      ([, value]) => value.trim() !== '' && value.length <= MAX_TEXT_CHARACTERS && !/\p{Cc}/u.test(value),
    )
    .map(([key, value]) => `${key}=${value}\n`)
    .join('');
}

/** Resolves when the helper says that its window is shown; rejects when it ends or the signal aborts first. */
export async function waitForHelper(
  session: string,
  helper: ChildProcess,
  signal: AbortSignal,
): Promise<void> {
  const outcome = Promise.withResolvers<void>();
  const fail = () => outcome.reject(new Error('Update window could not open'));
  const look = async () => {
    const answer = await readFile(path.join(session, SESSION_FILES.ready), 'utf8').catch(() => null);
    if (answer === 'ready') outcome.resolve();
  };
  const over = new AbortController();
  helper.on('error', fail).on('exit', fail);
  signal.addEventListener('abort', fail, { signal: over.signal });
  try {
    // Watching starts before the first look, so an answer written in between is not missed. An
    // exit or abort from before the listeners were added raises no event, hence the check below.
    watch(session, { signal: over.signal }, () => void look()).on('error', fail);
    if (signal.aborted || hasExited(helper)) fail();
    else void look();
  } catch {
    fail();
  }
  try {
    await outcome.promise;
  } finally {
    over.abort();
    helper.off('error', fail).off('exit', fail);
  }
}
