/*
 * Creates the sample organization and everything in it, in an order where each part can use the
 * ids of the parts before it. Members come first, then projects, then tasks, library, boards and
 * workflows. The sample data refers to people and projects by key, and `idOf` and the `projects`
 * map turn those keys into the ids of this run. One store, with a clock that moves as it is read,
 * is shared by all the steps. The seeded members are returned for later steps such as connecting
 * mail.
 */
import { randomUUID } from 'node:crypto';
import { sha256 } from '../../../main/support/digest.ts';
import { Clock, timestamp } from '../clock.ts';
import { admitMember } from '../procedures/organizations.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { Database } from '../store/database.ts';
import { RowStore } from '../store/rows.ts';
import { addBoardItem, addBoardTemplate } from './board.ts';
import { addChecklistTemplate, addOpening } from './cafe-openings.ts';
import { addLibrary } from './library.ts';
import { addProjects } from './projects.ts';
import { SUPPLIER_BOARD } from './supplier-board.ts';
import { OPENINGS, PEOPLE, PROJECTS, type Person, type Project, SUPPLIERS, TASKS } from './work.ts';

const DOMAIN = 'northfold.example';
const DAY = 86_400_000;

export interface SeededMember {
  readonly id: string;
  readonly organizationId: string;
  readonly email: string;
  readonly name: string;
  readonly role: string;
}

/**
 * `Object.keys` is typed as plain strings. The cast keeps the literal keys, which holds for the
 * constant records passed here.
 */
const keysOf = <Key extends string>(record: Readonly<Record<Key, unknown>>) => Object.keys(record) as Key[];

/** Fills an empty database with one small organization at work. All its identifiers are new each time. */
export function seedOrganization(
  database: Database,
  accounts: Accounts,
  passwordHash: string,
  now: number,
): SeededMember[] {
  // The work began two weeks ago and has moved on every half hour since.
  let moment = now - 14 * DAY;
  // Each call of this function moves the time on by 1/48 of a day, which is 30 minutes, and stops
  // at `now`. Fourteen days hold 672 such steps, so later calls all give `now` and no moment lies
  // in the future.
  const store = new RowStore(database, new Clock(() => (moment = Math.min(moment + DAY / 48, now))));
  // Gives the date part of a timestamp relative to today: -1 is yesterday and 0 is today. It
  // counts from `now`, not from the moving clock.
  const day = (days: number) => timestamp(now + days * DAY).slice(0, 10);

  const organizationId = store.save('organizations', {
    id: randomUUID(),
    name: 'Northfold Coffee',
    slug: 'northfold-coffee',
    website_domain: DOMAIN,
    creator_email_domain: DOMAIN,
  }).id;
  // The key of a person becomes the local part of the address. The account comes first, because
  // profile and membership need its id. The job title is saved after `admitMember`, under the same
  // organization and user.
  const members = keysOf(PEOPLE).map((person) => {
    const { name, job, role } = PEOPLE[person];
    const { id, email } = accounts.add(`${person}@${DOMAIN}`, passwordHash, true);
    store.save('profiles', { user_id: id, display_name: name });
    admitMember(store, organizationId, id, role);
    store.save('organization_members', { organization_id: organizationId, user_id: id, job_title: job });
    return { person, id, email, name, role };
  });
  // Needs the finished member list, so it can only be used from here on.
  const idOf = (person: Person): string => members.find((member) => member.person === person)?.id ?? '';

  store.save('organization_invites', {
    id: randomUUID(),
    organization_id: organizationId,
    email: `noor@${DOMAIN}`,
    display_name: 'Noor Haddad',
    invited_by: idOf('mara'),
    expires_at: timestamp(now + 30 * DAY),
  });

  // Filled by the loop below and read by tasks, library, boards and workflows, so the loop has to
  // come before them.
  const projects = new Map<Project, string>();
  for (const project of keysOf(PROJECTS)) {
    const { name, icon, brief, lead, members: people } = PROJECTS[project];
    const id = randomUUID();
    projects.set(project, id);
    store.save('projects', {
      id,
      organization_id: organizationId,
      name,
      icon,
      brief,
      created_by: idOf(lead),
      // A shared project has a folder, which lies on its lead's computer.
      workspace: { id: randomUUID(), label: name, owner_id: idOf(lead), device_id: randomUUID() },
    });
    // Membership comes from this list alone. The lead is made manager when met in it, so a lead
    // must also be listed among the members.
    for (const person of people) {
      store.save('project_members', {
        organization_id: organizationId,
        project_id: id,
        user_id: idOf(person),
        role: person === lead ? 'manager' : 'editor',
        added_by: idOf(lead),
      });
    }
  }

  addTasks(store, organizationId, projects, idOf, day);
  addLibrary(store, { organizationId, idOf, projects });

  const place = {
    organizationId,
    projectId: projects.get('suppliers') ?? '',
    ownerId: idOf('mara'),
    memberIds: PROJECTS.suppliers.members.map(idOf),
  };
  const template = addBoardTemplate(store, place, SUPPLIER_BOARD);
  // Due dates follow the position in the list: the first supplier is due tomorrow, the fourth in
  // four days. The owner ids replace the keys that the spread would bring along.
  SUPPLIERS.forEach((supplier, index) => {
    const owners = supplier.owners.map(idOf);
    addBoardItem(store, template, { ...place, dueOn: day(index + 1) }, { ...supplier, owners });
  });

  const cafes = {
    organizationId,
    projectId: projects.get('cafes') ?? '',
    ownerId: idOf('tomas'),
    memberIds: PROJECTS.cafes.members.map(idOf),
  };
  addChecklistTemplate(store, cafes);
  for (const opening of OPENINGS) addOpening(store, cafes, opening);
  // Runs after the library and the supplier board, because it looks up task templates by title and
  // the first workflow of the suppliers project.
  addProjects(store, { organizationId, idOf, projects, now });
  // Drops the internal key of each member and adds the organization id, which gives the shape of
  // `SeededMember`.
  return members.map(({ person: _person, ...member }) => ({ ...member, organizationId }));
}

/**
 * Turns each sample task into a row, followed by its comments, which need the id of the saved
 * task.
 */
function addTasks(
  store: RowStore,
  organizationId: string,
  projects: ReadonlyMap<Project, string>,
  idOf: (person: Person) => string,
  day: (days: number) => string,
): void {
  for (const task of TASKS) {
    const owner = idOf(task.owner);
    // A function, so that the store is searched only for tasks in a private project. That project
    // is the owner's own.
    const own = () => store.list('projects', { kind: 'private', created_by: owner }).at(0)?.id;
    // `task.more` is spread first, so the columns computed below win over it. Several follow from
    // others: a completed task gets the outcome "completed", a waiting one a retry at 07:00 UTC in
    // two days, and a result text its hash. Sharing columns are added only when there is a
    // recipient.
    const { id } = store.save('tasks', {
      ...task.more,
      id: randomUUID(),
      organization_id: organizationId,
      project_id: (task.project === 'private' ? own() : projects.get(task.project)) ?? null,
      title: task.title,
      owner_id: owner,
      created_by: owner,
      reviewer_id: task.reviewer ? idOf(task.reviewer) : null,
      status: task.status ?? 'not_started',
      outcome_key: task.status === 'completed' ? 'completed' : null,
      priority: task.priority ?? 'medium',
      due_on: task.due === undefined ? null : day(task.due),
      output_hash: task.more?.result_text ? sha256(task.more.result_text) : null,
      retry_at: task.status === 'waiting' ? `${day(2)}T07:00:00.000Z` : null,
      archived_at: task.archived ? `${day(-1)}T12:00:00.000Z` : null,
      ...(task.recipient && {
        assignment_status: 'pending',
        sharing_sender_id: owner,
        sharing_recipient_id: idOf(task.recipient),
      }),
    });
    // A comment by "agent" has no author id. It is marked as automated and carries the task's
    // title as its session name.
    for (const [author, body] of task.comments ?? []) {
      store.save('task_comments', {
        id: randomUUID(),
        organization_id: organizationId,
        task_id: id,
        body,
        ...(author === 'agent'
          ? { is_automated: true, session_name: task.title }
          : { author_user_id: idOf(author) }),
      });
    }
  }
}
