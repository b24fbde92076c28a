/*
 * Runs library requests from two signed-in desktops, Mara's and Jonas's, against one started
 * backend, mostly through named operations such as `library.list` and `library.execute`. The
 * backend, the folder and both desktops are opened once and shared, so what one test forks,
 * accepts or deletes is still so in the next. Order therefore matters: the first test expects the
 * pending share "Seasonal blend" that a later one accepts. The helpers unwrap answers and find
 * items or shares by title.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import type { ProductApplicationOptions } from '../application.ts';
import { testCollaborators } from '../testing/collaborators.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

/**
 * Held here so that the last test can make a method fail on the very object that Mara's desktop
 * was given. Jonas's desktop is started without it.
 */
const agentCatalogue: ProductApplicationOptions['agentCatalogue'] = testCollaborators().agentCatalogue;
let backend: Backend;
let folder: string;
let mara: TestDesktop;
let jonas: TestDesktop;

// The backend must be up before the desktops sign in to it; the two sign-ins do not depend on each
// other and run together.
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'library-'));
  [mara, jonas] = await Promise.all([
    signedInDesktop(backend, folder, 'mara', { agentCatalogue }),
    signedInDesktop(backend, folder, 'jonas'),
  ]);
});
// Undone in reverse: the desktops close while their backend still answers, and the folder goes
// last, when nothing uses it.
afterAll(async () => {
  await Promise.all([mara.close(), jonas.close()]);
  await backend.close();
  await rm(folder, { recursive: true });
});

/**
 * Makes requests of one desktop fail with the `TypeError` that `fetch` gives when there is no
 * connection. The other desktop stays online.
 */
async function withoutNetwork(desktop: TestDesktop, work: () => Promise<void>): Promise<void> {
  const online = desktop.network.fetch;
  desktop.network.fetch = async () => {
    throw new TypeError('fetch failed');
  };
  // `finally` puts the working `fetch` back even when an expectation inside fails; otherwise the
  // tests that follow would run offline.
  await work().finally(() => (desktop.network.fetch = online));
}

/**
 * Throws the whole refused result as text, so that a failing test shows its issue and message
 * instead of an undefined value further on.
 */
async function valueOf(answer: Promise<any>): Promise<any> {
  const result = await answer;
  if (!result.ok) throw new Error(JSON.stringify(result));
  return result.value;
}

/**
 * A new command id by default makes a call a new request. Pass the id explicitly to play the same
 * command arriving again.
 */
const execute = (desktop: TestDesktop, command: object, commandId: string = randomUUID()) =>
  desktop.ask('library.execute', { command }, commandId);

/**
 * Reads one page of at most 50 items, so a longer shelf would be cut. Without a component type the
 * key is left out of the payload altogether.
 */
const list = async (desktop: TestDesktop, componentType?: string) => {
  const page = { cursor: null, limit: 50 };
  return (await valueOf(desktop.ask('library.list', { page, ...(componentType && { componentType }) })))
    .items;
};

/**
 * Gives the first match, or undefined if there is none, which the tests below use to show that an
 * item is absent.
 */
const titled = async (desktop: TestDesktop, title: string) =>
  (await list(desktop)).find((item: any) => item.title === title);

/**
 * Shares that were accepted or revoked no longer match, even under the same title.
 */
const received = async (desktop: TestDesktop, title: string) =>
  (await valueOf(desktop.ask('library.shares', { direction: 'received' }))).find(
    (share: any) => share.title === title && share.status === 'pending',
  );

/**
 * Matches the start of the email, so "jonas" leads to the user id that a share needs.
 */
const idOf = (person: string) => backend.members.find(({ email }) => email.startsWith(person))?.id ?? '';

test('the shelf says whose each item is and what the member may do, also without a network', async () => {
  const cards = await list(mara);
  const card = (title: string) => {
    const { branchKind, ownerName, allowedActions } = cards.find((item: any) => item.title === title);
    // Joined to one string, so the order of the actions is compared as well as their presence.
    return [branchKind, ownerName, [...allowedActions].join()];
  };
  // Full rights come with the personal items below, including one that belongs to Priya. The
  // built-in, standard and shared ones can only be forked.
  const own = 'fork,materialize,edit,delete,share';
  expect(card('Meeting notes')).toEqual(['built_in', 'Ostrel', 'fork']);
  expect(card('House style')).toEqual(['standard', 'Northfold Coffee', 'fork']);
  expect(card('Cupping report')).toEqual(['shared', 'Henrik Sand', 'fork']);
  expect(card('Answer a complaint')).toEqual(['personal', 'Mara Lindqvist', own]);
  // She leads its project.
  expect(card('Yearly supplier review')).toEqual(['personal', 'Priya Raman', own]);

  // Usage counts come from a reader of their own that is told whether it may refresh, so they can
  // differ offline and are left out of the comparison.
  const withoutCounts = (items: any[]) => items.map(({ usages: _usages, ...item }) => item);
  const [{ id }] = cards;
  await withoutNetwork(mara, async () => {
    expect(withoutCounts(await list(mara))).toEqual(withoutCounts(cards));
    expect(await valueOf(mara.ask('library.load', { branchId: id }))).toMatchObject({ id });
    expect(await received(mara, 'Seasonal blend')).toMatchObject({ sender: { id: idOf('jonas') } });
    const fork = { kind: 'fork', branchId: id };
    // Reads go on without a network but a command does not: it is refused at once, marked as worth
    // trying again.
    expect(await execute(mara, fork)).toMatchObject({ ok: false, issue: 'offline', retryable: true });
  });
});

test('pages hold every item once, from this device and from the cloud', async () => {
  // Follows the cursor in steps of four. A null cursor both starts the walk and ends it, hence the
  // check after the first page rather than before.
  const pages = async () => {
    const seen: string[] = [];
    let cursor: string | null = null;
    do {
      const page: any = await valueOf(mara.ask('library.list', { page: { cursor, limit: 4 } }));
      seen.push(...page.items.map(({ id }: any) => id));
      cursor = page.nextCursor;
    } while (cursor !== null);
    return seen;
  };
  const saved = await pages();
  // `toEqual` on the ids compares order too, so an item that is skipped, repeated or moved between
  // pages shows up here.
  expect(saved).toEqual((await list(mara)).map(({ id }: any) => id));
  // Asks the repository directly, past the saved copy; null stands for any component type.
  const { items } = await mara.cloud.library.listBranches(mara.organizationId, null, { limit: 100 });
  expect(items.map(({ id }) => id)).toEqual(saved);
});

test('a fork is made once for each time the member asks, however often the command arrives', async () => {
  const { id: branchId } = await titled(mara, 'Café opening');
  const commandId = randomUUID();
  const fork = { kind: 'fork', branchId };
  const first = await valueOf(execute(mara, fork, commandId));
  // The same id again answers with the branch already made. The call after it has a new id and
  // makes another.
  expect(await valueOf(execute(mara, fork, commandId))).toMatchObject({ id: first.id });
  const second = await valueOf(execute(mara, fork));
  expect(second.id).not.toBe(first.id);
  expect(second).toMatchObject({ branchKind: 'personal', parentBranchId: branchId, title: 'Café opening' });
});

test('a template is written, shared twice on purpose, taken back and deleted', async () => {
  const create = { kind: 'create', componentType: 'task_template', title: 'Clean the roaster' };
  const template = await valueOf(execute(mara, { ...create, instructions: 'not for people' }));
  expect(template).toMatchObject({ title: 'Clean the roaster', branchKind: 'personal' });
  const share = { kind: 'share', branchId: template.id, recipientUserId: idOf('jonas') };
  // The elements are awaited one after the other, so the first share exists before the second is
  // sent. Sharing again with the same person gives a separate share, not the earlier one.
  const [first, second] = [await valueOf(execute(mara, share)), await valueOf(execute(mara, share))];
  expect(second).toMatchObject({ status: 'pending', recipient: { name: 'Jonas Okafor' } });
  expect(second.id).not.toBe(first.id);

  await jonas.refresh();
  // A pending share alone puts nothing on the recipient's shelf; the item appears once he accepts.
  expect(await titled(jonas, 'Clean the roaster')).toBeUndefined();
  await valueOf(execute(jonas, { kind: 'accept_share', shareId: second.id }));
  expect(await titled(jonas, 'Clean the roaster')).toMatchObject({ branchKind: 'shared' });
  await mara.refresh();
  const sent = await valueOf(mara.ask('library.shares', { direction: 'sent' }));
  // The revision is read from the refreshed list and not from `second`, because Jonas has accepted
  // the share since then.
  const { revision: expectedRevision } = sent.find(({ id }: any) => id === second.id);
  const revoke = { kind: 'revoke_share', shareId: second.id, expectedRevision };
  expect(await valueOf(execute(mara, revoke))).toMatchObject({ status: 'revoked' });
  await jonas.refresh();
  // Revoking reaches a share that was already accepted: the item leaves his shelf after the
  // refresh.
  expect(await titled(jonas, 'Clean the roaster')).toBeUndefined();
  // The other one still stands.
  await valueOf(execute(jonas, { kind: 'accept_share', shareId: first.id }));
  expect(await titled(jonas, 'Clean the roaster')).toMatchObject({ branchKind: 'shared' });

  const remove = { kind: 'delete', branchId: template.id, expectedRevision: template.revision };
  // Holding a shared item gives no right to delete its source. Neither this refusal nor the next
  // changes the template, so the same command can succeed below.
  expect(await execute(jonas, remove)).toMatchObject({ issue: 'forbidden' });
  expect(await execute(mara, { ...remove, expectedRevision: 7 })).toMatchObject({ issue: 'conflict' });
  const commandId = randomUUID();
  const gone = await valueOf(execute(mara, remove, commandId));
  // A deletion counts as a change: a template at revision 1 comes back at 2, with no actions left.
  expect(gone).toMatchObject({ title: 'Clean the roaster', revision: template.revision + 1 });
  expect([...gone.allowedActions]).toEqual([]);
  // Repeated with its old id, the command still succeeds, although the revision it expects is no
  // longer the current one.
  expect(await execute(mara, remove, commandId)).toMatchObject({ ok: true });
  await mara.refresh();
  expect(await titled(mara, 'Clean the roaster')).toBeUndefined();
});

test('a shared workflow replaces the version that the member had, or stands beside it', async () => {
  const share = await received(mara, 'Seasonal blend');
  const { sourceRevision, sourceContentHash, matches } = share.family;
  const [{ branchId, revision, contentHash, identical }] = matches;
  expect(identical).toBe(true);
  // The decision names the share and source exactly as the member saw them, so that a change in
  // between can be noticed.
  const resolve = {
    kind: 'resolve_workflow_share',
    shareId: share.id,
    expectedShareRevision: share.revision,
    expectedSourceRevision: sourceRevision,
    expectedSourceContentHash: sourceContentHash,
  };
  const replace = { ...resolve, decision: 'replace', target: { branchId, revision, contentHash } };
  // A source revision that does not match is a conflict and leaves the share pending, which the
  // accepted call after it depends on.
  expect(await execute(mara, { ...replace, expectedSourceRevision: 9 })).toMatchObject({ issue: 'conflict' });
  expect(await valueOf(execute(mara, replace))).toMatchObject({
    status: 'accepted',
    copiedBranchId: branchId,
  });
  // Exactly one item bears the title, with its old id and a revision one higher: it was replaced
  // in place, not copied beside.
  expect(
    (await list(mara, 'workflow_template')).filter((item: any) => item.title === 'Seasonal blend'),
  ).toEqual([expect.objectContaining({ id: branchId, revision: revision + 1 })]);
});

// Operation, payload and expected message. The random ids match no item, and the wording differs
// by operation: loading says the item is gone, forking says access is unavailable.
test.each<[string, object, string]>([
  ['library.recipients', {}, 'Use the visible people picker.'],
  ['library.load', { branchId: randomUUID() }, 'This library item is no longer available.'],
  [
    'library.execute',
    { command: { kind: 'fork', branchId: randomUUID() } },
    'Library access is unavailable.',
  ],
])('%s %o is refused in words', async (operation, payload, message) => {
  expect(await mara.ask(operation, payload, randomUUID())).toMatchObject({ ok: false, message });
});

test('what a task can be loaded from, and what its agent can be given', async () => {
  const templates = await valueOf(mara.ask('tasks.templates', {}));
  // Other templates and any order are allowed, since earlier tests have added and replaced items.
  expect(templates.map(({ title }: any) => title)).toEqual(
    expect.arrayContaining(['Weekly stock check', 'Answer a complaint', 'Compare freight offers']),
  );
  // Only the next call fails. The answer must still arrive, with connectors marked unavailable and
  // the skills in place.
  vi.spyOn(agentCatalogue, 'loadIntegrationCatalog').mockRejectedValueOnce(new Error('Offline'));
  const resources = await valueOf(mara.ask('tasks.agentResources', {}));
  expect(resources).toMatchObject({ skillsUnavailable: false, connectorsUnavailable: true });
  expect(resources.skills.map(({ token }: any) => token)).toContain('/house-style');
  expect(await mara.ask('tasks.agentResources', { models: 'refresh' })).toMatchObject({
    message: 'Model catalogue is unavailable.',
  });

  const command = (fields: object, commandId: string = randomUUID()) =>
    mara.ask('tasks.execute', { command: fields }, commandId);
  const create = { ...PLAIN_TASK, execution: 'agent', title: 'Write to the growers' };
  const { id: taskId, revision: expectedRevision } = await valueOf(command(create));
  const skill = resources.skills.find(({ token }: any) => token === '/house-style');
  // A pin names the skill's branch together with the revision and hash that were seen, so a later
  // change can be told apart.
  const { libraryBranchId: branchId, revision, contentHash } = skill;
  const setUp = {
    kind: 'configure_agent',
    taskId,
    expectedRevision,
    connectorServerIds: [],
    skillPins: [{ branchId, revision, contentHash }],
    preferences: { model_id: 'large', retry_limit: 3 },
  };
  const commandId = randomUUID();
  const configured = await valueOf(command(setUp, commandId));
  // The preferences land directly in the configuration, while the pin turns into an entry of
  // `skill_references`.
  expect(configured.agentConfiguration).toMatchObject({
    model_id: 'large',
    retry_limit: 3,
    skill_references: [{ library_branch_id: branchId, content_hash: contentHash }],
  });
  // The same id gives the first outcome again. With a new id the same fields are a new command,
  // whose expected revision has been used up.
  expect(await valueOf(command(setUp, commandId))).toMatchObject({ revision: configured.revision });
  expect(await command(setUp)).toMatchObject({ issue: 'conflict' });
  const later = { ...setUp, expectedRevision: configured.revision };
  expect(await command({ ...later, connectorServerIds: [randomUUID()] })).toMatchObject({
    message: 'A selected connector is no longer available.',
  });
  // Everything but the skill's revision is right here, so the refusal can only come from the pin.
  expect(
    await command({ ...later, skillPins: [{ branchId, revision: revision + 1, contentHash }] }),
  ).toMatchObject({ message: 'A selected skill changed. Refresh the resources.' });
});
