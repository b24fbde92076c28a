/*
 * Makes, writes and reads the two JSON records behind a projection: the manifest that lists a
 * generation's documents and the pointer that names the generation in force. Written documents
 * pass through createProjectionManifest and serializeProjectionManifest, and the digest of that
 * text goes into the pointer. The parsers treat their input as unknown, rebuild it from the
 * expected fields and check it against the scope and its own hashes. Manifests over the cache are
 * made apart from this, with no entries and no files.
 */
import { canonicalJson, compareKeys } from '../../support/canonical-json.ts';
import {
  assertCanonicalTimestamp,
  assertLocalDataScope,
  assertNamespace,
  assertOpaqueId,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isPlainRecord, isWholeNumberWithin, type PlainRecord } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import type { CacheGeneration } from '../cache/records.ts';
import { localDataScopeKey } from '../scope/keys.ts';
import { projectionLogicalUri } from '../../contracts/agents/data-broker.ts';
import type { ProjectionEntry } from './documents.ts';

const PROJECTION_MANIFEST_SCHEMA_VERSION = 1;

const MAXIMUM_MANIFEST_BYTES = 67_108_864;
const MAXIMUM_POINTER_BYTES = 2_048;
/**
 * Neither character class contains a slash, and the type has to start with a letter, so a matching
 * path has exactly three parts and can't contain a .. step.
 */
const RELATIVE_PATH_PATTERN = /^records\/[a-z][a-z0-9._-]*\/[0-9a-f]{64}\.txt$/;

/** What agents may read: a frozen view of one published generation. */
export interface ProjectionManifest {
  readonly schemaVersion: typeof PROJECTION_MANIFEST_SCHEMA_VERSION;
  readonly generationId: string;
  readonly cacheGenerationId: string;
  readonly scopeKey: string;
  readonly organizationId: string;
  /** Changes with the content, and only with it. */
  readonly snapshotRevision: string;
  readonly createdAt: string;
  readonly entries: readonly ProjectionEntry[];
}

/** Names the projection generation that readers follow, and the digest that its manifest must have. */
interface ActiveProjectionPointer {
  readonly generationId: string;
  readonly manifestSha256: string;
  readonly snapshotRevision: string;
}

/** The view of a generation whose documents are made from the cache when they are asked for. */
export function createCacheProjectionManifest(
  scope: LocalDataScope,
  generation: CacheGeneration,
): ProjectionManifest {
  const scopeKey = localDataScopeKey(scope);
  // Both scopes are compared by their keys, and a generation that isn't active is refused in the
  // same way.
  if (localDataScopeKey(generation.scope) !== scopeKey || generation.state !== 'active') {
    throw new TypeError('SQLite projection scope is unavailable.');
  }
  // Encoding the parts as a JSON array keeps their borders: "a", "bc" and "ab", "c" give different
  // texts. A new dataRevision changes the hash, and with it the generation ID built from it.
  const identity = ['sqlite-projection-v1', scopeKey, generation.id, generation.dataRevision];
  const snapshotRevision = sha256(JSON.stringify(identity));
  // The empty entries don't mean that there are no documents, only that none are listed. The
  // creation time stands in when the generation has no activation time.
  return {
    schemaVersion: PROJECTION_MANIFEST_SCHEMA_VERSION,
    generationId: `sqlite-${snapshotRevision}`,
    cacheGenerationId: generation.id,
    scopeKey,
    organizationId: scope.organizationId.toLowerCase(),
    snapshotRevision,
    createdAt: generation.activatedAt ?? generation.createdAt,
    entries: [],
  };
}

/** Names a generation of written documents. The same documents give the same manifest, in whatever order they come. */
export function createProjectionManifest(input: {
  readonly scope: LocalDataScope;
  readonly generationId: string;
  readonly cacheGenerationId: string;
  readonly createdAt: string;
  readonly documents: readonly ProjectionEntry[];
}): ProjectionManifest {
  const { scope, generationId, cacheGenerationId, createdAt, documents } = input;
  assertLocalDataScope(scope);
  assertOpaqueId(generationId, 'generationId');
  assertOpaqueId(cacheGenerationId, 'cacheGenerationId');
  assertCanonicalTimestamp(createdAt, 'createdAt');
  // Copies the seven fields by name, so that other properties on the objects passed in don't reach
  // the file. Sorting matters beyond looks, because computeSnapshotRevision depends on the order.
  const entries = documents
    .map(({ logicalUri, objectType, id, revision, relativePath, byteSize, sha256: digest }) => {
      return { logicalUri, objectType, id, revision, relativePath, byteSize, sha256: digest };
    })
    .toSorted((left, right) => compareKeys(left.logicalUri, right.logicalUri));
  return {
    schemaVersion: PROJECTION_MANIFEST_SCHEMA_VERSION,
    generationId,
    cacheGenerationId,
    scopeKey: localDataScopeKey(scope),
    organizationId: scope.organizationId.toLowerCase(),
    snapshotRevision: computeSnapshotRevision(entries),
    createdAt,
    entries,
  };
}

/**
 * An entry has seven keys and the manifest itself eight, so 100 entries hold 708 keys against a
 * limit of 820. Two more fields per entry would outgrow the formula from 13 entries on, with 125
 * keys against 124.
 */
export function serializeProjectionManifest(manifest: ProjectionManifest): string {
  const { json } = canonicalJson(manifest, {
    maximumBytes: MAXIMUM_MANIFEST_BYTES,
    maximumDepth: 8,
    maximumKeys: Math.max(100, manifest.entries.length * 8 + 20),
  });
  return `${json}\n`;
}

/**
 * Expects the text exactly as stored, with its final line break. Text that was serialized in
 * another way would give another digest.
 */
export function projectionManifestSha256(text: string): string {
  return sha256(text);
}

/** Reads a manifest from disk, where anything may have happened to it. */
export function parseProjectionManifest(
  text: string,
  scope: LocalDataScope,
  maximumEntries: number,
): ProjectionManifest {
  // Measured before JSON.parse, so that oversized text is never turned into objects.
  if (Buffer.byteLength(text) > MAXIMUM_MANIFEST_BYTES) {
    throw new RangeError('Projection manifest exceeds its byte bound.');
  }
  const value: unknown = JSON.parse(text);
  if (!isPlainRecord(value) || value['schemaVersion'] !== PROJECTION_MANIFEST_SCHEMA_VERSION) {
    throw new TypeError('Projection manifest schema version is invalid.');
  }
  // Only the known fields are taken over, so extra ones in the file don't reach callers.
  const manifest = {
    schemaVersion: PROJECTION_MANIFEST_SCHEMA_VERSION,
    generationId: textField(value, 'generationId'),
    cacheGenerationId: textField(value, 'cacheGenerationId'),
    scopeKey: textField(value, 'scopeKey'),
    organizationId: textField(value, 'organizationId'),
    snapshotRevision: textField(value, 'snapshotRevision'),
    createdAt: textField(value, 'createdAt'),
  } as const;
  assertOpaqueId(manifest.generationId, 'generationId');
  assertOpaqueId(manifest.cacheGenerationId, 'cacheGenerationId');
  assertCanonicalTimestamp(manifest.createdAt, 'createdAt');
  // Ties the manifest to the scope that asked, so one copied from another organization's folder is
  // refused. The revision is checked only for its form here, and for its value once the entries
  // are read.
  const isOwn =
    manifest.scopeKey === localDataScopeKey(scope) &&
    manifest.organizationId === scope.organizationId.toLowerCase() &&
    SHA256_HEX_PATTERN.test(manifest.snapshotRevision);
  if (!isOwn) throw new TypeError('Projection manifest scope or snapshot revision is invalid.');
  const { entries: list } = value;
  if (!Array.isArray(list) || list.length > maximumEntries) {
    throw new RangeError('Projection manifest entry count is invalid.');
  }
  const seen = new Set<string>();
  // All entries share one set, which is how parseEntry notices a duplicate further down the list.
  const entries = list.map((entry, index) => parseEntry(entry, index, seen));
  // Hashes the entries in the order in which they are listed, so a reordered list fails just like
  // a changed one.
  if (computeSnapshotRevision(entries) !== manifest.snapshotRevision) {
    throw new TypeError('Projection manifest snapshot revision does not match its entries.');
  }
  return { ...manifest, entries };
}

export function serializeActiveProjectionPointer(pointer: ActiveProjectionPointer): string {
  const { generationId, manifestSha256, snapshotRevision } = pointer;
  return `${JSON.stringify({ schemaVersion: 1, generationId, manifestSha256, snapshotRevision })}\n`;
}

export function parseActiveProjectionPointer(text: string): ActiveProjectionPointer {
  if (Buffer.byteLength(text) > MAXIMUM_POINTER_BYTES) {
    throw new RangeError('Active projection pointer exceeds its byte bound.');
  }
  const value: unknown = JSON.parse(text);
  if (!isPlainRecord(value) || value['schemaVersion'] !== 1) {
    throw new TypeError('Active projection pointer schema version is invalid.');
  }
  const pointer = {
    generationId: textField(value, 'generationId'),
    manifestSha256: textField(value, 'manifestSha256'),
    snapshotRevision: textField(value, 'snapshotRevision'),
  };
  assertOpaqueId(pointer.generationId, 'generationId');
  // Checks the form only. Whether the hashes fit the manifest is for the caller to compare.
  if (
    !SHA256_HEX_PATTERN.test(pointer.manifestSha256) ||
    !SHA256_HEX_PATTERN.test(pointer.snapshotRevision)
  ) {
    throw new TypeError('Active projection pointer hashes are invalid.');
  }
  return pointer;
}

/**
 * Callers pass the entries in their final order. The generation ID and the creation time are left
 * out, so the same documents published again under a new ID keep their revision. The separators
 * keep neighbouring fields from running together.
 */
function computeSnapshotRevision(entries: readonly ProjectionEntry[]): string {
  return sha256(entries.map((entry) => `${entry.logicalUri}\0${entry.sha256}\0${entry.byteSize}\n`).join(''));
}

/**
 * The index serves only to name the entry in error messages.
 */
function parseEntry(value: unknown, index: number, seen: Set<string>): ProjectionEntry {
  if (!isPlainRecord(value)) throw new TypeError(`Projection entry ${index} is invalid.`);
  const label = `entries[${index}]`;
  const entry = {
    logicalUri: textField(value, 'logicalUri', label),
    objectType: textField(value, 'objectType', label),
    id: textField(value, 'id', label),
    revision: countField(value, 'revision', label),
    relativePath: textField(value, 'relativePath', label),
    byteSize: countField(value, 'byteSize', label),
    sha256: textField(value, 'sha256', label),
  };
  const { logicalUri, objectType, id, revision, relativePath } = entry;
  assertNamespace(objectType, `${label}.objectType`);
  assertOpaqueId(id, `${label}.id`);
  // The URI is derived again from type, ID and revision, so an entry can't claim the address of
  // another document. One set holds both URIs and paths, and neither may occur twice.
  const isSound =
    logicalUri === projectionLogicalUri(objectType, id, revision) &&
    RELATIVE_PATH_PATTERN.test(relativePath) &&
    SHA256_HEX_PATTERN.test(entry.sha256) &&
    !seen.has(logicalUri) &&
    !seen.has(relativePath);
  if (!isSound) throw new TypeError(`Projection entry ${index} violates manifest invariants.`);
  seen.add(logicalUri).add(relativePath);
  return entry;
}

/**
 * With a label the message names the place, as in entries[3].id; without one it gives just the
 * field.
 */
function textField(record: PlainRecord, name: string, label?: string): string {
  const value = record[name];
  if (typeof value === 'string') return value;
  throw new TypeError(`${label === undefined ? name : `${label}.${name}`} must be a string.`);
}

/**
 * Counting starts at 1, so revision 0 is refused, and so is a document of zero bytes.
 */
function countField(record: PlainRecord, name: string, label: string): number {
  const value = record[name];
  if (isWholeNumberWithin(value, 1, Infinity)) return value;
  throw new TypeError(`${label}.${name} must be a positive safe integer.`);
}
