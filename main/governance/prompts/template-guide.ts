/*
 * Assembles the text that teaches an agent to design templates, plus the longer reference texts it
 * can open on demand. A small sample board is placed inside a sample proposal, serialized to JSON
 * and set into the Markdown body, next to the two sections shared from the work model. Everything
 * is evaluated once when the module loads, so a change to the sample, the skill name or a shared
 * section reaches the body without further edits.
 */
import { TEMPLATE_FOLDER_GUIDANCE } from '../../contracts/templates/folder-setting.ts';
import type { WorkflowBoardAuthoring } from '../../contracts/templates/board-authoring.ts';
import { embeddedText } from '../../support/embedded-text.ts';
import { TEMPLATE_GUIDE_SKILL_NAME } from '../records/skills.ts';
import { GOOD_DESIGN, HOW_WORK_RUNS } from './work-model.ts';

/**
 * `satisfies` makes the compiler check the sample against the authoring type, but nothing
 * validates it at run time. A card goes start, open_start, pay, to_paid; that last node names
 * "paid" as its targetStateId, so no edge crosses from one state to the other, and the second
 * column runs paid_start to end. This keeps the rule, stated in the body, that edges stay within a
 * state.
 */
const EXAMPLE_BOARD = {
  version: 2,
  entity: {
    name: 'Invoice',
    icon: 'file-text',
    fields: [{ id: 'supplier', name: 'Supplier', type: 'text', required: true, visible: true }],
  },
  states: [
    { id: 'open', name: 'Open', final: false },
    { id: 'paid', name: 'Paid', final: true },
  ],
  nodes: [
    { kind: 'start', id: 'start', stateId: 'open' },
    { kind: 'state_start', id: 'open_start', stateId: 'open' },
    { kind: 'task', id: 'pay', stateId: 'open', decision: 'none', background: false },
    { kind: 'change_state', id: 'to_paid', stateId: 'open', targetStateId: 'paid' },
    { kind: 'state_start', id: 'paid_start', stateId: 'paid' },
    { kind: 'end', id: 'end', stateId: 'paid' },
  ],
  edges: [
    { id: 'e1', from: 'start', to: 'open_start' },
    { id: 'e2', from: 'open_start', to: 'pay' },
    { id: 'e3', from: 'pay', to: 'to_paid' },
    { id: 'e4', from: 'paid_start', to: 'end' },
  ],
} satisfies WorkflowBoardAuthoring;

/**
 * The ref "pay" must equal the id of the task node in EXAMPLE_BOARD. The compiler does not link
 * the two strings, so rename them together, or the sample would contradict the rule printed just
 * above it.
 */
const EXAMPLE = {
  title: 'Pay an invoice',
  nodes: [{ ref: 'pay', definition: { title: 'Pay the invoice', execution_type: 'user' } }],
  workflow_board: EXAMPLE_BOARD,
};

/** Joins the system prompt while the templates toolset is loaded, and is the SKILL.md beside the references. */
export const TEMPLATE_SKILL_BODY = `---
name: ${TEMPLATE_GUIDE_SKILL_NAME}
description: Design, create and edit task and workflow templates.
---

<ostrel_template_guide>
# Designing and editing templates

1. Understand the process first: what one item is, how items arrive, who acts, what is decided, and what marks an item as finished. Ask about what you cannot tell.
2. Search before you create, and get a template before you edit or fork it. Copy ids and before values from what get returned; never make up an id.
3. For a new or much changed process, show the user the columns and tasks in their own words before you save. Where the advisor is offered, ask it about a hard design before that.
4. Validate a workflow proposal, then save the same proposal in one call. Operations apply in order, and a conflict rejects the whole call: get the template again and reconcile.
5. Change a long text with {edits:[{find,replace}]}. A change to instructions, guide, start delay, wake-ups or rating also needs execution_type as an equal before/after pair.
6. When commit_state is "unknown", the change may be saved. Say so, and look before you create anything again.

A template that the user may not edit, or whose columns are in use and must change, needs a fork. In instructions, name a skill as /name and a connector as @key, exactly as search_capabilities gives them; they then travel with the template. ${TEMPLATE_FOLDER_GUIDANCE}

A board has one start node, one state_start node in each state, and one task node for each task, whose id is the task's ref. Edges stay within a state. A task with decision "switch" has outputs, and each of its edges names an outputId. The smallest workflow:
${JSON.stringify(EXAMPLE)}

Read discovery.md from the reference folder before you design a new process, boards.md before you save decisions, routes back or wake-ups, and instructions.md before you write an agent task.

${HOW_WORK_RUNS}

${GOOD_DESIGN}
</ostrel_template_guide>`;

/**
 * The body tells the agent to read these files by name, so renaming one means changing its key,
 * its relative path and that sentence. The paths are relative to this module, so moving the module
 * means moving the folder with it.
 */
export const TEMPLATE_SKILL_RESOURCES = {
  'references/discovery.md': embeddedText(import.meta.url, './template-references/discovery.md'),
  'references/boards.md': embeddedText(import.meta.url, './template-references/boards.md'),
  'references/instructions.md': embeddedText(import.meta.url, './template-references/instructions.md'),
};
