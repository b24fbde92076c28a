// A backend with many tasks, in a thread of its own: it serves the change feed over HTTP as the desktop reads it.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import {
  CACHE_FEED_V6_COLLECTIONS,
  type CacheRecord,
  type FeedEntry,
  type FeedFingerprints,
} from '../../main/cloud/cache-protocol.ts';
import type { JsonValue } from '../../main/contracts/values/json.ts';
import { sha256 } from '../../main/support/digest.ts';
import { scope } from '../../main/local-data/testing/cache-fixture.ts';

const WORDS =
  'review the offer call supplier about late delivery and agree on price before summer opening'.split(' ');
const START = Date.UTC(2026, 0, 1);

/**
 * The number fills the last twelve digits, so ids sort as their numbers do and the bootstrap can
 * read the number back: task 42 ends in 000000000042.
 */
const taskId = (number: number) => `30000000-0000-4000-8000-${String(number).padStart(12, '0')}`;

/**
 * Depends on nothing but its arguments, so a task reads the same on every page and in every
 * revision. Number 0 with count 5 gives "review about on review about".
 */
const wordsFor = (number: number, count: number) =>
  Array.from({ length: count }, (_, index) => WORDS[(number * 7 + index * 5) % WORDS.length]).join(' ');

/** A task as organizations have them: a few open, most done, some archived. */
function bulkTask(number: number, revision = 1): CacheRecord {
  // A second for each number and a millisecond for each revision, so a later revision of a task is
  // also later in time: number 2 at revision 3 lies 2,003 ms after START.
  const updatedAt = new Date(START + number * 1_000 + revision).toISOString();
  const payload: JsonValue = {
    id: taskId(number),
    organization_id: scope.organizationId,
    revision,
    title: `${wordsFor(number, 5)} ${number}`,
    description: wordsFor(number + 1, 60),
    instructions: wordsFor(number + 2, 40),
    status: number % 20 === 0 ? 'in_progress' : 'completed',
    priority: 'medium',
    execution_type: 'human',
    execution_error: null,
    owner_id: number % 50 === 0 ? scope.accountId : taskId(number % 97),
    reviewer_id: null,
    project_id: taskId(number % 13),
    workflow_id: null,
    workflow_node_id: null,
    due_on: number % 3 === 0 ? updatedAt.slice(0, 10) : null,
    archived_at: number % 500 === 1 ? updatedAt : null,
    deleted_at: null,
    superseded_by_task_id: null,
    source_lineage_root_id: null,
    input_connections: [],
    created_at: updatedAt,
    updated_at: updatedAt,
    completed_at: null,
    run_status: null,
  };
  return { id: taskId(number), organizationId: scope.organizationId, payload, revision, updatedAt };
}

/**
 * The state that the worker keeps between requests. The size stays as given, while the two
 * counters move with each change asked for.
 */
interface Feed {
  readonly size: number;
  changes: number;
  view: number;
}

type FeedCall = Readonly<Record<string, any>>;

/** What the feed's procedures answer for so many tasks. The last changes touched one task each, from the first on. */
function answerFeed({ size, changes, view }: Feed, name: string, input: FeedCall): object {
  // The view is part of the hashed text, so another view gives other fingerprints, and going back
  // to an earlier view gives exactly the earlier ones.
  const digest = (part: string) => sha256(`${part} ${view}`);
  const fingerprints: FeedFingerprints = { organization: digest('organization'), library: digest('library') };
  const shared = { contractVersion: 1, scope, fingerprints };
  // The tasks of the bootstrap take up the first revisions: 1,000 tasks and two changes put the
  // head at 1,002.
  const head = size + changes;
  if (name === 'check_cache_feed_head_v1') {
    // The organization's fingerprint decides first. If it is missing or differs, the answer is a
    // resync of every collection, whatever revision the caller knows. If it matches, a caller at
    // 1,000 is told "changed" while the head is 1,001, and "current" once it knows 1,001.
    const isKnown = input['known_fingerprints']?.organization === fingerprints.organization;
    const status = !isKnown ? 'resync' : input['known_revision'] < head ? 'changed' : 'current';
    const resyncCollections = isKnown ? [] : CACHE_FEED_V6_COLLECTIONS;
    return {
      ...shared,
      headRevision: head,
      horizonRevision: 0,
      recheckAfterMs: null,
      status,
      resyncCollections,
    };
  }
  if (name === 'read_cache_feed_bootstrap_v1') {
    const { after_id: after, page_limit: limit, target_collection: collection } = input;
    // Every other collection is empty and is done after one page without records.
    const total = collection === 'tasks' ? size : 0;
    // Goes on behind the last id that the caller has: one ending in 000000000899 starts the page
    // at 900.
    const start = after === undefined ? 0 : Number(after.slice(-12)) + 1;
    // The last page may be short. Of 1,000 tasks with a limit of 300, the page from 900 holds 100
    // records and is done, since 900 + 100 reaches the total.
    const length = Math.min(limit, total - start);
    const records = Array.from({ length }, (_, index) => bulkTask(start + index));
    const nextAfterId = records.at(-1)?.id ?? null;
    return { ...shared, collection, records, nextAfterId, done: start + length >= total };
  }
  // Any other name ends here, also that of a change. Its body has no since_revision, so the length
  // below is NaN, which Array.from takes as 0, and the answer has no entries.
  const since: number = input['since_revision'];
  // Each later revision is one of task 0, so all entries would have the same key and only the
  // newest is sent. From 1,000 to a head of 1,003 that is one entry, at revision 1,003.
  const entries = Array.from({ length: head - since }, (_, index): FeedEntry => {
    const revision = since + index + 1;
    const record = bulkTask(0, revision);
    const key = sha256(`${scope.organizationId}/tasks/${record.id}`);
    return { kind: 'record', collection: 'tasks', key, record, revision };
  }).slice(-1);
  const [last] = entries;
  const nextCursor = last ? { collection: last.collection, key: last.key, revision: last.revision } : null;
  return { ...shared, entries, nextCursor, resync: false, done: true, untilRevision: head };
}

/**
 * How far a change moves each counter. A view leaves the head revision alone, so a caller can
 * notice it only by the fingerprints.
 */
const CHANGES = {
  task: { tasks: 1, views: 0 },
  view: { tasks: 0, views: 1 },
  'view-back': { tasks: 0, views: -1 },
};
type BulkChange = keyof typeof CHANGES;

// This module runs in two places: the main thread imports serveBulkCloud, which starts this same
// file as a worker, and there this block becomes the server.
if (!isMainThread && parentPort !== null) {
  const port = parentPort;
  const feed: Feed = { size: workerData as number, changes: 0, view: 0 };
  const server = createServer((request, response) => {
    let body = '';
    request.setEncoding('utf8').on('data', (chunk: string) => (body += chunk));
    request.on('end', () => {
      const name = request.url?.split('/').at(-1) ?? '';
      // The counters move before the answer is built, so a read that follows an answered change
      // sees it.
      if (name in CHANGES) {
        const { tasks, views } = CHANGES[name as BulkChange];
        feed.changes += tasks;
        feed.view += views;
      }
      response.setHeader('content-type', 'application/json');
      response.end(JSON.stringify(answerFeed(feed, name, JSON.parse(body))));
    });
  });
  // The port is sent only once the server listens, so the origin made from it can be used at once.
  server.listen(0, '127.0.0.1', () => port.postMessage((server.address() as AddressInfo).port));
}

export interface BulkCloud {
  readonly origin: string;
  /** Saves a task, or lets the member see other things, or the same as before again. */
  change(what: BulkChange): Promise<unknown>;
  /**
   * Ends the thread, and with it the server and the state of the feed.
   */
  end(): Promise<unknown>;
}

/**
 * The thread gets the size as its data and sends one message, the port. An error before that
 * message rejects the promise instead of leaving it open.
 */
export async function serveBulkCloud(size: number): Promise<BulkCloud> {
  const worker = new Worker(new URL(import.meta.url), { workerData: size });
  const port = await new Promise((resolve, reject) => worker.once('message', resolve).once('error', reject));
  const origin = `http://127.0.0.1:${String(port)}`;
  return {
    origin,
    change: (what) => fetch(`${origin}/${what}`, { method: 'POST', body: '{}' }),
    end: () => worker.terminate(),
  };
}
