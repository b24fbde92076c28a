/*
 * Adds a project that has a member in each of four roles, then links the supplier project to its
 * board, and sets up weekly automations. The automations rely on what was seeded before: their
 * templates are found by title and their projects by key. An automation with a check gets a second
 * row with its script, and ends in the state that `approvalAfterChange` returns. An invitation
 * that has already been opened closes the set.
 */
import { randomUUID } from 'node:crypto';
import { approvalAfterChange } from '../automations/state.ts';
import { timestamp } from '../clock.ts';
import { settleCopies } from '../projects/automations.ts';
import type { Role } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import type { Person, Project } from './work.ts';

const DAY = 86_400_000;

/**
 * `now` is the real end of the sample period. The dates written here are counted from it.
 */
interface Place {
  readonly organizationId: string;
  readonly idOf: (person: Person) => string;
  readonly projects: ReadonlyMap<Project, string>;
  readonly now: number;
}

/** A project with somebody in each role. */
const MOVE: readonly (readonly [Person, Role])[] = [
  ['henrik', 'manager'],
  ['jonas', 'editor'],
  ['priya', 'collaborator'],
  ['mara', 'viewer'],
];

const MOVE_TASKS: readonly (readonly [title: string, owner: Person])[] = [
  ['Measure the new roasting hall', 'henrik'],
  ['Announce the new address', 'jonas'],
  ['Order the flue', 'priya'],
];

/**
 * `project` is either a key of the sample projects or "move", the project created below, which has
 * no entry in the map.
 */
interface SeededAutomation {
  readonly template: string;
  readonly project: Project | 'move';
  readonly owner: Person;
  readonly day: number;
  readonly mode: 'one_person' | 'each_member';
  /** Its runner has yet to approve it. */
  readonly check?: { readonly script: string; readonly setUpBy: Person };
}

/**
 * The script as it is stored in the check. It keeps files whose whole path contains "offer" in any
 * case, so a file in a folder called "Offers" counts too. It returns at most 200 items, each with
 * its path as key and its change time.
 */
const NEW_OFFERS = `const { entries } = await listFiles({ recursive: true });
const offers = entries.filter((entry) => entry.kind === 'file' && /offer/i.test(entry.path));
return { items: offers.slice(0, 200).map(({ path, modifiedAt }) => ({ key: path, at: modifiedAt, data: { path } })) };`;

/**
 * `template` must match the title of a task template in the library exactly.
 */
const AUTOMATIONS: readonly SeededAutomation[] = [
  { template: 'Weekly stock check', project: 'suppliers', owner: 'mara', day: 1, mode: 'one_person' },
  { template: 'Calibrate the grinders', project: 'move', owner: 'henrik', day: 3, mode: 'each_member' },
  {
    template: 'Read a new offer',
    project: 'suppliers',
    owner: 'mara',
    day: 4,
    mode: 'one_person',
    check: { script: NEW_OFFERS, setUpBy: 'priya' },
  },
];

/** Completes the projects: one more with every role, what the process map of another shows, and what runs by itself. */
export function addProjects(store: RowStore, { organizationId, idOf, projects, now }: Place): void {
  const henrik = idOf('henrik');
  const sharedId = randomUUID();
  const { id: moveId } = store.save('projects', {
    id: randomUUID(),
    organization_id: organizationId,
    name: 'Roastery move',
    icon: 'truck',
    brief: 'The new hall roasts its first batch before the old lease ends.',
    created_by: henrik,
    workspace: {
      id: randomUUID(),
      label: 'Roastery move',
      owner_id: henrik,
      device_id: randomUUID(),
      shared_id: sharedId,
    },
  });
  // This table is written with plain SQL. The values are given without column names, so they must
  // stay in the order of the table's columns.
  store.database.run('INSERT INTO project_folder_links VALUES (:moveId, :henrik, :at)', {
    moveId,
    henrik,
    at: timestamp(now - DAY),
  });
  // All four are added by "henrik", who also created the project and is its manager.
  for (const [person, role] of MOVE) {
    store.save('project_members', {
      organization_id: organizationId,
      project_id: moveId,
      user_id: idOf(person),
      role,
      added_by: henrik,
    });
  }
  for (const [title, owner] of MOVE_TASKS) {
    store.save('tasks', {
      id: randomUUID(),
      organization_id: organizationId,
      project_id: moveId,
      title,
      owner_id: idOf(owner),
      created_by: henrik,
    });
  }

  const suppliers = projects.get('suppliers') ?? '';
  // Takes the first workflow found in the project and uses its lineage root, which connects the
  // project to the board family and not to a single item. Without a workflow the list stays empty.
  const board = store.list('workflows', { project_id: suppliers })[0]?.source_lineage_root_id;
  store.save('projects', { id: suppliers, build_workflow_families: board ? [board] : [] });

  // Each round stores the automation, then its check if it has one, and settles the copies last,
  // so that settling finds both in place.
  for (const { template, project, owner, day, mode, check } of AUTOMATIONS) {
    const [found] = store.list('task_templates', { title: template });
    const projectId = project === 'move' ? moveId : (projects.get(project) ?? '');
    // The anchor is today's date, but the automation takes effect one day later. Without a check
    // the last spread adds nothing. With one, it adds the approval columns for the person who set
    // it up and the owner: here "priya" set it up and "mara" owns it.
    const { id } = store.save('template_automations', {
      id: randomUUID(),
      organization_id: organizationId,
      project_id: projectId,
      template_branch_id: found?.library_branch_id ?? '',
      title: template,
      owner_id: idOf(owner),
      schedule: { kind: 'weekly', every: 1, days: [day], time: '07:00' },
      time_zone: 'UTC',
      anchor_date: timestamp(now).slice(0, 10),
      effective_at: timestamp(now + DAY),
      run_mode: mode,
      ...(check && approvalAfterChange(idOf(check.setUpBy), idOf(owner))),
    });
    if (check) {
      const settings = {
        tools: [],
        mode: 'per_item',
        onFailure: 'skip',
        startFrom: timestamp(now),
        lookbackDays: 7,
      };
      // The script and its settings are stored as one JSON text, under the id of the automation
      // saved above.
      const definition = JSON.stringify({ script: check.script, ...settings });
      store.database.run('INSERT INTO automation_checks VALUES (:id, :definition)', { id, definition });
    }
    // Runs in the name of the automation's owner, and for the whole project. The supplier project
    // has two automations here, so it is settled twice.
    settleCopies({ store, caller: { id: idOf(owner) } }, projectId);
  }

  // Opened, but not finished yet.
  store.save('organization_invites', {
    id: randomUUID(),
    organization_id: organizationId,
    email: 'sam@northfold.example',
    display_name: 'Sam Ekholm',
    role: 'administrator',
    invited_by: idOf('jonas'),
    expires_at: timestamp(now + 10 * DAY),
    opened_at: timestamp(now - DAY),
  });
}
