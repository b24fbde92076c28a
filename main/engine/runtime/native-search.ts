/*
 * Loads the packaged search tool and, once an engine runs, lets that engine search a throwaway
 * folder for a known marker. Trouble in loading or searching comes out as one error whose code the
 * activation failure mapping recognises.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { basicAuthorization } from '../../support/bearer.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeSealedTree } from '../../support/remove-tree.ts';
import { readBodyWithin } from '../../support/response-body.ts';
import type { ArtifactLocation } from '../artifacts/packaged.ts';
import { loadRipgrepRuntimeArtifact } from '../artifacts/ripgrep.ts';
import type { SidecarConnection } from '../process/supervisor.ts';

const MARKER = 'OSTREL_NATIVE_SEARCH_READY';
const PROBE_TIMEOUT_MS = 10_000;
const MAX_PROBE_BYTES = 32 * 1024;

class NativeToolReadinessError extends Error {
  override readonly name = 'NativeToolReadinessError';
  readonly code = 'native-search-unavailable';

  constructor(cause: unknown) {
    super('The packaged file-search tool is unavailable.', { cause });
  }
}

export async function prepareNativeSearch(location: ArtifactLocation, signal: AbortSignal): Promise<string> {
  try {
    return await loadRipgrepRuntimeArtifact(location, signal);
  } catch (error) {
    throw new NativeToolReadinessError(error);
  }
}

/** Proves with one search that the running engine can start the tool. */
export async function verifyNativeSearch(
  connection: SidecarConnection,
  home: string,
  signal: AbortSignal,
): Promise<void> {
  const parent = path.join(home, '.ostrel-tool-check');
  await mkdir(parent, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  // A fresh name for each check, so checks that overlap do not remove each other's files. The
  // parent folder stays.
  const directory = await mkdtemp(path.join(parent, 'search-'));
  try {
    await writeFile(path.join(directory, 'readiness.txt'), `${MARKER}\n`, { mode: PRIVATE_FILE_MODE });
    const query = new URLSearchParams({ directory, pattern: MARKER });
    // The folder and the marker travel as query parameters, and a redirect counts as a failure.
    // The deadline joins the caller's signal with ten seconds.
    const response = await fetch(new URL(`/find?${query.toString()}`, connection.endpoint), {
      headers: { authorization: basicAuthorization(connection.username, connection.password) },
      redirect: 'error',
      signal: deadlineSignal(PROBE_TIMEOUT_MS, [signal]),
    });
    const body = await readBodyWithin(response, MAX_PROBE_BYTES);
    const matches: unknown = response.ok && body && JSON.parse(new TextDecoder().decode(body));
    // A failed status or a missing body leaves no array, and an empty array lacks the marker, so
    // both fail. The marker may stand anywhere in the answer, which keeps the check independent of
    // its exact shape.
    if (!Array.isArray(matches) || !JSON.stringify(matches).includes(MARKER)) {
      throw new Error(`The test search found nothing (status ${response.status}).`);
    }
  } catch (error) {
    throw new NativeToolReadinessError(error);
  } finally {
    // A folder that something still holds open costs nobody the engine.
    await removeSealedTree(directory).catch(() => undefined);
  }
}
