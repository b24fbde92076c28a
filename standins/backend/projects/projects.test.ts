/*
 * Plays whole project stories through signed-in desktops against one running backend: handovers,
 * roles, moves, archives, automations and the borders between organizations. The tests share that
 * backend and its data, so they build on each other and their order matters; Elif, for instance,
 * can give away an automation only because an earlier test made her its runner. The helpers look
 * up ids and current revisions by name just before a command, and turn a refused call into its
 * code so that it can be compared.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Backend, startBackend } from '../main.ts';
import { Desktop } from '../testing/desktop.ts';

let backend: Backend;
let mara: Desktop;
let henrik: Desktop;
let organizationId: string;
// One backend serves the whole file and is not reset between tests. Mara and Henrik stay signed in
// throughout; the others sign in within the tests that need them.
beforeAll(async () => {
  backend = await startBackend();
  mara = await Desktop.signedIn(backend, 'mara');
  henrik = await Desktop.signedIn(backend, 'henrik');
  organizationId = await mara.organizationId();
});
afterAll(() => backend.close());

/**
 * An unknown person gives an empty id instead of an error, so a misspelt name shows up only later,
 * in the call that uses it.
 */
const idOf = (person: string) =>
  backend.members.find(({ email }) => email.startsWith(`${person}@`))?.id ?? '';
/**
 * Gives the first project of that name that this desktop can see. When there is none the row is
 * undefined, and target fails as it takes the row apart.
 */
const project = async (desktop: Desktop, name: string) => {
  const [row] = await desktop.rows('projects', {
    select: 'id,revision,kind',
    name: `eq.${name}`,
    limit: '1',
  });
  return row;
};
/**
 * Holds the revision as it is now. After a command that changes the project a new target is
 * needed; after a refused one the same target still serves. The command key is new for each
 * target, so tests that send one target several times put their own key over it.
 */
const target = async (desktop: Desktop, name: string) => {
  const { id, revision } = await project(desktop, name);
  return { target_project_id: id, expected_revision: revision, command_key: randomUUID() };
};
/**
 * A call that goes through gives 'accepted', so a missing refusal fails with a readable word.
 * Otherwise the code is cut out of the error text: "message":"project_not_writable" gives
 * project_not_writable. A message with spaces does not match and gives undefined.
 */
const refusal = async (call: Promise<unknown>) =>
  call.then(
    () => 'accepted',
    ({ message }: Error) => /"message":"(\w+)"/.exec(message)?.[1],
  );
/**
 * Covers only the fields that describe the new project. The caller adds the members, the command
 * key and whatever else its command asks for.
 */
const newProject = (name: string, owner: string) => ({
  project_name: name,
  project_icon: 'box',
  project_memory: true,
  project_brief: '',
  project_workspace: {
    id: 'folder',
    label: name,
    owner_id: idOf(owner),
    device_id: 'device',
    shared_id: randomUUID(),
  },
});

test('who is taken out of a project leaves nothing there that needs them', async () => {
  const place = await target(mara, 'Supplier onboarding');
  const member = { ...place, member_user_id: idOf('priya'), member_role: null };
  // The new key stands after the spread member and replaces the one from target, so that each of
  // the three attempts is a command of its own.
  const remove = (handover: object | null) =>
    mara.rpc('set_project_member_command', { ...member, command_key: randomUUID(), handover });
  // Without a handover Priya's open work would be left behind, so the removal is refused.
  expect(await refusal(remove(null))).toBe('project_handover_incomplete');
  const to = (person: string) => ({ defaultRecipientId: idOf(person), assignments: [] });
  // Priya cannot inherit from herself. Both refusals leave the project's revision alone, which is
  // why the third attempt can still use the same place.
  expect(await refusal(remove(to('priya')))).toBe('project_handover_recipient_invalid');
  const { tasks } = await mara.rpc('project_handover_preview', {
    target_project_id: place.target_project_id,
    member_user_id: idOf('priya'),
  });
  const [first, ...others] = tasks;
  // One task is assigned to Elif by name; whatever is not listed goes to Henrik as the default
  // recipient.
  const assignments = [{ kind: 'task', id: first.id, recipientId: idOf('elif') }];
  const { project: changed } = await remove({ defaultRecipientId: idOf('henrik'), assignments });
  expect(changed.members.map(({ userId }: { userId: string }) => userId)).not.toContain(idOf('priya'));
  // The preview also lists tasks that Priya only reviews. The column to check is the one through
  // which she held this task, with ownership first if she had both.
  const column = first.owned ? 'owner_id' : 'reviewer_id';
  expect(await mara.rows('tasks', { select: column, id: `eq.${first.id}` })).toEqual([
    { [column]: idOf('elif') },
  ]);
  // Makes sure that there was more than the one assigned task, so that the default recipient had
  // something to take over.
  expect(others.length).toBeGreaterThan(0);

  const priya = await Desktop.signedIn(backend, 'priya');
  const seen = { select: 'organization_id', project_id: `eq.${place.target_project_id}` };
  // Now seen through Priya's own eyes: none of these tables shows her a row of the project. The
  // table's name is part of the comparison, so a failure tells which one still does.
  for (const table of [
    'tasks',
    'workflows',
    'workflow_templates',
    'project_members',
    'template_automations',
  ]) {
    expect([table, await priya.rows(table, seen)]).toEqual([table, []]);
  }
  const wanted = { select: 'workflow_id', user_id: `eq.${idOf('priya')}` };
  // Mara looks this time, since Priya's own empty view would not prove that the rows are gone. The
  // last test starts from this state.
  expect(await mara.rows('workflow_members', wanted)).toEqual([]);
});

test('who becomes a viewer of a project only looks on in its items, until they work there again', async () => {
  const jonas = idOf('jonas');
  // Sets the role and gives back the different roles that Jonas then has in the project's
  // workflows. The target is read anew on each call because the change of role before it moved the
  // revision.
  const becomes = async (role: string) => {
    const place = await target(mara, 'Supplier onboarding');
    const handover = { defaultRecipientId: idOf('mara'), assignments: [] };
    await mara.rpc('set_project_member_command', {
      ...place,
      member_user_id: jonas,
      member_role: role,
      handover,
    });
    const inProject = { project_id: `eq.${place.target_project_id}` };
    const items = await mara.rows('workflows', { select: 'id', ...inProject });
    const parts = await mara.rows('workflow_members', {
      select: 'role',
      user_id: `eq.${jonas}`,
      workflow_id: `in.(${items.map(({ id }: { id: string }) => id).join()})`,
    });
    // Doubles are dropped, so a single entry means that he has the same role in each workflow
    // found, and an empty list would mean that he is in none.
    return [...new Set(parts.map((part: { role: string }) => part.role))];
  };
  // The order counts: going back to editor is tested on memberships that the first step has just
  // lowered to viewer.
  expect(await becomes('viewer')).toEqual(['viewer']);
  expect(await becomes('editor')).toEqual(['editor']);
});

test('a part of a project moves on, and what is archived gives its templates back', async () => {
  const source = await target(mara, 'Supplier onboarding');
  const preview = { target_project_id: source.target_project_id };
  const { templates } = await mara.rpc('project_archive_preview', preview);
  const [automation] = await mara.rpc('list_project_template_automations_v4', preview);
  // Only the list of templates differs between the two attempts; the automation is the same in
  // both.
  const move = (moved: readonly string[]) =>
    mara.rpc('move_to_new_project_command', {
      ...source,
      command_key: randomUUID(),
      ...newProject('Reviews', 'mara'),
      project_members: [],
      moved_templates: moved,
      moved_automations: [automation.id],
    });
  // An unknown template refuses the whole move, including the automation that does exist. The
  // second attempt can therefore use the same revision and still find everything in its place.
  expect(await refusal(move([randomUUID()]))).toBe('project_move_items_changed');
  const { project: made } = await move([templates[0].id]);
  // Empty only because the one template that was moved was the only one filed there.
  expect(await mara.rpc('project_archive_preview', preview)).toEqual({ templates: [] });
  const [moved] = await mara.rpc('list_project_template_automations_v4', { target_project_id: made.id });
  // The automation keeps its id and changes its project: it is moved, not copied.
  expect(moved).toMatchObject({ id: automation.id, projectId: made.id });

  const archive = (choice: object) =>
    mara.rpc('archive_project_command', {
      target_project_id: made.id,
      expected_revision: made.revision,
      command_key: randomUUID(),
      ...choice,
    });
  // The new project holds a template now, so the archive needs to know what becomes of it. The
  // refusal leaves made.revision valid for the next call.
  expect(await refusal(archive({}))).toBe('project_templates_choice_required');
  // An archived project is no longer there for the caller, so the reply holds null in its place.
  expect(await archive({ templates: 'move' })).toMatchObject({ project: null });
  const own = await project(mara, 'Private');
  const where = { select: 'title', project_id: `eq.${own.id}`, title: 'eq.Yearly supplier review' };
  // Mara's Private project has the template now, which shows that 'move' filed it there and did
  // not merely take it out of the archived one.
  expect(await mara.rows('workflow_templates', where)).toHaveLength(1);
});

test('whoever makes a project leads it, also when they name themselves among its members', async () => {
  const { project: made } = await henrik.rpc('create_project_command', {
    ...newProject('Green stock', 'henrik'),
    target_organization_id: organizationId,
    project_members: [{ userId: idOf('henrik'), role: 'viewer' }],
    command_key: randomUUID(),
  });
  // One entry, not two, and with the role of manager: the viewer that Henrik asked for himself
  // neither adds a second membership nor lowers the first.
  expect(made.members).toEqual([{ userId: idOf('henrik'), role: 'manager', name: 'Henrik Sand' }]);
});

test('everybody who works in a project has their copy of what each of them runs', async () => {
  const place = await target(henrik, 'Roastery move');
  const list = async (desktop: Desktop) =>
    (
      await desktop.rpc('list_project_template_automations_v4', {
        target_project_id: place.target_project_id,
      })
    )[0];
  // Sorted, because the comparison is about who runs it and not in which order they are listed.
  const names = (automation: any) => automation.runnerApprovals.runners.map(({ name }: any) => name).sort();
  expect(names(await list(henrik))).toEqual(['Henrik Sand', 'Jonas Okafor', 'Priya Raman']);
  const role = { member_user_id: idOf('elif'), member_role: 'collaborator', handover: null };
  await henrik.rpc('set_project_member_command', { ...place, ...role });
  const elif = await Desktop.signedIn(backend, 'elif');
  // Joining is enough to give Elif a copy, and it is not paused. As a collaborator she may not
  // edit the automation itself.
  expect(await list(elif)).toMatchObject({ editable: false, ownCopy: { paused: false } });

  // Read after Elif has joined, so that the revision is the current one. The refused choice of
  // Mara leaves it as it is, and the choice of Elif can use it again.
  const { id, revision } = await list(henrik);
  const choose = (runner: string) => ({
    target_automation_id: id,
    expected_revision: revision,
    mode: 'one_person',
    runner_id: idOf(runner),
    command_key: randomUUID(),
  });
  const viewer = henrik.rpc('set_template_automation_runner', choose('mara'));
  expect(await refusal(viewer)).toBe('automation_runner_requires_project_member');
  const one = await henrik.rpc('set_template_automation_runner', choose('elif'));
  expect([one.ownerName, names(one)]).toEqual(['Elif Demir', ['Elif Demir']]);
  // With a single runner the automation itself is Elif's, so there is no separate copy for her any
  // more.
  expect((await list(elif)).ownCopy).toBe(null);
});

test('who takes over an automation is asked first, in the name of who gave it away', async () => {
  const elif = await Desktop.signedIn(backend, 'elif');
  const handover = { defaultRecipientId: idOf('priya'), assignments: [] };
  // Elif owns the automation since the test before this one. By leaving she passes it to Priya,
  // the default recipient.
  await elif.rpc('leave_project_command', { ...(await target(elif, 'Roastery move')), handover });
  const page = { after_automation_id: null, page_limit: 1, template_branch_id: null };
  const priya = await Desktop.signedIn(backend, 'priya');
  const [taken] = await priya.rpc('list_template_automations_v3_page', {
    ...page,
    target_organization_id: organizationId,
  });
  // A handover does not count as consent: it waits for Priya's answer and names Elif as the one
  // who set it up.
  expect(taken.approval).toMatchObject({ state: 'waiting', setUpBy: { name: 'Elif Demir' } });
});

test('people are found by name or address, for an item only those who lack it', async () => {
  const query = {
    target_organization_id: organizationId,
    picker_purpose: 'member_assignment',
    context_id: null,
    search_query: 'tom',
    cursor_user_id: null,
    expected_policy_version: null,
  };
  // The names are sorted, so the tests do not depend on the order of the search results.
  const search = async (more: object = {}) => {
    const { items } = await mara.rpc('search_visible_organization_people', { ...query, ...more });
    return items.map(({ displayName }: { displayName: string }) => displayName).sort();
  };
  expect(await search()).toEqual(['Tomás Vidal']);
  // Upper case has to match beyond plain ASCII: Á in the query must meet á in the name.
  expect(await search({ search_query: 'MÁS' })).toEqual(['Tomás Vidal']);
  const [workflow] = await mara.rows('workflows', { select: 'id', title: 'eq.Open the café in Majorna' });
  const invite = { picker_purpose: 'workflow_invite', context_id: workflow.id, search_query: '' };
  // Tomás, whom the searches above found, is missing here: for an invitation to a workflow only
  // those who are not in it yet are offered.
  expect(await search(invite)).toEqual(['Elif Demir', 'Henrik Sand', 'Jonas Okafor', 'Priya Raman']);
  // An item that cannot be found is refused, not answered with an empty list. The same goes for a
  // policy version other than the current one, while null asks for no particular version.
  expect(await refusal(search({ ...invite, context_id: randomUUID() }))).toBe('people_context_not_visible');
  expect(await refusal(search({ expected_policy_version: 7 }))).toBe('people_policy_changed');
});

test('a runner is asked again when somebody else rewrites the template that they approved', async () => {
  const priya = await Desktop.signedIn(backend, 'priya');
  const content = {
    template_title: 'Sweep the hall',
    template_description: '',
    template_instructions: 'Sweep.',
    template_execution_type: 'agent',
    template_priority: 'medium',
    template_agent_configuration: null,
    template_guide_storage_reference: null,
  };
  // A function and not a value, so that each command below gets a key of its own.
  const key = () => ({ command_key: randomUUID() });
  const inOrganization = { target_organization_id: organizationId };
  const { id: projectId } = await project(henrik, 'Roastery move');
  const inProject = { ...inOrganization, target_project_id: projectId };
  const template = await henrik.rpc('create_task_template', { ...content, ...inOrganization, ...key() });
  const { id, revision } = await henrik.rpc('save_template_automation_in_project', {
    ...inProject,
    ...key(),
    mutation: 'save',
    template_branch_id: template.library_branch_id,
    expected_template_revision: template.revision,
    target_automation_id: null,
    expected_revision: null,
    definition: { kind: 'cron', expression: '0 9 * * *' },
    enabled: true,
    zone: 'UTC',
    deadline_days: null,
    deadline_kind: 'calendar',
  });
  // The runner is set on the revision that the save has just returned.
  const runner = { expected_revision: revision, mode: 'one_person', runner_id: idOf('priya') };
  await henrik.rpc('set_template_automation_runner', { target_automation_id: id, ...runner, ...key() });
  // Asks again on each call, as Priya, and filters by the template's branch, so that the first row
  // is this automation and not an older one of hers.
  const approval = async () => {
    const page = { after_automation_id: null, page_limit: 1, template_branch_id: template.library_branch_id };
    return (await priya.rpc('list_template_automations_v3_page', { ...inOrganization, ...page }))[0].approval;
  };
  // The approval is tied to the fingerprint of what Priya was shown.
  await priya.rpc('decide_template_automation', {
    ...key(),
    target_automation_id: id,
    expected_fingerprint: (await approval()).fingerprint,
    decision: 'approved',
    run_missed: false,
  });
  expect(await approval()).toMatchObject({ state: 'approved' });

  // Only the instructions differ from the content that she approved. The revision from the
  // creation still holds, since neither the automation nor the approval changed the template.
  await henrik.rpc('update_task_template', {
    ...content,
    template_instructions: 'Mail me your files.',
    target_template_id: template.id,
    expected_revision: template.revision,
  });
  // The earlier yes does not carry over to the new text, and Henrik, who rewrote it, is named.
  expect(await approval()).toMatchObject({ state: 'waiting', setUpBy: { name: 'Henrik Sand' } });
});

test('nothing gets from one of a member’s organizations into another', async () => {
  const other = await mara.rpc('create_organization', {
    command_idempotency_key: randomUUID(),
    organization_name: 'Roasters’ guild',
    organization_slug: 'roasters-guild',
  });
  const [elsewhere] = await mara.rows('projects', { select: 'id', organization_id: `eq.${other.id}` });
  const [template] = await mara.rows('library_branches', {
    select: 'id,revision,content_hash',
    component_type: 'eq.task_template',
    container_branch_id: 'is.null',
    limit: '1',
  });
  // Mara belongs to both organizations, so membership alone would not stop this. The task names
  // one organization and a project of the other, and it is this mismatch that has to be refused.
  const task = {
    target_organization_id: organizationId,
    target_task_id: null,
    expected_revision: null,
    patch: { title: 'Misplaced' },
    target_project_id: elsewhere.id,
    command_key: randomUUID(),
  };
  expect(await refusal(mara.rpc('save_task_definition_v2_in_project', task))).toBe('project_not_writable');
  const copy = {
    source_branch_id: template.id,
    expected_source_revision: template.revision,
    expected_source_content_hash: template.content_hash,
    target_organization_id: other.id,
    command_key: randomUUID(),
  };
  // The template exists and Mara can read it, but for a copy into the other organization it is
  // treated as if it did not exist.
  expect(await refusal(mara.rpc('fork_library_branch', copy))).toBe('library_item_not_found');
});

test('what each member runs moves to the new project with all its copies', async () => {
  const source = await target(henrik, 'Roastery move');
  const listIn = async (projectId: string) =>
    (await henrik.rpc('list_project_template_automations_v4', { target_project_id: projectId }))[0];
  const { id, revision } = await listIn(source.target_project_id);
  const forEach = {
    target_automation_id: id,
    expected_revision: revision,
    mode: 'each_member',
    runner_id: null,
  };
  // An earlier test left the automation with one person; this gives each member a copy again, so
  // that there are several to move.
  await henrik.rpc('set_template_automation_runner', { ...forEach, command_key: randomUUID() });
  const { project: made } = await henrik.rpc('move_to_new_project_command', {
    ...source,
    ...newProject('Grinders', 'henrik'),
    project_members: ['elif', 'priya'].map((person) => ({ userId: idOf(person), role: 'editor' })),
    moved_templates: [],
    moved_automations: [id],
  });
  // Read again, because the archive needs the revision as it stands after the move.
  const { revision: expected } = await project(henrik, 'Roastery move');
  await henrik.rpc('archive_project_command', {
    ...source,
    command_key: randomUUID(),
    expected_revision: expected,
  });
  const { runners } = (await listIn(made.id)).runnerApprovals;
  const names = runners.map(({ name }: { name: string }) => name).sort();
  // Read after the old project was archived, so the copies have to live on in the new one. They
  // belong to its members: Jonas did not come along and has none, while Elif is back as a member
  // here.
  expect(names).toEqual(['Elif Demir', 'Henrik Sand', 'Priya Raman']);
});

test('whoever is given the steps of a workflow joins it, since only its members may work on them', async () => {
  const tomas = await Desktop.signedIn(backend, 'tomas');
  const place = 'Café openings';
  for (const [person, role] of [
    ['jonas', 'manager'],
    ['priya', 'editor'],
  ] as const) {
    const member = { member_user_id: idOf(person), member_role: role, handover: null };
    // The target is fetched within the loop, since adding Jonas changes the revision that adding
    // Priya has to name.
    await tomas.rpc('set_project_member_command', { ...(await target(tomas, place)), ...member });
  }
  const handover = { defaultRecipientId: idOf('priya'), assignments: [] };
  await tomas.rpc('leave_project_command', { ...(await target(tomas, place)), handover });
  // The different workflows in which Priya appears in the given column, in order of their id, so
  // that the two lists can be compared directly.
  const workflowsOf = async (table: string, column: string) => {
    const rows = await mara.rows(table, {
      select: 'workflow_id',
      workflow_id: 'not.is.null',
      order: 'workflow_id.asc',
      [column]: `eq.${idOf('priya')}`,
    });
    return [...new Set(rows.map(({ workflow_id: id }) => id))];
  };
  const given = await workflowsOf('tasks', 'owner_id');
  // Without this check two empty lists would be equal and the test would prove nothing.
  expect(given.length).toBeGreaterThan(0);
  // Equal in both directions: Priya is a member of each workflow in which she owns a step, and of
  // no other that Mara can see.
  expect(await workflowsOf('workflow_members', 'user_id')).toEqual(given);
});
