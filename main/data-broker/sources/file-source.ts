/*
 * Reads a projection from its published folder and answers listings, reads and searches from it.
 * The caller first loads the manifest for a pinned generation and revision, then passes it back
 * with every query, so the source keeps no snapshot of its own. Listings need the manifest alone.
 * Reads and searches go to disk through one path that checks the folders, bounds the size and
 * compares the digest, and a shared wrapper turns disk failures into broker errors.
 */
import { lstat } from 'node:fs/promises';
import {
  AgentDataBrokerError,
  throwIfCancelled,
  type RecordReference,
} from '../../contracts/agents/data-broker.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { organizationDirectories } from '../../local-data/locations.ts';
import {
  parseProjectionManifest,
  type ProjectionEntry,
  type ProjectionManifest,
} from '../../local-data/projection.ts';
import { sha256 } from '../../support/digest.ts';
import { isMissing } from '../../support/missing-file.ts';
import { readSteadyFile } from '../../support/steady-file.ts';
import { resolveContainedPath } from '../../support/storage-path.ts';
import { collectMatches, type MatchedLine } from '../search/matches.ts';
import { searchWithRipgrep } from '../search/ripgrep.ts';
import {
  referenceOf,
  type AgentProjectionSource,
  type Listing,
  type SearchResult,
  type SearchTerms,
  type SnapshotPin,
  type SnapshotQuery,
  type SourceOptions,
} from './source.ts';

/**
 * Bounds the read before anything is parsed; the number of entries has a limit of its own in the
 * options.
 */
const MAX_MANIFEST_BYTES = 64 * 1024 * 1024;

interface FileSourceOptions extends SourceOptions {
  readonly projectionRoot: string;
}

/** Serves a projection that was published as files. It trusts nothing on disk: no link is followed, and each file must match the manifest. */
export class FileAgentProjectionSource implements AgentProjectionSource {
  readonly #options: FileSourceOptions;

  constructor(options: FileSourceOptions) {
    this.#options = options;
  }

  /**
   * The generation picks the folder, yet the manifest inside must also name that generation and
   * the pinned revision. A folder that holds another snapshot therefore fails with
   * "integrity_failed" and is never served.
   */
  loadSnapshot({ scope, generationId, snapshotRevision, signal }: SnapshotPin): Promise<ProjectionManifest> {
    return fromDisk(signal, async () => {
      const folder = await this.#checkedFolder(scope, generationId);
      const bytes = await readSteadyFile(
        resolveContainedPath(folder, 'manifest.json'),
        MAX_MANIFEST_BYTES,
        signal,
      );
      // When the read yields no bytes, parsing is skipped and the comparison below fails, which
      // ends in the same error as a mismatch.
      const manifest =
        bytes &&
        parseProjectionManifest(bytes.toString(), scope, this.#options.limits.maximumManifestEntries);
      if (manifest?.generationId === generationId && manifest.snapshotRevision === snapshotRevision)
        return manifest;
      throw new AgentDataBrokerError('integrity_failed');
    });
  }

  /**
   * Works from the manifest without touching the disk. With a limit of 2, three entries give two
   * records and truncated set; exactly two give both records and truncated unset.
   */
  async listDocuments({ manifest }: SnapshotQuery, objectType: string | null): Promise<Listing> {
    const { maximumListResults } = this.#options.limits;
    const entries = entriesOf(manifest, objectType);
    return {
      records: entries.slice(0, maximumListResults).map(referenceOf),
      truncated: entries.length > maximumListResults,
    };
  }

  /**
   * Looks the record up by its logicalUri alone. Null means that the manifest has no such entry;
   * an entry whose file fails its checks throws instead.
   */
  async readDocument(query: SnapshotQuery, { logicalUri }: RecordReference): Promise<string | null> {
    const entry = query.manifest.entries.find((one) => one.logicalUri === logicalUri);
    return entry ? this.#readEntry(query, entry) : null;
  }

  /**
   * Ripgrep only points to files and line numbers. The text of a match comes from reading the file
   * again and checking its digest, so a file changed on disk makes the search fail instead of
   * supplying altered lines.
   */
  async search(query: SnapshotQuery, terms: SearchTerms): Promise<SearchResult> {
    const { scope, manifest, signal } = query;
    const { ripgrepExecutablePath, limits } = this.#options;
    // Serves twice: it tells ripgrep which files belong to the search, and it leads from a
    // reported path back to its entry.
    const files = new Map(entriesOf(manifest, terms.objectType).map((entry) => [entry.relativePath, entry]));
    // Without candidates there is no folder check and no ripgrep run.
    if (files.size === 0) return { matches: [], truncated: false };
    // For the type "task" the search folder is "records/task"; for null it is "records".
    const below = terms.objectType === null ? ['records'] : ['records', terms.objectType];
    const found = await searchWithRipgrep({
      ...terms,
      executablePath: ripgrepExecutablePath,
      workingDirectory: await fromDisk(signal, () =>
        this.#checkedFolder(scope, manifest.generationId, below),
      ),
      target: { folder: below.join('/'), files },
      limits,
      signal,
    });
    const lines: MatchedLine[] = [];
    // Grouping by file means that a file with many hits is read and hashed once.
    for (const [relativePath, locations] of Map.groupBy(found.matches, (match) => match.relativePath)) {
      const entry = files.get(relativePath);
      if (!entry) continue;
      const document = { ...entry, content: await this.#readEntry(query, entry) };
      lines.push(...locations.map(({ lineNumber }) => ({ document, lineNumber })));
    }
    const result = collectMatches(lines, limits);
    // Either step may have dropped matches: ripgrep at its own limits, or the collecting of lines
    // afterwards.
    return { matches: result.matches, truncated: found.truncated || result.truncated };
  }

  /**
   * The size check uses the manifest's figure and comes before any disk access, so an oversized
   * document costs nothing to refuse.
   */
  async #readEntry({ scope, manifest, signal }: SnapshotQuery, entry: ProjectionEntry): Promise<string> {
    if (entry.byteSize > this.#options.limits.maximumReadBytes)
      throw new AgentDataBrokerError('resource_exhausted');
    return fromDisk(signal, async () => {
      // For "records/task/x" the folders "records" and "records/task" are checked, then the file
      // is resolved from the generation's folder with all three segments.
      const segments = entry.relativePath.split('/');
      const folder = await this.#checkedFolder(scope, manifest.generationId, segments.slice(0, -1));
      // The size in the manifest is also the read limit. The digest then decides whether the bytes
      // are the published ones.
      const bytes = await readSteadyFile(resolveContainedPath(folder, ...segments), entry.byteSize, signal);
      if (bytes && sha256(bytes) === entry.sha256) return bytes.toString();
      throw new AgentDataBrokerError('integrity_failed');
    });
  }

  /** Returns the generation's folder, once every folder from the root down to `below` has proved a real one. */
  async #checkedFolder(
    scope: LocalDataScope,
    generationId: string,
    below: readonly string[] = [],
  ): Promise<string> {
    const { directories, directoryPath } = organizationDirectories(this.#options.projectionRoot, scope);
    const segments = ['generations', generationId, ...below];
    // Builds the growing prefixes of the path: "generations", then the generation's folder, then
    // one more level for each segment of `below`.
    const deeper = segments.map((_, index) =>
      resolveContainedPath(directoryPath, ...segments.slice(0, index + 1)),
    );
    for (const folder of [...directories, ...deeper]) {
      // lstat describes a link itself and not its target, so a link that leads to a folder is
      // refused here. Parents are checked before their children.
      if (!(await lstat(folder)).isDirectory()) throw new AgentDataBrokerError('integrity_failed');
    }
    // Stays at the generation's folder even when deeper ones were checked, because the manifest's
    // relative paths start there.
    return resolveContainedPath(directoryPath, 'generations', generationId);
  }
}

function entriesOf({ entries }: ProjectionManifest, objectType: string | null): readonly ProjectionEntry[] {
  return entries.filter((entry) => objectType === null || entry.objectType === objectType);
}

/**
 * Cancellation is checked again after a failure, so that an aborted read is reported as cancelled
 * and not as a damaged file. Broker errors pass through unchanged. Of the rest, a missing file
 * becomes "unavailable" and anything else "integrity_failed", with the cause attached.
 */
async function fromDisk<Value>(signal: AbortSignal | undefined, read: () => Promise<Value>): Promise<Value> {
  throwIfCancelled(signal);
  try {
    return await read();
  } catch (cause) {
    throwIfCancelled(signal);
    if (cause instanceof AgentDataBrokerError) throw cause;
    throw new AgentDataBrokerError(isMissing(cause) ? 'unavailable' : 'integrity_failed', { cause });
  }
}
