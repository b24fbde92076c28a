/*
 * Checks what the projection makes of cached tasks: the text of a document, the cut of one that is
 * too long, the manifest and the revision of the cache's own view. Tasks published through the
 * fixture become documents, and those become the entries of a manifest that is written to text and
 * parsed again. The cache test builds a fixture of its own, since it changes the data between two
 * readings.
 */
import { expect, test } from 'vitest';
import type { AuthoritativeRecord } from '../cache/records.ts';
import { CacheFixture, now, record, scope } from '../testing/cache-fixture.ts';
import {
  createProjectionDocument,
  projectionDocumentsFromCache,
  type ProjectionDocumentSource,
} from './documents.ts';
import {
  createCacheProjectionManifest,
  createProjectionManifest,
  parseProjectionManifest,
  serializeProjectionManifest,
} from './manifest.ts';

/**
 * The line feed in the title and the null date are deliberate: the first test expects the title on
 * one line and no line for `due_on`.
 */
function describe(source: AuthoritativeRecord): ProjectionDocumentSource {
  const { id, organizationId, revision, updatedAt } = source;
  const sections = [{ heading: 'Description', content: 'First\nsecond' }];
  return {
    id,
    organizationId,
    revision,
    updatedAt,
    objectType: 'task',
    title: 'Two\nlines',
    metadata: { status: 'open', due_on: null },
    sections,
  };
}

function documents() {
  const fixture = new CacheFixture();
  // Three tasks against a page size of 2 make the last one come from a second page. Its colon
  // shows up as `%3A` in the logical URI.
  fixture.publish({ tasks: ['a', 'b', 'c:d'].map((id) => record(id)) });
  const { cache } = fixture;
  const collections = [{ collection: 'tasks', format: describe }];
  return [
    ...projectionDocumentsFromCache({ cache, scope, cacheGenerationId: 'first', collections, pageSize: 2 }),
  ];
}

test('a document tells one thing a line and ends with a line feed', () => {
  const [first, , third] = documents();
  expect(first?.content).toBe(
    `# Two lines\n\ntype: task\nid: a\nrevision: 1\nupdated_at: ${now}\nstatus: open\n\n## Description\n\nFirst\nsecond\n`,
  );
  expect(third?.logicalUri).toBe('ostrel://task/c%3Ad@revision-1');
});

test('a document that is too long is cut between characters', () => {
  const [source] = documents();
  if (source === undefined) throw new Error('There is no document.');
  const long = {
    ...describe({ ...source, collection: 'tasks', updatedAt: now, payload: null }),
    title: '€'.repeat(500),
  };
  // A euro sign takes three bytes in UTF-8, so three limits in a row cover each remainder of a
  // division by three. A cut inside a character would fail the pattern, which allows nothing but
  // whole signs in the title.
  for (const maximumBytes of [400, 401, 402]) {
    const { content, byteSize } = createProjectionDocument(long, maximumBytes);
    expect(byteSize).toBeLessThanOrEqual(maximumBytes);
    expect(content).toMatch(/^# €+\n\n\[document truncated/);
  }
});

test('a manifest reads back as it was written, and one that was tampered with does not', () => {
  const written = documents();
  const manifest = (entries: typeof written) =>
    createProjectionManifest({
      scope,
      generationId: 'g',
      cacheGenerationId: 'first',
      createdAt: now,
      documents: entries,
    });
  const text = serializeProjectionManifest(manifest(written));
  expect(manifest(written.toReversed())).toEqual(manifest(written));
  expect(parseProjectionManifest(text, scope, 3)).toEqual(manifest(written));
  expect(() => parseProjectionManifest(text, scope, 2)).toThrow('entry count');
  // Only the first match is replaced, so one entry claims revision 2 while the rest of it still
  // belongs to revision 1.
  expect(() => parseProjectionManifest(text.replace('revision":1', 'revision":2'), scope, 3)).toThrow(
    'invariants',
  );
  expect(() => parseProjectionManifest(text.replace(/"byteSize":\d+/, '"byteSize":1'), scope, 3)).toThrow(
    'does not match its entries',
  );
  // Well formed, but another account: the text is intact and only the expected scope differs.
  const other = { ...scope, accountId: scope.organizationId };
  expect(() => parseProjectionManifest(text, other, 3)).toThrow('scope');
});

test('the projection of the cache itself changes with every change of its data', () => {
  const fixture = new CacheFixture();
  fixture.publish({ tasks: [record('a')] });
  const revision = () => {
    // The generation is fetched anew at each call, as one kept from before the receipt could not
    // show the change.
    const generation = fixture.cache.activeGeneration(scope);
    return generation && createCacheProjectionManifest(scope, generation).snapshotRevision;
  };
  const before = revision();
  fixture.cache.applyReceipt({ scope, receipt: { collections: { tasks: [record('a')] } } });
  expect(revision()).toBe(before);
  fixture.cache.applyReceipt({ scope, receipt: { collections: { tasks: [record('a', 2)] } } });
  expect(revision()).not.toBe(before);
});
