/*
 * Turns a chat's context record into an ordered list of prompt sections. Facts about the chat,
 * such as its project or workflow item, are wrapped in named tags, while guides for loaded
 * capabilities go in as they are. A section whose condition does not hold becomes undefined and is
 * filtered out at the end, so the others keep their order.
 */
import { AUTOMATIONS_CAPABILITY_ID, TEMPLATE_CAPABILITY_ID } from '../../contracts/agents/toolsets.ts';
import { INLINE_UI_INSTRUCTIONS } from '../../contracts/chat/inline-ui.ts';
import { AUTOMATIONS_SKILL_BODY, TEMPLATE_SKILL_BODY } from '../../governance/prompts.ts';
import type { CapabilityContext, CapabilityProjectContext } from '../../governance/records.ts';
import {
  COMPUTER_GUIDE,
  EXCEL_GUIDE,
  hasComputerCapability,
  hasExcelCapability,
} from '../../office/guides.ts';
import { templateGuideReferences, type BuiltinFolders } from '../skills/builtin.ts';

/**
 * Only projectLines uses this rule, and only for a shared project whose viewer flag is set.
 */
const VIEWER_RULE =
  "The user is a Viewer of this project. Read, look things up, summarize, explain and report in this chat, but don't change this project's data: no tasks, items, workflows, templates, automations, members or settings. If they ask for a change, say a Viewer can't make it and that a project Manager can give them access. Files on their own computer are theirs to work with.";

/** What follows the agent's own prompt. What changes most often comes last, for the sake of the prompt cache. */
export function contextSections(context: CapabilityContext, skillFolders: BuiltinFolders): string[] {
  const { project, itemWorkflowRunId, memory, available, productCapabilities, inlineUiEnabled } = context;
  // The order of this array is the order in the prompt, so moving an entry changes the text that
  // stands before all later ones.
  return [
    available && tagged('ostrel_available', [available]),
    project && tagged('ostrel_project', projectLines(project)),
    itemWorkflowRunId && tagged('ostrel_item_chat', itemLines(itemWorkflowRunId)),
    memory && tagged('ostrel_project_memory', [memory.trim()]),
    productCapabilities?.includes(TEMPLATE_CAPABILITY_ID)
      ? `${TEMPLATE_SKILL_BODY}\n${templateGuideReferences(skillFolders)}`
      : undefined,
    productCapabilities?.includes(AUTOMATIONS_CAPABILITY_ID) ? AUTOMATIONS_SKILL_BODY : undefined,
    hasExcelCapability(productCapabilities) ? EXCEL_GUIDE.body : undefined,
    hasComputerCapability(productCapabilities) ? COMPUTER_GUIDE.body : undefined,
    inlineUiEnabled ? INLINE_UI_INSTRUCTIONS : undefined,
  ].filter((section) => section !== undefined);
}

/**
 * Each line stands on its own row between the tags: tag x with lines a and b gives <x>, a, b and
 * </x>, joined by line breaks.
 */
function tagged(tag: string, lines: readonly string[]): string {
  return [`<${tag}>`, ...lines, `</${tag}>`].join('\n');
}

/**
 * A private project returns early, so its brief and viewer flag have no effect on the prompt.
 */
function projectLines(project: CapabilityProjectContext): string[] {
  // The leading space belongs to the optional part: id p1 gives " (project_id p1)", and without an
  // id the sentence closes up with no gap.
  const id = project.id === undefined ? '' : ` (project_id ${project.id})`;
  if (project.private) {
    return [
      `This chat belongs to the user's Private project${id}. Only the user sees the tasks, workflows and automations you create from this chat.`,
    ];
  }
  // Trimmed first, so a brief of spaces alone counts as no brief.
  const brief = project.brief.trim();
  return [
    `This chat belongs to the shared project "${project.name}"${id}. Its members see the tasks, workflows and automations you create from this chat, and the project's workspace folder.`,
    brief === ''
      ? 'The project has no brief yet.'
      : `The project's brief, written by its managers, describes what the project is for:\n${brief}`,
    ...(project.viewer ? [VIEWER_RULE] : []),
  ];
}

/**
 * The run id is spelled out because the agent needs it to read the item again; the second line
 * makes it do so before each answer or change.
 */
function itemLines(runId: string): string[] {
  return [
    `This chat looks after one item of a workflow: the workflow run ${runId}. "This item" means that run.`,
    'Read it with ostrel_workflow_runs_get before you answer about it or change it; others work on it too, so what you read earlier may be out of date.',
  ];
}
