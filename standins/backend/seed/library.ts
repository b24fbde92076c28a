/*
 * Fills the library with skills, task templates and workflow templates, and shares some of them
 * between members. The sample lists name an owner by key, or use "all" or null. `placeOf` turns
 * that into the owner id and the kind under which an item is stored. Each item is added first and
 * shared afterwards, because a share needs the branch id that adding returns. Skills also put an
 * archive into object storage before their row is added.
 */
import { randomUUID } from 'node:crypto';
import { Clock } from '../clock.ts';
import { type TaskTemplate, addItem } from '../library/branches.ts';
import { type Step, addWorkflowTemplate, copyItem } from '../library/steps.ts';
import { Objects } from '../storage/objects.ts';
import type { RowStore } from '../store/rows.ts';
import { SKILLS, storeSkill } from './skills.ts';
import type { Person, Project } from './work.ts';

/**
 * `owner` is not a column of the template. It is taken off before the rest is stored, and decides
 * the kind and the sharing.
 */
type SeededTemplate = Pick<TaskTemplate, 'title' | 'description' | 'instructions' | 'execution_type'> &
  Partial<Pick<TaskTemplate, 'agent_configuration'>> & { readonly owner: Person | 'all' };

/**
 * Titles serve as keys elsewhere: the sample automations look up their template by title, and the
 * supplier board names "Read a new offer" in `fedBy`. Rename an entry in all of these places
 * together.
 */
const TASK_TEMPLATES: readonly SeededTemplate[] = [
  {
    title: 'Weekly stock check',
    description: 'Green coffee, bags and labels, every Monday before ten.',
    instructions: '',
    execution_type: 'human',
    owner: 'all',
  },
  {
    title: 'Answer a complaint',
    description: 'Within a day, with a name under it.',
    instructions:
      'Read the message of {{customer}} and draft an answer. Offer a new bag when the fault is ours.',
    execution_type: 'agent_review',
    owner: 'mara',
  },
  {
    title: 'Compare freight offers',
    description: 'Door to door, insured.',
    instructions: 'Ask three forwarders for {{lot}} and put the offers side by side.',
    execution_type: 'agent',
    owner: 'mara',
  },
  {
    title: 'Follow a container',
    description: 'From the port to the roastery.',
    instructions: 'Look up where the next container is. Wait until it has been unloaded, then tell the team.',
    execution_type: 'agent',
    agent_configuration: { retry_limit: 30 },
    owner: 'mara',
  },
  {
    title: 'Read a new offer',
    description: 'For each offer that arrives in the folder.',
    instructions:
      'Read the offer that this run was started for, and sum up its prices and terms in five lines.',
    execution_type: 'agent',
    owner: 'all',
  },
  {
    title: 'Calibrate the grinders',
    description: 'Once a month, and after each change of the blend.',
    instructions: '',
    execution_type: 'human',
    owner: 'henrik',
  },
];

/**
 * A short form of a workflow step. `after` holds positions in the list, not ids, so inserting or
 * moving a step means renumbering the references to it.
 */
interface SeededStep {
  readonly title: string;
  readonly execution: Step['execution_type'];
  readonly instructions?: string;
  /** The steps that it waits for. */
  readonly after?: readonly number[];
}

/**
 * Two branches leave step 0: one goes through 1 to 3, the other goes to 2. The last step waits for
 * both 2 and 3, so it joins them again.
 */
const SEASONAL_BLEND: readonly SeededStep[] = [
  { title: 'Choose the coffees', execution: 'human' },
  { title: 'Roast three samples', execution: 'human', after: [0] },
  {
    title: 'Write the label',
    execution: 'agent_review',
    instructions: 'Origin, taste, roast date, allergens. At most 240 characters.',
    after: [0],
  },
  { title: 'Cup and decide', execution: 'human', after: [1] },
  {
    title: 'Draft the newsletter',
    execution: 'agent',
    instructions: 'One paragraph about each coffee in {{blend}}.',
    after: [2, 3],
  },
];

/**
 * `idOf` and `projects` translate the keys of the sample data into the ids made for this run.
 */
interface Place {
  readonly organizationId: string;
  readonly idOf: (person: Person) => string;
  readonly projects: ReadonlyMap<Project, string>;
}

/**
 * Each call makes new node and connection ids. Step 4 with `after` [2, 3] gets two required
 * connections, from the ids at positions 2 and 3, and lies at x = 1280.
 */
function seasonalBlend(): Step[] {
  // All ids exist before any step is built, so that a connection can look up its source by
  // position.
  const ids = SEASONAL_BLEND.map(() => randomUUID());
  return SEASONAL_BLEND.map(({ title, execution, instructions = '', after = [] }, index) => ({
    node_id: ids[index] ?? '',
    title,
    description: '',
    instructions,
    default_owner_id: null,
    execution_type: execution,
    priority: 'medium',
    agent_configuration: null,
    guide_storage_reference: null,
    task_branch: null,
    canvas_position: { x: index * 320, y: 0 },
    input_connections: after.map((from) => ({
      id: randomUUID(),
      from_node_id: ids[from] ?? '',
      outcome_key: 'completed',
      required: true,
    })),
  }));
}

/** Fills the Library's shelf: what comes with the product, what is everybody's, and what members keep and share. */
export function addLibrary(store: RowStore, { organizationId, idOf, projects }: Place): void {
  // Maps an owner to a place: null gives "built_in", "all" gives "standard", and a person gives
  // "personal". The first two have no person of their own, so their rows carry the id of "mara".
  const placeOf = (owner: Person | 'all' | null) => ({
    organizationId,
    ownerId: idOf(owner === null || owner === 'all' ? 'mara' : owner),
    kind:
      owner === null
        ? ('built_in' as const)
        : owner === 'all'
          ? ('standard' as const)
          : ('personal' as const),
  });
  // Returns the saved row, so that a caller can go on with its id and creation time. The title and
  // type are written into the share itself, next to the branch id.
  const share = (branchId: string, title: string, type: string, from: Person, to: Person) =>
    store.save('library_shares', {
      id: randomUUID(),
      organization_id: organizationId,
      branch_id: branchId,
      shared_by_user_id: idOf(from),
      recipient_user_id: idOf(to),
      shared_title: title,
      shared_component_type: type,
    });

  const objects = new Objects(store.database, new Clock());
  // Skills cover two states of a share: the one from "henrik" is marked as accepted, the one from
  // "mara" is left as it was created. Built-in and standard skills are not shared.
  for (const seeded of SKILLS) {
    const { name, owner } = seeded;
    const skill = storeSkill(objects, organizationId, seeded);
    const { id } = addItem(store, 'skill', skill, placeOf(owner));
    if (owner === 'henrik') {
      // The creation time of the share is used again as its acceptance time, so both carry the
      // same moment.
      const { id: shareId, created_at: at } = share(id, name, 'skill', 'henrik', 'mara');
      store.save('library_shares', { id: shareId, status: 'accepted', accepted_at: at });
    }
    if (owner === 'mara') share(id, name, 'skill', 'mara', 'priya');
  }
  // The rest pattern keeps `owner` out of the stored template. Here a share is only created, with
  // no acceptance after it.
  for (const { owner, ...template } of TASK_TEMPLATES) {
    const { id } = addItem(store, 'task_template', template, placeOf(owner));
    if (owner === 'henrik') share(id, template.title, 'task_template', 'henrik', 'mara');
  }

  const title = 'Seasonal blend';
  const blend = {
    title,
    description: 'From the first sample to the shelf.',
    definition: { schema_version: 1 as const, settings: {}, tasks: seasonalBlend() },
  };
  // The returned item is needed twice: as the source of the copy and as the branch that is shared.
  const own = addWorkflowTemplate(store, blend, placeOf('jonas'));
  // Mara took a copy of it once, and Jonas now shares the original again.
  copyItem(store, own, placeOf('mara'));
  share(own.id, title, 'workflow_template', 'jonas', 'mara');
  // This one is kept by the managers of its project, whoever wrote it.
  const project = projects.get('suppliers');
  // Reuses the steps of the blend under another title and description, so both templates are
  // handed the same step list. The project id is added only when the project is found. Otherwise
  // the place stays that of a personal item.
  addWorkflowTemplate(
    store,
    { ...blend, title: 'Yearly supplier review', description: 'Every grower, every autumn.' },
    { ...placeOf('priya'), ...(project && { projectId: project }) },
  );
}
