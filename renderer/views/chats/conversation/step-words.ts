import {
  Bot,
  Brain,
  CircleQuestionMark,
  Code,
  FilePen,
  FilePlus,
  FileText,
  Globe,
  LayoutDashboard,
  LayoutTemplate,
  ListTodo,
  MessagesSquare,
  Plug,
  Scale,
  ScrollText,
  Search,
  Sheet,
  SquareTerminal,
  Wrench,
  type LucideIcon,
} from 'lucide-react';
import {
  BROWSER_OPERATION_LABELS,
  type BrowserOperation,
} from '../../../../main/contracts/agents/browser.ts';
import { CAPABILITY_FAILURES } from '../../../../main/contracts/agents/capability-failure-table.ts';
import { memberDecision } from '../../../../main/contracts/agents/member-decisions.ts';
import { PRODUCT_TOOLS_BY_ID } from '../../../../main/contracts/agents/product-tools.ts';
import type { LocalToolName } from '../../../../main/contracts/agents/tool-names.ts';
import { EXCEL_SERVER_NAME, type ExcelTool } from '../../../../main/contracts/agents/toolsets.ts';
import { COMPUTER_TOOL_ACTIONS } from '../../../../main/contracts/chat/computer-actions.ts';
import type { HarnessToolPart, HarnessToolState } from '../../../../main/contracts/harness/messages.ts';
import { PATH_REDACTION } from '../../../../main/contracts/safety/public-text.ts';
import { capitalized } from '../../../../main/contracts/values/text.ts';
import type { PlainTextKey, Translate } from '../../../i18n/texts.ts';
import { connectorToolLabel } from '../../../rules/connectors.ts';
import { TOOL_ICONS } from './tool-icons.ts';
import type { Step } from './turns.ts';

/** Helpers have a step of their own, and the engine offers none of the others. */
type UnseenTool =
  | 'subagent'
  | 'task'
  | 'repo_clone'
  | 'repo_overview'
  | 'lsp'
  | 'plan_exit'
  | 'ostrel_templates_workspaces_list';
/** Each computer and spreadsheet tool has its own text under its server's name. */
type StepTool = Exclude<
  LocalToolName,
  UnseenTool | `computer_${string}` | `${typeof EXCEL_SERVER_NAME}_${string}`
>;

/** Tools whose texts tell what is being done from what was done. */
type StepText = {
  [Key in PlainTextKey]: Key extends `${infer Name extends `steps.${string}`}.done` ? Name : never;
}[PlainTextKey];
type Named<Tool extends LocalToolName> = Readonly<
  Record<Tool, readonly [PlainTextKey | StepText, LucideIcon]>
>;

/** All others go by the name that the runtime gives them. */
const EVERYDAY_TOOLS: Partial<Named<LocalToolName>> = {
  read: ['steps.read', FileText],
  write: ['steps.write', FilePlus],
  edit: ['steps.edit', FilePen],
  apply_patch: ['steps.edit', FilePen],
  bash: ['steps.bash', SquareTerminal],
  glob: ['steps.glob', Search],
  grep: ['steps.grep', Search],
  webfetch: ['steps.webfetch', Globe],
  websearch: ['steps.websearch', Globe],
  todowrite: ['steps.todowrite', ListTodo],
  question: ['steps.question', CircleQuestionMark],
  search_capabilities: ['steps.search_capabilities', Search],
  load_capabilities: ['steps.load_capabilities', Plug],
  execute_code: ['steps.execute_code', Code],
  show_ui: ['steps.show_ui', LayoutDashboard],
  chat_search: ['steps.chat_search', Search],
  chat_read: ['steps.chat_read', MessagesSquare],
  chat_message: ['steps.chat_message', MessagesSquare],
  project_files: ['steps.project_files', FileText],
  advisor: ['steps.advisor', Brain],
  decide: ['steps.decide', Scale],
  browser: ['browser.title', Globe],
  read_media: ['steps.read', FileText],
  run_script: ['steps.run_script', Code],
  skill: ['steps.skill', ScrollText],
  read_skill_resource: ['steps.skill', ScrollText],
  create_new_skill: ['steps.create_new_skill', ScrollText],
  load_connectors: ['steps.load_connectors', Plug],
  check_office_environment: ['steps.check_office_environment', Wrench],
  task_status: ['steps.task_status', Bot],
  invalid: ['receipts.tools.invalid', Wrench],
  ostrel_skills_get: ['steps.skills.get', ScrollText],
  ostrel_skills_validate: ['steps.skills.validate', ScrollText],
  ostrel_skills_create: ['steps.skills.create', ScrollText],
  ostrel_skills_update: ['steps.skills.update', ScrollText],
  ostrel_templates_search: ['steps.templates.search', LayoutTemplate],
  ostrel_templates_get: ['steps.templates.get', LayoutTemplate],
  ostrel_templates_task_create: ['steps.templates.task_create', LayoutTemplate],
  ostrel_templates_task_update: ['steps.templates.task_update', LayoutTemplate],
  ostrel_templates_workflow_create: ['steps.templates.workflow_create', LayoutTemplate],
  ostrel_templates_workflow_update: ['steps.templates.workflow_update', LayoutTemplate],
  ostrel_templates_workflow_validate: ['steps.templates.workflow_validate', LayoutTemplate],
  ostrel_templates_fork: ['steps.templates.fork', LayoutTemplate],
  ostrel_templates_archive: ['steps.templates.archive', LayoutTemplate],
} satisfies Named<StepTool>;

const EXCEL_PREFIX = `${EXCEL_SERVER_NAME}_`;
export const TOLD_ELSEWHERE =
  /^(?:question|todowrite|show_ui|load_capabilities|chat_\w+|ostrel_templates_\w+)$/;

const isStepText = (key: PlainTextKey | StepText): key is StepText => key.startsWith('steps.');

export function toolLabel(part: HarnessToolPart, state: StepState, t: Translate): string {
  const { source, nativeTool, mcpToolId, displayName } = part;
  // "Reading", also before "failed" and "stopped".
  const form = state === 'completed' ? 'done' : 'running';
  const productTool = mcpToolId && PRODUCT_TOOLS_BY_ID.get(mcpToolId);
  if (productTool) return t(`steps.${productTool.name}.${form}`);
  if (source === 'external_mcp') return connectorStepLabel(part);
  const action = nativeTool && COMPUTER_TOOL_ACTIONS.get(nativeTool);
  if (action) return t(`steps.computer.${action}.${form}`);
  if (nativeTool?.startsWith(EXCEL_PREFIX))
    return t(`steps.excel.${nativeTool.slice(EXCEL_PREFIX.length) as ExcelTool}.${form}`);
  const browsing = nativeTool === 'browser' && browserOperation(part);
  if (browsing) return t(`steps.browser.${browsing}.${form}`);
  const [key] = (nativeTool && EVERYDAY_TOOLS[nativeTool]) || [];
  if (!key) return displayName;
  return isStepText(key) ? t(`${key}.${form}`) : t(key);
}

/** The tool's name begins with the connector's key and often with its name, which stands beside it. */
function connectorStepLabel({ displayName, connectorBranding }: HarnessToolPart): string {
  const words = connectorToolLabel(displayName.replace(/^[^:]*: /, ''));
  const connector = `${connectorBranding?.label ?? ''} `;
  const repeats = words.toLowerCase().startsWith(connector.toLowerCase());
  return repeats ? capitalized(words.slice(connector.length)) : words;
}

/** The runtime sums up a browser call in fixed English words. */
export function browserOperation({ inputSummary }: HarnessToolPart): BrowserOperation['kind'] | undefined {
  const kinds = Object.keys(BROWSER_OPERATION_LABELS) as BrowserOperation['kind'][];
  return kinds.find((kind) => BROWSER_OPERATION_LABELS[kind] === inputSummary);
}

/** The agent reads its own copy of an attachment, whose path and name mean nothing to the member. */
export function withAttachmentName(part: HarnessToolPart): HarnessToolPart {
  const name = /^read(?:_media)?$/.test(part.nativeTool ?? '') && part.attachments[0]?.displayName;
  if (!name || !part.title || part.title.endsWith(name)) return part;
  return { ...part, title: name, inputSummary: name };
}

/** A file that lies outside the chat's folder: no agent can hand it over, but the member's click opens it. */
export function outsideFile({ attachments, nativeTool, title }: HarnessToolPart): string | null {
  const isFileStep = /^(?:read|write|edit)$/.test(nativeTool ?? '');
  return isFileStep && attachments.length === 0 && title && /^~?[\\/]/.test(title) ? title : null;
}

/** How the agent's copy of every attachment is called. */
const COPY_NAME = /^tool-source(?:\.\w+)?(?: · )?/;

/** A fetched page's title carries its media type, and the default summary only lists parameter names. */
export function subjectOf({
  nativeTool,
  title,
  inputSummary,
  displayName,
}: HarnessToolPart): string | undefined {
  // Of a call that was not understood, the summary only names the tool, in English.
  if (nativeTool === 'invalid') return undefined;
  return [nativeTool === 'webfetch' ? null : title, inputSummary]
    .map((text) => text?.replace(COPY_NAME, ''))
    .find((text) => text && !repeats(text, displayName) && !text.startsWith('Parameters: '));
}

/** Whether a subject says no more than the tool's name, as "Run your command" does. */
function repeats(subject: string, displayName: string): boolean {
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\d./]+/gu) ?? [];
  const named = new Set([...wordsOf(displayName), 'a', 'the', 'your']);
  return wordsOf(subject).every((word) => named.has(word));
}

/** Names a step in the folded line, where a connector's "Search" or "Read" alone would say nothing. */
export function briefLabel(part: HarnessToolPart, t: Translate): string {
  const saysNothing = part.title === PATH_REDACTION || TOLD_ELSEWHERE.test(part.nativeTool ?? '');
  const label =
    (!saysNothing && part.title && !repeats(part.title, part.displayName) && part.title) ||
    toolLabel(part, 'completed', t);
  return part.connectorBranding
    ? t('common.pair', { label: part.connectorBranding.label, value: label })
    : label;
}

export function toolIcon({ icon, nativeTool, source }: HarnessToolPart): LucideIcon {
  if (icon) return TOOL_ICONS[icon];
  if (nativeTool?.startsWith(EXCEL_PREFIX)) return Sheet;
  return (nativeTool && EVERYDAY_TOOLS[nativeTool]?.[1]) ?? (source === 'external_mcp' ? Plug : Wrench);
}

/** "waiting" is for the member. Of what is "unanswered", nobody knows whether it was done. */
export type StepState = HarnessToolState | 'refused' | 'unanswered' | 'waiting';

export function stateOf(step: Step, live: boolean, waiting: boolean): StepState {
  const decision = step.kind === 'tool' ? memberDecision(step.error) : null;
  if (decision) return decision;
  const state = step.kind === 'thinking' ? (step.completedAt ? 'completed' : 'running') : step.state;
  if (step.kind === 'tool' && isUnanswered(step)) return 'unanswered';
  if (step.kind === 'tool' && state === 'completed' && hasFailed(step)) return 'failed';
  // The engine forgets its open questions when it restarts; the member can still answer.
  if (
    waiting &&
    (state === 'running' || (step.kind === 'tool' && step.nativeTool === 'question' && state === 'failed'))
  )
    return 'waiting';
  if (state !== 'pending' && state !== 'running') return state;
  // A helper in the background outlasts the answer that started it.
  if (step.kind === 'subagent' && step.background && step.childSessionId) return 'running';
  // A run that was cut off never finishes its steps.
  return live ? 'running' : 'cancelled';
}

/** A connector may have sent a mail, say, although its answer was lost. */
function isUnanswered({ error, issues = [] }: HarnessToolPart): boolean {
  const failed = issues.filter(({ status }) => status === 'failed');
  return (
    error === CAPABILITY_FAILURES.connector_execution_failed.message ||
    (failed.length > 0 && failed.every(({ failureCode }) => failureCode === 'connector_execution_failed'))
  );
}

function hasFailed({ shellExitOutcome, issues = [] }: HarnessToolPart): boolean {
  return (
    shellExitOutcome === 'failed' ||
    shellExitOutcome === 'timed_out' ||
    issues.some(({ status }) => status === 'failed')
  );
}
