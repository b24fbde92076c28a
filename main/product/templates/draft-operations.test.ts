/*
 * Runs the draft operations against a real SQLite file, with templates large enough to be handed
 * to a thread. The tests cover the order of calls, notes typed during a write, partial writes,
 * purges and unreadable rows. All share one connection and one scope, and keep apart by using a
 * branch id of their own. The recovery revision runs through them all: a save names the revision
 * that it builds on, and the next load shows one more.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { changesSince } from '../../contracts/product-api/templates/changes.ts';
import type { WorkflowTemplateEditorView } from '../../contracts/product-api/templates/editors.ts';
import { SqliteDeviceStateRepository, WORKFLOW_DRAFTS } from '../../local-data/device-state.ts';
import { applyLocalDataMigrations } from '../../local-data/schema/cache-migrations.ts';
import { SqliteConnection, configureLocalDataConnection } from '../../local-data/sqlite.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { SCOPE } from '../testing/application.ts';
import { UPDATED } from '../testing/local-data.ts';
import { DraftOperations } from './draft-operations.ts';
import { localDraftCodec } from './draft-record.ts';

/**
 * A file on disk is needed because a thread opens the database by its path; a state without a file
 * would be worked on in place.
 */
const folder = mkdtempSync(path.join(tmpdir(), 'long-drafts-'));
const connection = SqliteConnection.open(path.join(folder, 'device-state.sqlite3'));
configureLocalDataConnection(connection);
applyLocalDataMigrations(connection);
afterAll(() => {
  connection.close();
  rmSync(folder, { recursive: true });
});

const { namespace, journal } = WORKFLOW_DRAFTS;
/**
 * The drafts and the journal are separate namespaces, and each needs the limits registered under
 * its own name.
 */
const limits = new Map([namespace, journal].map((name) => [name, WORKFLOW_DRAFTS.limits]));
const state = new SqliteDeviceStateRepository(connection, undefined, limits);

/** Long enough for a thread. */
function template(branch: number, revision = 1): WorkflowTemplateEditorView {
  // Each step holds 14 × 9,000 = 126,000 characters of instructions, so nine make about 1.13
  // million. A base and a draft together come to more than the 2,000,000 at which a stored draft
  // counts as long.
  const nodes = Array.from({ length: 9 }, (_, index) => ({
    id: uuid(100 + index),
    title: 'Roast',
    defaultOwnerId: null,
    description: '',
    instructions: 'Roast slowly. '.repeat(9_000),
    execution: 'user' as const,
    priority: 'medium' as const,
    agentConfiguration: null,
    guideStorageReference: null,
    taskBranch: null,
    position: { x: 0, y: 0 },
  }));
  // The hash follows the revision, 64 times '1' or '2', so two versions never look alike by
  // accident.
  const version = { revision, contentHash: String(revision).repeat(64) };
  const ids = { templateId: uuid(2), branchId: uuid(branch) };
  return {
    ...ids,
    title: 'Blend',
    description: '',
    settings: {},
    nodes,
    connections: [],
    ...version,
    editable: true,
  };
}

const called = (title: string, base: WorkflowTemplateEditorView) => ({ ...base, title });

test('a long template is written beside everything else, in the order of the calls', async () => {
  const operations = new DraftOperations(Date.now);
  const drafts = operations.on(state, SCOPE);
  const [base, saved] = [template(3), template(3, 2)];
  const sent = called('Sent', base);
  // None of these calls is awaited before the next is made, so only the queue keeps them in order.
  // The second save names revision 1, which exists only once the first has finished.
  const calls = [
    drafts('save', { base, draft: sent }),
    drafts('markPending', sent),
    drafts('save', { base, draft: called('Later', base), recoveryRevision: 1 }),
    drafts('acknowledge', sent, saved),
  ];
  // The timer can tick only while this thread is free. More than ten ticks before the queue is
  // idle show that the long work did not block it.
  let turns = 0;
  const timer = setInterval(() => (turns += 1), 5);
  await operations.idle();
  clearInterval(timer);
  expect(turns).toBeGreaterThan(10);
  await Promise.all(calls);
  // The later title survives the acknowledgement of the earlier one: the base moves to the saved
  // version, and the draft keeps 'Later' on top of it.
  expect(await drafts('load', uuid(3))).toEqual({
    base: saved,
    draft: called('Later', saved),
    recoveryRevision: 2,
  });
  // Names no revision although a draft is stored by now, so it would overwrite work it does not
  // know of.
  await expect(drafts('save', { base, draft: sent })).rejects.toThrow('The local recovery draft changed.');
});

test('what is typed while a long template is being written survives a crash', async () => {
  const drafts = new DraftOperations(Date.now).on(state, SCOPE);
  const base = template(7);
  // The number says how many writes the typing has seen. The journal offers a note as long as its
  // number is not below that of the draft.
  const type = (title: string, recoveryRevision: number) =>
    drafts('journal', { changes: changesSince(base, called(title, base)), recoveryRevision, isAhead: true });
  // The base is passed along because the first note exists before any draft does, and a list of
  // changes needs something to be applied to.
  const typed = async () => (await drafts('load', uuid(7), base))?.draft.title;
  // Before the first write, during it, and during the second.
  await type('A', 0);
  expect(await typed()).toBe('A');
  const write = drafts('save', { base, draft: called('AB', base), recoveryRevision: 1 });
  // Not held up by the save above: notes have a queue and a thread of their own. Its 2 is the
  // revision that the save is about to produce.
  await type('ABC', 2);
  await write;
  expect(await typed()).toBe('ABC');
  // An entry from before the last write says nothing new.
  await type('Old', 2);
  expect(await typed()).toBe('ABC');
});

test('a long template is written whole once, and then only what changes', async () => {
  const drafts = new DraftOperations(Date.now).on(state, SCOPE);
  const base = template(8);
  const address = {
    scope: { kind: 'organization', scope: SCOPE },
    namespace: WORKFLOW_DRAFTS.namespace,
    key: uuid(8),
  } as const;
  await drafts('save', { base, draft: called('A', base) });
  // Keeps the row as the first save left it, to compare after the later calls.
  const written = state.get({ ...address, codec: localDraftCodec });
  await drafts('save', { base, draft: called('AB', base), recoveryRevision: 1 });
  await drafts('markPending', called('AB', base));
  await drafts('acknowledge', called('AB', base), called('AB', template(8, 2)));
  const saved = called('AB', template(8, 2));
  expect(await drafts('load', uuid(8))).toEqual({ base: saved, draft: saved, recoveryRevision: 2 });
  // The row is untouched although the draft has moved on to revision 2, so the later changes are
  // kept elsewhere and joined on when loading.
  expect(state.get({ ...address, codec: localDraftCodec })).toEqual(written);

  // A build that knows only the whole has been used meanwhile.
  const older = { base: saved, draft: called('Older build', saved), recoveryRevision: 3 };
  // Writes straight to the row, past the operations, so the changes kept beside it now belong to a
  // whole that is gone. Loading must return this row as it stands, without applying them.
  state.set({ ...address, codec: localDraftCodec, value: older, updatedAt: UPDATED });
  expect(await new DraftOperations(Date.now).on(state, SCOPE)('load', uuid(8))).toEqual(older);
});

test('a draft that was long, then short, and is long again is still kept', async () => {
  const drafts = new DraftOperations(Date.now).on(state, SCOPE);
  // The repeats set the size over nine steps: 'Long. ' 20,000 times gives 1,080,000 characters,
  // 'Half. ' 11,000 times gives 594,000, and 'Longer. ' 15,000 times gives 1,080,000 again.
  const written = (word: string, repeats: number, revision = 1) => {
    const view = template(9, revision);
    return { ...view, nodes: view.nodes.map((step) => ({ ...step, instructions: word.repeat(repeats) })) };
  };
  const base = written('Short. ', 1);
  const [sent, saved] = [written('Half. ', 11_000), written('Half. ', 11_000, 2)];
  await drafts('save', { base, draft: written('Long. ', 20_000) });
  await drafts('save', { base, draft: sent, recoveryRevision: 1 });
  await drafts('acknowledge', sent, saved);
  const longer = written('Longer. ', 15_000, 2);
  await drafts('save', { base: saved, draft: longer, recoveryRevision: 2 });
  expect(await drafts('load', uuid(9))).toEqual({ base: saved, draft: longer, recoveryRevision: 3 });
});

test('a purge takes away what is being written, and no later write brings it back', async () => {
  const operations = new DraftOperations(Date.now);
  const drafts = operations.on(state, SCOPE);
  const base = template(4);
  await drafts('save', { base, draft: base });
  // Both are queued at once, the second building on the revision that the first would leave
  // behind.
  const writes = [1, 2].map((recoveryRevision) =>
    drafts('save', { base, draft: called('Late', base), recoveryRevision }),
  );
  // Attached before the wait, so that a save which fails meanwhile does not count as an unhandled
  // rejection. Whether the saves succeed is left open.
  const settled = Promise.allSettled(writes);
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Goes to the repository directly and does not wait in the queue, so it can fall in the middle
  // of a write.
  state.purgeOrganization(SCOPE);
  await settled;
  expect(await drafts('load', uuid(4))).toBeNull();
});

test('a long draft that cannot be read fails alone', async () => {
  const drafts = new DraftOperations(Date.now).on(state, SCOPE);
  const base = template(5);
  await drafts('save', { base, draft: base });
  const address = {
    scope: { kind: 'organization', scope: SCOPE },
    namespace: WORKFLOW_DRAFTS.namespace,
  } as const;
  // Stores the row under a schema version that the reader does not accept.
  const codec = { ...localDraftCodec, schemaVersion: 4 };
  const unknown = { base: template(6), draft: template(6) };
  state.set({ ...address, key: uuid(6), codec, value: unknown, updatedAt: UPDATED });
  // Both loads are under way together, so the failure of one must neither stop the other nor spoil
  // the thread for it.
  const [failed, read] = await Promise.allSettled([drafts('load', uuid(6)), drafts('load', uuid(5))]);
  expect([failed.status, read.status]).toEqual(['rejected', 'fulfilled']);
});
