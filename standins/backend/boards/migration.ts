/*
 * Turns the step list of an older template into a board with two columns, first as a preview and
 * then as a stored change. Both ways pass templateToMigrate, which refuses a template that is
 * missing, has a board already or differs from what the caller last saw. Both then call boardFor,
 * which works from the branch id and the tasks alone and writes nothing. The stored change saves
 * the branch before the template, because the template takes over the branch's revision.
 */
import type { WorkflowBoardDefinition } from '../../../main/contracts/boards/definition.ts';
import type { WorkflowBoardRequest } from '../../../main/contracts/boards/requests.ts';
import { isPlainRecord } from '../../../main/contracts/values/records.ts';
import { nameBasedUuid, sha256 } from '../../../main/support/digest.ts';
import { refuse } from '../http/errors.ts';
import type { Context } from '../procedures/procedure.ts';
import { type TemplateRow, boardOf, findTemplate } from './branches.ts';

type Request = Pick<
  Extract<WorkflowBoardRequest, { action: 'template.migrate' }>,
  'branchId' | 'expectedRevision' | 'expectedContentHash'
>;

/** A step of a template from before there were boards. */
interface PlainTask {
  readonly node_id: string;
  readonly title: string;
  readonly agent_configuration?: Readonly<Record<string, unknown>> | null;
  readonly input_connections: readonly {
    readonly from_node_id: string;
    readonly required: boolean;
    readonly outcome_key: string;
  }[];
}

/**
 * Any number counts, zero included. A missing configuration, or a limit that is null or absent,
 * does not.
 */
const retries = ({ agent_configuration: agent }: PlainTask): boolean =>
  typeof agent?.['retry_limit'] === 'number';

/** What becomes of an older template: one column with its steps, and one for what is finished. */
export function previewMigration(context: Context, organizationId: string, request: Request) {
  const template = templateToMigrate(context, organizationId, request);
  const tasks = template.definition['tasks'] as readonly PlainTask[];
  // The first task with a retry limit, in template order, keeps it and the later ones lose theirs.
  // With A without a limit, B with 3 and C with 2, B is kept and C is removed. Without such a task
  // the answer has null and an empty list.
  const [kept, ...removed] = tasks.filter(retries);
  return {
    migrationPreview: {
      definition: boardFor(template, tasks),
      tasks: tasks.map(({ node_id: id, title }) => ({ id, title })),
      optionalCount: tasks.flatMap((task) => task.input_connections).filter(({ required }) => !required)
        .length,
      keptRetryTaskId: kept?.node_id ?? null,
      removedRetryTaskIds: removed.map(({ node_id: id }) => id),
    },
  };
}

export function migrate(context: Context, organizationId: string, request: Request) {
  const { store, caller } = context;
  const template = templateToMigrate(context, organizationId, request);
  const member = store.find('organization_members', `${organizationId}:${caller.id}`);
  // The owner passes whatever their role is. Anyone else is refused when their role is the plain
  // 'member'.
  if (template.owner_id !== caller.id && member?.role === 'member') {
    throw refuse.notAllowed('workflow_template_not_editable');
  }
  const tasks = template.definition['tasks'] as readonly PlainTask[];
  // This has to pick the same tasks as the preview does, or a limit would be dropped that the
  // preview showed as kept.
  const [, ...removed] = tasks.filter(retries);
  // Settings of another shape are replaced by an empty record. Otherwise the existing settings
  // stay beside the new board.
  const settings = isPlainRecord(template.definition['settings']) ? template.definition['settings'] : {};
  // The edges of the board now carry the order of the steps, so the input connections are emptied.
  // boardFor still gets the untouched tasks, since it derives those edges from the connections.
  // The removed tasks are found by identity, which works because filter hands on the same objects.
  const definition = {
    ...template.definition,
    settings: { ...settings, workflow_board: boardFor(template, tasks) },
    tasks: tasks.map((task) => ({
      ...task,
      input_connections: [],
      agent_configuration: removed.includes(task)
        ? { ...task.agent_configuration, retry_limit: null }
        : (task.agent_configuration ?? null),
    })),
  };
  // Branch and template store this one hash, which is what a later call must send as its expected
  // content hash.
  const hash = sha256(JSON.stringify(definition));
  const branch = store.save('library_branches', { id: template.library_branch_id, content_hash: hash });
  const { revision } = store.save('workflow_templates', {
    id: template.id,
    definition,
    content_hash: hash,
    revision: branch.revision,
  });
  return { revision };
}

function templateToMigrate(context: Context, organizationId: string, request: Request): TemplateRow {
  const template = findTemplate(context, organizationId, 'library_branch_id', request.branchId);
  if (!template) throw refuse.notFound('workflow_template_not_found');
  // Without this a second migration would replace the board that the first one made.
  if (boardOf(template)) throw refuse.state('This template has its board already.');
  // Either difference is enough to refuse, so a caller has to send both values from the same
  // reading.
  if (
    template.revision !== request.expectedRevision ||
    template.content_hash !== request.expectedContentHash
  ) {
    throw refuse.stale('The template changed. Look at it again.');
  }
  return template;
}

/** The same identifiers each time, so that a preview shows what will be saved. */
function boardFor(template: TemplateRow, tasks: readonly PlainTask[]): WorkflowBoardDefinition {
  // The branch id goes into each name, so 'work' gives one identifier within a branch and another
  // one in the next branch.
  const id = (name: string) => nameBasedUuid(template.library_branch_id, name);
  const [work, done] = [id('work'), id('done')];
  const edge = (from: string, to: string) => ({ id: id(`${from} ${to}`), from, to });
  // Maps each task to the tasks it must wait for. Optional inputs, and inputs that wait for an
  // outcome other than 'completed', get no edge on the board.
  const sources = new Map(
    tasks.map((task) => [
      task.node_id,
      task.input_connections
        .filter(({ required, outcome_key: outcome }) => required && outcome === 'completed')
        .map(({ from_node_id: from }) => from),
    ]),
  );
  // A task is last when no other task waits for it by way of these sources. One that is followed
  // by optional inputs alone is therefore last too and leads on to the change of column.
  const isLast = ({ node_id: node }: PlainTask) => ![...sources.values()].some((from) => from.includes(node));
  return {
    version: 2,
    entity: {
      name: 'Item',
      icon: 'square-text',
      fields: [{ id: id('name'), name: 'Name', type: 'text', required: true, visible: false }],
    },
    states: [
      { id: work, name: 'In progress', final: false },
      { id: done, name: 'Done', final: true },
    ],
    nodes: [
      { id: id('start'), kind: 'start', stateId: work },
      { id: id('begin'), kind: 'state_start', stateId: work },
      ...tasks.map((task) => ({
        id: task.node_id,
        kind: 'task' as const,
        stateId: work,
        decision: 'none' as const,
        background: false,
      })),
      { id: id('move'), kind: 'change_state', stateId: work, targetStateId: done },
      { id: id('finish'), kind: 'state_start', stateId: done },
      { id: id('end'), kind: 'end', stateId: done },
    ],
    edges: [
      edge(id('start'), id('begin')),
      ...tasks.flatMap(({ node_id: node }) => {
        const from = sources.get(node) ?? [];
        // Tasks without a source hang on the start of the column. If B needs A, the edges are
        // start to begin, begin to A, A to B, B to move, and finish to end. No edge joins move and
        // finish, since move names its target column itself.
        return (from.length === 0 ? [id('begin')] : from).map((source) => edge(source, node));
      }),
      ...tasks.filter(isLast).map(({ node_id: node }) => edge(node, id('move'))),
      edge(id('finish'), id('end')),
    ],
  };
}
