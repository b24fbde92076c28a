import type { AgentDataBrokerLimits, RecordReference } from '../../contracts/agents/data-broker.ts';
import type { BrokerSearchMatch } from '../../contracts/agents/data-queries.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ProjectionManifest } from '../../local-data/projection.ts';

export interface SourceOptions {
  readonly ripgrepExecutablePath: string;
  readonly limits: AgentDataBrokerLimits;
}

export interface SnapshotPin {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly snapshotRevision: string;
  readonly signal?: AbortSignal | undefined;
}

export interface SnapshotQuery {
  readonly scope: LocalDataScope;
  readonly manifest: ProjectionManifest;
  readonly signal: AbortSignal;
}

export interface SearchTerms {
  readonly pattern: string;
  readonly ignoreCase: boolean;
  readonly fixedStrings: boolean;
  /** Null for every type. */
  readonly objectType: string | null;
}

export interface Listing {
  readonly records: RecordReference[];
  readonly truncated: boolean;
}

export interface SearchResult {
  readonly matches: BrokerSearchMatch[];
  readonly truncated: boolean;
  /** There was more text than one search reads. */
  readonly partlySearched?: true;
}

/** Where the broker gets records from. Fails with `AgentDataBrokerError`; any other failure counts as "internal". */
export interface AgentProjectionSource {
  /** The snapshot with exactly this generation and revision. */
  loadSnapshot(pin: SnapshotPin): Promise<ProjectionManifest>;
  listDocuments(query: SnapshotQuery, objectType: string | null): Promise<Listing>;
  /** Null when the snapshot does not hold this revision of the record. */
  readDocument(query: SnapshotQuery, reference: RecordReference): Promise<string | null>;
  search(query: SnapshotQuery, terms: SearchTerms): Promise<SearchResult>;
}

export function referenceOf({ logicalUri, objectType, id, revision }: RecordReference): RecordReference {
  return { logicalUri, objectType, id, revision };
}
