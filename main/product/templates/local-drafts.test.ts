/*
 * Runs the local drafts against a real SQLite database in memory, playing the window that writes
 * its edits and the save that is marked before and acknowledged after. The tests follow two
 * numbers: the revision of the base, which moves when a save is acknowledged, and
 * recoveryRevision, which counts the writes of windows and must be named by the next one. Expected
 * drafts are built with the same view helper, so a step left with the wrong pin fails the
 * comparison.
 */
import { expect, test } from 'vitest';
import type { WorkflowTemplateEditorView } from '../../contracts/product-api/templates/editors.ts';
import { SqliteDeviceStateRepository, WORKFLOW_DRAFTS } from '../../local-data/device-state.ts';
import { applyLocalDataMigrations } from '../../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { SCOPE } from '../testing/application.ts';
import { UPDATED } from '../testing/local-data.ts';
import { localDraftCodec } from './draft-record.ts';
import { WorkflowTemplateLocalDrafts } from './local-drafts.ts';

/**
 * Gives 64 characters for any revision: 1 becomes 64 ones, and the slice cuts what 12 would make
 * too long.
 */
const hash = (revision: number) => String(revision).repeat(64).slice(0, 64);
const pin = (revision: number) => ({
  libraryBranchId: uuid(1),
  lineageRootId: uuid(1),
  revision,
  contentHash: hash(revision),
});

/** The template at a revision, whose one step is pinned to the same revision. */
function view(
  revision: number,
  changes: Partial<WorkflowTemplateEditorView> = {},
): WorkflowTemplateEditorView {
  const step = {
    id: uuid(7),
    title: 'Roast',
    defaultOwnerId: null,
    description: '',
    instructions: '',
    execution: 'user',
    priority: 'medium',
    agentConfiguration: null,
    guideStorageReference: null,
    taskBranch: pin(revision),
    position: { x: 0, y: 0 },
  } as const;
  return {
    templateId: uuid(2),
    branchId: uuid(3),
    title: 'Blend',
    description: '',
    settings: {},
    nodes: [step],
    connections: [],
    revision,
    contentHash: hash(revision),
    editable: true,
    ...changes,
  };
}

function fixture() {
  const connection = SqliteConnection.open(':memory:');
  applyLocalDataMigrations(connection);
  const state = new SqliteDeviceStateRepository(connection);
  const drafts = new WorkflowTemplateLocalDrafts(state, SCOPE, () => Date.parse(UPDATED));
  // SQLite does not go below the pages already in use, so this only stops growth: what was written
  // stays readable, and a write that needs a new page fails as on a full disk.
  const fillDisk = () => connection.exec('PRAGMA max_page_count = 1');
  /** As another build may have left it. */
  const write = (schemaVersion: number) =>
    state.set({
      scope: { kind: 'organization', scope: SCOPE },
      namespace: WORKFLOW_DRAFTS.namespace,
      key: uuid(3),
      codec: { ...localDraftCodec, schemaVersion },
      value: { base: view(1), draft: view(1) },
      updatedAt: UPDATED,
    });
  // Reads anew at each call, through load and not from the table, so defaults such as
  // recoveryRevision 0 are filled in.
  return { drafts, fillDisk, write, stored: () => drafts.load(uuid(3)) };
}

const CONFLICT = 'The local recovery draft changed. Reload the latest saved template.';

const mine = { base: view(1), draft: view(1, { title: 'Mine' }) };

test('a full disk keeps no template from opening or being saved', () => {
  const { drafts, fillDisk, write } = fixture();
  // Must come before the disk is full, or there would be no record for the later calls to change.
  write(3);
  fillDisk();
  // 28,000 characters, too many to fit in the pages that are there.
  const long = { description: 'Roast slowly. '.repeat(2_000) };
  const edit = { base: view(1), draft: view(1, long) };
  expect(() => drafts.save(edit)).toThrow('full');
  // Unlike save, these two swallow the failed write, so the record stays as it was, with nothing
  // unsaved in it.
  drafts.markPending(edit.draft);
  drafts.acknowledge(edit.draft, view(2, long));
  expect(drafts.loadUnsaved(uuid(3))).toBeNull();
});

test('a window that has the template is sent only what is unsaved', () => {
  const { drafts, write, stored } = fixture();
  const found = () => drafts.loadUnsaved(uuid(3));
  write(3);
  // Nobody ever wrote in this copy, so it goes.
  expect([found(), stored()]).toEqual([null, null]);
  drafts.save(mine);
  expect(found()).toMatchObject(mine);
  drafts.acknowledge(mine.draft, view(2, { title: 'Mine' }));
  // The acknowledged copy equals its base, so only the count comes back. The window needs it for
  // its next save.
  expect(found()).toEqual({ recoveryRevision: 1 });
});

test('each write of a window must know the one before', () => {
  const { drafts, stored } = fixture();
  const state = { base: view(1), draft: view(1, { title: '' }) };
  drafts.save(state);
  // The first save raised the count to 1, and this one still names 0.
  expect(() => drafts.save(state)).toThrow(CONFLICT);
  // The stored draft has edits of its own, so it is kept and only the retry mark is added. The
  // count stays at 1.
  drafts.markPending(view(1));
  // Saving does not count as a window's write.
  drafts.save({ ...state, recoveryRevision: 1 });
  expect(stored()).toMatchObject({ recoveryRevision: 2, requiresSaveRetry: true, draft: { title: '' } });
});

// The number is the base revision the window should get. A local copy wins over revision 2 if it
// holds edits, awaits an answer, or is at least as new.
test.each<[string, (drafts: WorkflowTemplateLocalDrafts) => void, number]>([
  ['nothing', () => undefined, 2],
  ['unsaved edits', (drafts) => drafts.save(mine), 1],
  [
    'edits that are only spaces',
    (drafts) => drafts.save({ base: view(1), draft: view(1, { title: ' Blend ' }) }),
    2,
  ],
  [
    'a save under way',
    (drafts) => {
      // Draft and base are equal here, so only the retry mark keeps revision 1.
      drafts.save({ base: view(1), draft: view(1) });
      drafts.markPending(view(1));
    },
    1,
  ],
  [
    'what was saved since',
    (drafts) => {
      drafts.save(mine);
      drafts.acknowledge(mine.draft, view(3, { title: 'Mine' }));
    },
    3,
  ],
])('offline, with revision 2 in the copy of the organization and %s kept here', (_, before, revision) => {
  const { drafts } = fixture();
  before(drafts);
  expect(drafts.loadOffline(uuid(3), view(2))?.base.revision).toBe(revision);
});

test('edits made while a save ran go on from what was saved, with its pins', () => {
  const { drafts, stored } = fixture();
  const sent = view(1, { title: 'Sent' });
  drafts.save({ base: view(1), draft: sent });
  drafts.markPending(sent);
  drafts.save({ base: view(1), draft: view(1, { title: 'Later' }), recoveryRevision: 1 });
  drafts.acknowledge(sent, view(2, { title: 'Sent' }));
  const later = view(2, { title: 'Later' });
  // The later title stays, while revision, hash and pin come from the saved version. Two window
  // writes make the count 2; the acknowledgement adds none.
  expect(stored()).toEqual({ base: view(2, { title: 'Sent' }), draft: later, recoveryRevision: 2 });

  // Another window still works on the version before.
  const behind = { base: view(1), recoveryRevision: 2 };
  // The count is right, but a draft equal to its old base has no edits to carry over.
  expect(() => drafts.save({ ...behind, draft: view(1) })).toThrow(CONFLICT);
  drafts.save({ ...behind, draft: view(1, { title: 'Other' }) });
  expect(stored()?.draft).toEqual(view(2, { title: 'Other' }));
  // This draft has the digest of what was submitted, so it counts as saved and the stored draft
  // becomes the base itself.
  drafts.save({ ...behind, draft: sent, recoveryRevision: 3 });
  expect(stored()?.draft).toEqual(view(2, { title: 'Sent' }));

  // Two versions behind, nothing tells how to get here.
  drafts.acknowledge(view(2), view(3));
  // The kept acknowledgement now leads from 2 to 3, and nothing links revision 1 to it. The count
  // of 4 is right, so it is not the cause.
  expect(() => drafts.save({ ...behind, draft: sent, recoveryRevision: 4 })).toThrow(CONFLICT);
});

const sent = view(1, { title: 'Sent' });
// The last column is the title of the draft after the acknowledgement. In the last two rows the
// stored draft is the untouched one; only the retry mark tells a copy that was never edited from
// one whose edits were taken back.
test.each<[string, (drafts: WorkflowTemplateLocalDrafts) => void, string]>([
  ['that the window never kept', (drafts) => drafts.markPending(sent), 'Sent'],
  ['that the cloud had already', () => undefined, 'Sent'],
  [
    'that the member took back meanwhile',
    (drafts) => {
      drafts.markPending(sent);
      // This save inherits the retry mark, so its old title counts as an edit and moves onto
      // revision 2.
      drafts.save({ base: view(1), draft: view(1), recoveryRevision: 1 });
    },
    'Blend',
  ],
])('a save of edits %s', (_, before, title) => {
  const { drafts, stored } = fixture();
  drafts.save({ base: view(1), draft: view(1) });
  before(drafts);
  drafts.acknowledge(sent, view(2, { title: 'Sent' }));
  expect(stored()).toMatchObject({ base: { title: 'Sent' }, draft: { revision: 2, title } });
});

test('drafts of earlier builds are read, and of later ones left alone', () => {
  const { drafts, write, stored } = fixture();
  write(1);
  expect(stored()).toEqual({ base: view(1), draft: view(1), recoveryRevision: 0 });
  write(4);
  // Reading version 4 throws inside, and the failure is swallowed before anything is replaced. Had
  // the record been overwritten in the current version, the read below would succeed.
  drafts.markPending(view(1));
  expect(stored).toThrow();
});
