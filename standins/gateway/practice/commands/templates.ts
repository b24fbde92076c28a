/*
 * Finds, creates, edits, renames, copies and archives templates. The scripts load the template
 * toolset before their first template call. Commands on an existing template go through
 * `withTemplate`, which searches, fetches the full template and passes it to an action; the
 * action's return value becomes the reply. Task and workflow templates take changes in different
 * shapes, which `update` hides from the actions. New workflows are built as a straight line by
 * `linearWorkflow`.
 */
import { TEMPLATE_CAPABILITY_ID } from '../../../../main/contracts/agents/toolsets.ts';
import type { TemplateToolName } from '../../../../main/contracts/templates/tools.ts';
import { recordsOf, type PlainRecord } from '../../../../main/contracts/values/records.ts';
import type { PracticeCall, PracticeCommand } from '../command.ts';
import { list, loadToolset, productCommand, unquote, type Script } from '../product-command.ts';

/**
 * Typing the name as `TemplateToolName` lets the compiler catch a misspelt tool, which a plain
 * call object would not.
 */
const call = (tool: TemplateToolName, input: PracticeCall['input']): PracticeCall => ({ tool, input });
const quoted = ({ title }: PlainRecord) => `“${String(title)}”`;

/** Goes on with the template of that title, or else the first that has these words in it. */
function* withTemplate(words: string, act: (template: PlainRecord) => Script): Script {
  const query = unquote(words);
  yield loadToolset(TEMPLATE_CAPABILITY_ID);
  const items = recordsOf((yield call('ostrel_templates_search', { query }))['items']);
  // The exact title is compared without regard to capitals. With "Tea" and hits "Tea tasting" and
  // "tea", the second is taken; without an exact one it would be the first.
  const found = items.find(({ title }) => String(title).toLowerCase() === query.toLowerCase()) ?? items[0];
  if (!found) return `No template here matches “${query}”.`;
  // The search hit serves for its target alone. Actions get the fetched template, where they read
  // nodes, kind and version.
  return yield* act(yield call('ostrel_templates_get', { target: found['target'] }));
}

/**
 * A task template takes its changes under `patch` and is addressed by its target. A workflow
 * template takes them beside its id, at the top level of the input.
 */
function update(template: PlainRecord, changes: PlainRecord): PracticeCall {
  return template['kind'] === 'task_template'
    ? call('ostrel_templates_task_update', { target: template['target'], patch: changes })
    : call('ostrel_templates_workflow_update', { workflow_template_id: template['template_id'], ...changes });
}

/**
 * Changes one passage of instructions, in the template itself or in one of its nodes. An empty
 * `replace` takes the passage out.
 */
function* edit(template: PlainRecord, find: string, replace: string): Script {
  const nodes = recordsOf(template['nodes']);
  // The template comes before its nodes, and the first whose instructions contain the text wins.
  // Capitals count here.
  const task = [template, ...nodes].find(({ instructions = '' }) => String(instructions).includes(find));
  if (!task) return `No instructions in ${quoted(template)} say “${find}”.`;
  const { execution_type: type, node_id: id } = task;
  // The execution type goes along with the same value before and after, so the edit leaves it as
  // it is.
  const patch = {
    instructions: { edits: [{ find, replace }] },
    execution_type: { before: type, after: type },
  };
  // Being the very same object tells whether the text was found in the template. A node's patch
  // must be wrapped in an operation that names the node.
  yield update(
    template,
    task === template ? patch : { task_operations: [{ kind: 'node.update', node_id: id, patch }] },
  );
  // `task` may be a node, so the reply can name the step rather than the workflow.
  return `I changed the instructions of ${quoted(task)}.`;
}

/** One column with the steps one after another, and one for what is done. */
function linearWorkflow(title: string, steps: readonly string[]) {
  // These refs tie the two halves together: a step's definition has the ref, and the board's task
  // node uses it as its id. They must stay the same in both.
  const refs = steps.map((_, place) => `step${place}`);
  // The edges are made by joining neighbours in this list. Two steps give start, open_start,
  // step0, step1, move, and so four edges, from `to_open_start` to `to_move`. `slice(1)` shifts
  // the places by one, so `chain[place]` is the node before `to`. No edge leaves `move`, which
  // names its target state instead; the done column has its own edge to the end.
  const chain = ['start', 'open_start', ...refs, 'move'];
  return {
    title,
    nodes: steps.map((step, place) => ({ ref: refs[place], definition: { title: step } })),
    workflow_board: {
      version: 2,
      entity: {
        name: 'Item',
        icon: 'file-text',
        fields: [{ id: 'note', name: 'Note', type: 'text', required: false, visible: true }],
      },
      states: [
        { id: 'open', name: 'Open', final: false },
        { id: 'done', name: 'Done', final: true },
      ],
      nodes: [
        { kind: 'start', id: 'start', stateId: 'open' },
        { kind: 'state_start', id: 'open_start', stateId: 'open' },
        ...refs.map((id) => ({ kind: 'task', id, stateId: 'open', decision: 'none', background: false })),
        { kind: 'change_state', id: 'move', stateId: 'open', targetStateId: 'done' },
        { kind: 'state_start', id: 'done_start', stateId: 'done' },
        { kind: 'end', id: 'end', stateId: 'done' },
      ],
      edges: [
        ...chain.slice(1).map((to, place) => ({ id: `to_${to}`, from: chain[place], to })),
        { id: 'to_end', from: 'done_start', to: 'end' },
      ],
    },
  };
}

export const TEMPLATE_COMMANDS: readonly PracticeCommand[] = [
  productCommand(
    'find templates TEXT',
    String.raw`(?:find|list|show) (?:the )?templates(?:\s+(.+?))?`,
    function* (words = ''): Script {
      // With no words after "templates" the query is empty, and the search still runs.
      yield loadToolset(TEMPLATE_CAPABILITY_ID);
      const { items } = yield call('ostrel_templates_search', { query: unquote(words) });
      return list(
        recordsOf(items).map(({ title }) => String(title)),
        'I found no such template.',
      );
    },
  ),
  productCommand(
    'create task template TITLE: INSTRUCTIONS',
    String.raw`create (?:a )?task template\s+(.+?)(?::\s*(.+))?`,
    function* (title = '', instructions = '') {
      yield loadToolset(TEMPLATE_CAPABILITY_ID);
      // Without a colon the whole text is the title and the instructions are empty.
      const definition = { title: unquote(title), instructions };
      return `I saved ${quoted(yield call('ostrel_templates_task_create', { target: { kind: 'library' }, definition }))}.`;
    },
  ),
  productCommand(
    'create workflow template TITLE: STEP, STEP',
    String.raw`create (?:a )?workflow template\s+(.+?):\s*(.+?)`,
    function* (title = '', steps = '') {
      yield loadToolset(TEMPLATE_CAPABILITY_ID);
      // Commas part the steps: "Roast, Cup" gives two, titled "Roast" and "Cup". A step can
      // therefore hold no comma itself.
      const proposal = linearWorkflow(unquote(title), steps.split(/\s*,\s*/));
      // The proposal that is validated is the same object that is then created, so the two calls
      // cannot drift apart.
      yield call('ostrel_templates_workflow_validate', {
        proposal: { action: 'create', arguments: proposal },
      });
      return `I saved ${quoted(yield call('ostrel_templates_workflow_create', proposal))}.`;
    },
  ),
  productCommand(
    'edit template TEMPLATE: OLD -> NEW',
    String.raw`edit (?:the )?template\s+(.+?):\s*(.+?)\s*->\s*(.*?)`,
    (words = '', find = '', replace = '') => withTemplate(words, (template) => edit(template, find, replace)),
  ),
  productCommand(
    'rename template TEMPLATE to TITLE',
    String.raw`rename (?:the )?template\s+(.+)\s+to\s+(.+?)`,
    (words = '', title = '') =>
      withTemplate(words, function* (template) {
        // The pattern splits at the last "to": "rename template Welcome to Huila to Guide" looks
        // for "Welcome to Huila". The new title in the reply is read from the update's result.
        return `It is now called ${quoted(yield update(template, { title: { before: template['title'], after: unquote(title) } }))}.`;
      }),
  ),
  productCommand(
    'copy template TEMPLATE',
    String.raw`(?:copy|fork) (?:the )?template\s+(.+?)`,
    (words = '') =>
      withTemplate(words, function* ({ target, source_version }) {
        // The version comes from the template just fetched, so the copy is asked for from that
        // version.
        return `You now have your own copy of ${quoted(yield call('ostrel_templates_fork', { target, source_version }))}.`;
      }),
  ),
  productCommand('archive template TEMPLATE', String.raw`archive (?:the )?template\s+(.+?)`, (words = '') =>
    withTemplate(words, function* ({ target }) {
      return `I archived ${quoted(yield call('ostrel_templates_archive', { target, archived: { before: false, after: true } }))}.`;
    }),
  ),
];
