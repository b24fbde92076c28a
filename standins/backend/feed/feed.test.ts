/*
 * Checks the change feed from the side of a desktop: a Replica builds its copy from feed calls
 * alone, and the tests compare that copy with the tables or with a copy read from scratch. A
 * refresh asks for the head, reads again the collections the server names, then pages through the
 * changes and remembers the position for next time. Each test gets a fresh backend, so positions
 * and revisions do not carry over. The tests cover random changes by two members, positions that
 * are no longer served, changed fingerprints, and a chain of project, Library and task commands.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BackendControl } from '../control/listener.ts';
import { type Backend, startBackend } from '../main.ts';
import { FEED_COLLECTIONS } from '../store/collections.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let control: BackendControl;
beforeEach(async () => {
  backend = await startBackend({ control: true });
  if (backend.control) control = new BackendControl(backend.control);
});
afterEach(() => backend.close());

/**
 * Records by their feed key, a digest; each value also carries its collection, which a bootstrap
 * needs to find what it must drop.
 */
type Copy = Map<string, any>;

/** A desktop's copy of its organization, kept by the rules of the feed alone. */
class Replica {
  readonly #desktop: Desktop;
  readonly #organizationId: string;
  readonly #limit: number;
  readonly copy: Copy = new Map();
  /**
   * The position to send with the next head check. It starts empty, so the first refresh reports
   * no position and gets a resync; after that it holds the fingerprints and the upper revision of
   * the last page read.
   */
  #known: object = {};
  /**
   * The collections that the latest refresh had to read from the beginning.
   */
  resynced: readonly string[] = [];

  constructor(desktop: Desktop, organizationId: string, limit: number) {
    this.#desktop = desktop;
    this.#organizationId = organizationId;
    this.#limit = limit;
  }

  /**
   * Brings the copy up to date and returns the status of the head. The order matters: the head is
   * taken before the bootstrap, so that what changes while collections are being read lies after
   * the head's revision and still arrives with the pages.
   */
  async refresh(): Promise<string> {
    const scope = { target_organization_id: this.#organizationId };
    const head = await this.#desktop.rpc('check_cache_feed_head_v1', { ...this.#known, ...scope });
    this.resynced = head.resyncCollections;
    for (const collection of head.resyncCollections) await this.#bootstrap(collection);
    const known = this.#known as { known_revision?: number };
    let after = {};
    let revision = known.known_revision ?? head.headRevision;
    // Stays fixed for the whole run while revision moves on. From a known position of 40, entries
    // 41 and 43 make the next page ask for after_revision 43, still with since_revision 40.
    const since = revision;
    // Left out of the first request; the server's answer then sets the upper end for the remaining
    // pages, so that new changes cannot prolong the run.
    let until = {};
    // A current copy reads no page. Any other status reads at least one, also right after a
    // bootstrap, since only a page sets the position for the next refresh.
    for (let done = head.status === 'current'; !done;) {
      const page = await this.#desktop.rpc('read_cache_feed_page_v1', {
        ...after,
        after_revision: revision,
        page_limit: this.#limit,
        since_revision: since,
        ...scope,
        ...until,
      });
      for (const entry of page.entries) {
        // Strictly greater, also across pages: an entry sent twice or out of order fails here,
        // even if the copy would end up right.
        expect(entry.revision).toBeGreaterThan(revision);
        revision = entry.revision;
        if (entry.kind === 'record') this.#keep(entry.collection, entry.record, entry.key);
        else this.copy.delete(entry.key);
      }
      until = { until_revision: page.untilRevision };
      // Without a cursor this spreads to nothing, and the next request goes by after_revision
      // alone.
      after = page.nextCursor && {
        after_collection: page.nextCursor.collection,
        after_key: page.nextCursor.key,
      };
      done = page.done;
      this.#known = { known_fingerprints: page.fingerprints, known_revision: page.untilRevision };
    }
    return head.status;
  }

  async #bootstrap(collection: string): Promise<void> {
    // Drops the old records first, because pages list only what exists now: a record that has gone
    // or is no longer visible would otherwise stay in the copy. A Map allows deleting during its
    // own iteration.
    for (const [key, { collection: held }] of this.copy) if (held === collection) this.copy.delete(key);
    let afterId = '';
    for (let done = false; !done;) {
      const page = await this.#desktop.rpc('read_cache_feed_bootstrap_v1', {
        ...(afterId !== '' && { after_id: afterId }),
        page_limit: this.#limit,
        target_collection: collection,
        target_organization_id: this.#organizationId,
      });
      for (const record of page.records) {
        // Ids have to ascend as strings, since the last one is where the next page starts; a
        // record out of order could be skipped or read twice.
        expect(record.id > afterId).toBe(true);
        afterId = record.id;
        this.#keep(collection, record);
      }
      done = page.done;
    }
  }

  #keep(collection: string, record: any, key?: string): void {
    // Computes the key independently of the server. Feed entries bring a key, which must be the
    // same digest; bootstrap records bring none and are filed under this one. Only thus can a
    // later removal, which is applied by its key alone, hit a record from either source.
    const own = createHash('sha256')
      .update(`${this.#organizationId}/${collection}/${record.id}`)
      .digest('hex');
    expect(key ?? own).toBe(own);
    this.copy.set(own, { collection, ...record });
  }
}

/**
 * Writes a task in the same form as tasksOf, id, revision, status and title, and sorts the lines,
 * so that the order of arrival does not count.
 */
const tasksIn = (copy: Copy) =>
  [...copy.values()]
    .filter(({ collection }) => collection === 'tasks')
    .map(({ id, payload }) => `${id} ${payload.revision} ${payload.status} ${payload.title}`)
    .toSorted();

/**
 * What the member sees in the table itself, as the measure for the copy. The limit leaves room for
 * the random test, which adds at most 60 tasks: 12 rounds of up to 5 changes.
 */
async function tasksOf(desktop: Desktop): Promise<string[]> {
  const rows = await desktop.rows('tasks', { select: 'id,revision,status,title', limit: '200' });
  return rows.map(({ id, revision, status, title }) => `${id} ${revision} ${status} ${title}`).toSorted();
}

test('pages of the feed add up to the tables after random changes by two members', async () => {
  const people = [await Desktop.signedIn(backend, 'mara'), await Desktop.signedIn(backend, 'tomas')] as const;
  const organizationId = await people[0].organizationId();
  // Three entries a page, so that runs with more changes than that have to go through cursors and
  // upper ends.
  const replicas = people.map((desktop) => new Replica(desktop, organizationId, 3));
  for (const replica of replicas) expect(await replica.refresh()).toBe('resync');
  const [mara] = replicas;
  expect(mara?.resynced).toEqual(FEED_COLLECTIONS);
  // One private project and one policy each, whatever others have.
  const kinds = [...(mara?.copy.values() ?? [])].filter(
    ({ collection, payload }) => collection === 'managed_configurations' || payload.kind === 'private',
  );
  expect(kinds).toHaveLength(2);

  let seed = 7;
  // A small generator with a fixed seed, so each run draws the same numbers. From 7 the first
  // product is 337897, and with a limit of 5 the draw is 2. The products stay far below 2^53, so
  // they remain exact.
  const random = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  const userIds = await Promise.all(
    people.map(async (desktop) => (await desktop.call('GET', '/auth/v1/user')).body.id),
  );
  for (let round = 0; round < 12; round += 1) {
    // Counts down to zero inclusive, so a draw of 0 to 4 makes one to five changes.
    for (let change = random(5); change >= 0; change -= 1) {
      const actor = random(2);
      const desktop = people[actor] ?? people[0];
      const rows = await desktop.rows('tasks', { select: 'id,revision', limit: '200', order: 'id.asc' });
      const { id, revision } = rows[random(rows.length)];
      // The revision was read just before, so it is not what causes a refusal. The commands below
      // go through call and nobody reads their answers, because many draws do not fit the task's
      // state.
      const target = { command_key: randomUUID(), expected_revision: revision, target_task_id: id };
      // Refusals belong to it: they must leave no trace in the feed.
      await [
        () => desktop.newTask(`Task ${round}.${change}`),
        () =>
          desktop.call('POST', '/rest/v1/rpc/set_task_execution_status_command', {
            ...target,
            target_status: 'completed',
          }),
        () =>
          desktop.call('POST', '/rest/v1/rpc/reassign_task_command', {
            ...target,
            new_owner_id: userIds[1 - actor],
          }),
        () => desktop.call('POST', '/rest/v1/rpc/resolve_task_share', { ...target, decision: 'accept' }),
        () => desktop.call('POST', '/rest/v1/rpc/resolve_task_share', { ...target, decision: 'cancel' }),
      ][random(5)]?.();
    }
    for (const [index, replica] of replicas.entries()) {
      await replica.refresh();
      // Each copy is measured against its own member's rows, since the two do not see the same
      // tasks.
      expect(tasksIn(replica.copy)).toEqual(await tasksOf(people[index] ?? people[0]));
      // Nothing happened since the refresh before, so the position it stored must count as up to
      // date.
      expect(await replica.refresh()).toBe('current');
    }
  }
});

test('a position that cannot be served any more begins anew, and a run under way is told so', async () => {
  const desktop = await Desktop.signedIn(backend, 'mara');
  const organizationId = await desktop.organizationId();
  const head = await desktop.rpc('check_cache_feed_head_v1', { target_organization_id: organizationId });
  // Plays the part of a desktop that stored its position here and asks again later.
  const known = { known_fingerprints: head.fingerprints, known_revision: head.headRevision };
  const check = () =>
    desktop.rpc('check_cache_feed_head_v1', { ...known, target_organization_id: organizationId });
  expect((await check()).status).toBe('current');
  await desktop.newTask('One more');
  expect((await check()).status).toBe('changed');

  const page = {
    after_revision: 1,
    page_limit: 1,
    since_revision: 1,
    target_organization_id: organizationId,
  };
  // With one entry a page this opens a run without finishing it; its untilRevision is what marks
  // the later request as a continuation.
  const first = await desktop.rpc('read_cache_feed_page_v1', page);
  await control.change({ change: 'forget_changes', organizationId });
  expect(await check()).toMatchObject({ status: 'resync', resyncCollections: FEED_COLLECTIONS });
  // The same request without an upper end counts as the start of a run and gets an empty page that
  // says resync. With the upper end, below, it is a run under way and gets status 410 instead.
  expect(await desktop.rpc('read_cache_feed_page_v1', page)).toMatchObject({
    resync: true,
    entries: [],
    done: true,
  });
  const late = await desktop.call('POST', '/rest/v1/rpc/read_cache_feed_page_v1', {
    ...page,
    until_revision: first.untilRevision,
  });
  expect([late.status, late.body.code]).toEqual([410, 'PT410']);
});

test('a member who came to see other records reads everything again, and the Library stays', async () => {
  const desktop = await Desktop.signedIn(backend, 'mara');
  const scope = { target_organization_id: await desktop.organizationId() };
  const { fingerprints } = await desktop.rpc('check_cache_feed_head_v1', scope);
  const userId = (await desktop.call('GET', '/auth/v1/user')).body.id;
  await control.change({
    change: 'change_fingerprint',
    organizationId: scope.target_organization_id,
    userId,
  });
  const head = await desktop.rpc('check_cache_feed_head_v1', scope);
  // Only the organization's fingerprint may move. If the Library's moved as well, its collections
  // would be read again for no reason.
  expect(head.fingerprints.organization).not.toBe(fingerprints.organization);
  expect(head.fingerprints.library).toBe(fingerprints.library);
});

test('whatever one member does reaches the copies of all others', async () => {
  const people = ['mara', 'henrik', 'elif'] as const;
  const [mara, henrik, elif] = await Promise.all([
    Desktop.signedIn(backend, 'mara'),
    Desktop.signedIn(backend, 'henrik'),
    Desktop.signedIn(backend, 'elif'),
  ]);
  const organizationId = await mara.organizationId();
  const replicaOf = (desktop: Desktop) => new Replica(desktop, organizationId, 20);
  const copies = [mara, henrik, elif].map((desktop) => ({ desktop, replica: replicaOf(desktop) }));
  // Refreshes first and then turns the records into sorted JSON lines, so that only contents
  // count: a followed copy and a new one fill their maps in different orders.
  const contentsOf = async (replica: Replica) => {
    await replica.refresh();
    return [...replica.copy.values()].map((record) => JSON.stringify(record)).toSorted();
  };
  /** A copy that followed every change holds what a new one reads. */
  const settle = async (step: string) => {
    for (const [index, { desktop, replica }] of copies.entries()) {
      // The followed copy goes by feed entries from its last position, while the new one
      // bootstraps everything. Reading them one after the other, with no command in between, makes
      // any difference a fault of the feed.
      const [followed, read] = [await contentsOf(replica), await contentsOf(replicaOf(desktop))];
      expect(followed, `${people[index]}: ${step}`).toEqual(read);
    }
  };
  const idOf = (person: (typeof people)[number]) =>
    backend.members.find(({ email }) => email.startsWith(`${person}@`))?.id;
  const command = (name: string, input: object, desktop = mara) =>
    desktop.rpc(name, { command_key: randomUUID(), ...input });
  await settle('first refresh');

  const { project } = await command('create_project_command', {
    target_organization_id: organizationId,
    project_name: 'Tasting room',
    project_icon: 'box',
    project_memory: true,
    project_brief: '',
    project_workspace: {
      id: 'tasting',
      label: 'Tasting room',
      owner_id: idOf('mara'),
      device_id: 'laptop',
      shared_id: 'tasting',
    },
    project_members: [],
  });
  const place = { target_project_id: project.id };
  // Reads the revision anew for each command, because the commands before may have raised it and a
  // remembered one would be out of date.
  const projectNow = async () => {
    const [{ revision }] = await mara.rows('projects', { select: 'revision', id: `eq.${project.id}` });
    return { ...place, expected_revision: revision };
  };
  // A role adds or changes a member, and null takes the member out. Tasks without an assignment of
  // their own have mara as the default recipient.
  const setRole = async (person: (typeof people)[number], role: string | null) =>
    command('set_project_member_command', {
      ...(await projectNow()),
      member_user_id: idOf(person),
      member_role: role,
      handover: { defaultRecipientId: idOf('mara'), assignments: [] },
    });
  await setRole('henrik', 'editor');
  await settle('a colleague joins an empty project');

  const [template] = await mara.rows('library_branches', {
    select: 'id,revision,content_hash',
    owner_user_id: `eq.${idOf('mara')}`,
    component_type: 'eq.task_template',
    container_branch_id: 'is.null',
    limit: '1',
  });
  await command('fork_library_branch_in_project', {
    ...place,
    expected_source_content_hash: template.content_hash,
    expected_source_revision: template.revision,
    source_branch_id: template.id,
    target_organization_id: organizationId,
  });
  // Henrik joined before the template was there and elif joins after it, so the feed has to
  // deliver it both as a new record and as one that existed before she could see it.
  await setRole('elif', 'viewer');
  await settle('another joins one with a template');
  await setRole('elif', null);
  await settle('she leaves it');

  const [share] = await command('share_library_branch', {
    recipient_user_ids: [idOf('henrik')],
    share_expires_at: null,
    target_branch_id: template.id,
  });
  const answer = { accept: true, target_share_id: share.id };
  // Taken from henrik's answer, since mara's revocation has to name the revision that the share
  // has after he accepted.
  const { revision } = await henrik.rpc('respond_to_library_share', answer);
  await settle('a template is shared');
  await mara.rpc('revoke_library_share', { expected_share_revision: revision, target_share_id: share.id });
  await settle('it is taken back');

  const { task } = await mara.newTask('Book the tasting');
  const comment = { comment_attachments: [], comment_body: 'For twelve.', comment_key: randomUUID() };
  // Goes through rpc directly, because a comment carries its own comment_key in place of the
  // command_key that the helper adds.
  await mara.rpc('finalize_task_comment', { ...comment, target_task_id: task.id });
  const target = { target_task_id: task.id };
  const offer = { ...target, expected_revision: task.revision, new_owner_id: idOf('henrik') };
  const offered = await command('reassign_task_command', offer);
  await settle('a task with a comment is offered');
  // Names the revision returned by the offer, not the one from the task's creation, which the
  // offer has made outdated.
  const decision = { ...target, expected_revision: offered.revision, decision: 'accept' };
  await command('resolve_task_share', decision, henrik);
  await settle('it is accepted');

  await command('archive_project_command', { ...(await projectNow()), templates: 'move' });
  await settle('the project is archived');
});
