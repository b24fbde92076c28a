import {
  Bot,
  Brain,
  ChevronRight,
  CircleQuestionMark,
  Code,
  FilePen,
  FilePlus,
  FileText,
  Globe,
  Hand,
  LayoutDashboard,
  LayoutTemplate,
  ListChecks,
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
import { memo, useRef, useState, type ReactNode } from 'react';
import { notAllowedMessage } from '../../../../main/contracts/agents/approval-requests.ts';
import {
  BROWSER_OPERATION_LABELS,
  type BrowserOperation,
} from '../../../../main/contracts/agents/browser.ts';
import { CAPABILITY_FAILURES } from '../../../../main/contracts/agents/capability-failure-table.ts';
import { COMPUTER_NOT_APPROVED } from '../../../../main/contracts/agents/computer-access.ts';
import { PRODUCT_TOOLS_BY_ID } from '../../../../main/contracts/agents/product-tools.ts';
import type { LocalToolName } from '../../../../main/contracts/agents/tool-names.ts';
import { EXCEL_SERVER_NAME, type ExcelTool } from '../../../../main/contracts/agents/toolsets.ts';
import { COMPUTER_TOOL_ACTIONS } from '../../../../main/contracts/chat/computer-actions.ts';
import type { HarnessToolPart, HarnessToolState } from '../../../../main/contracts/harness/messages.ts';
import { PATH_REDACTION } from '../../../../main/contracts/safety/public-text.ts';
import { capitalized } from '../../../../main/contracts/values/text.ts';
import { useSettings } from '../../../app/settings.tsx';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import type { PlainTextKey, Translate } from '../../../i18n/texts.ts';
import { LinkButton } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { Link } from '../../../parts/markdown/links.tsx';
import { useNarrow } from '../../../parts/narrow.ts';
import { Spinner } from '../../../parts/spinner.tsx';
import { connectorToolLabel } from '../../../rules/connectors.ts';
import { durationText } from '../../../rules/durations.ts';
import { useChats, useOpenChat } from '../state/context.tsx';
import css from './steps.module.css';
import { FileChips } from './files.tsx';
import { TOOL_ICONS } from './tool-icons.ts';
import type { PartOf, Step } from './turns.ts';

/** More steps than these are folded even while the agent works. */
const MAX_OPEN_STEPS = 6;
/** A shorter one says nothing. */
const MIN_DURATION_MS = 2000;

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
const TOLD_ELSEWHERE = /^(?:question|todowrite|show_ui|load_capabilities|chat_\w+|ostrel_templates_\w+)$/;

const isStepText = (key: PlainTextKey | StepText): key is StepText => key.startsWith('steps.');

function toolLabel(part: HarnessToolPart, state: StepState, t: Translate): string {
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
function browserOperation({ inputSummary }: HarnessToolPart): BrowserOperation['kind'] | undefined {
  const kinds = Object.keys(BROWSER_OPERATION_LABELS) as BrowserOperation['kind'][];
  return kinds.find((kind) => BROWSER_OPERATION_LABELS[kind] === inputSummary);
}

/** The agent reads its own copy of an attachment, whose path and name mean nothing to the member. */
function withAttachmentName(part: HarnessToolPart): HarnessToolPart {
  const name = /^read(?:_media)?$/.test(part.nativeTool ?? '') && part.attachments[0]?.displayName;
  if (!name || !part.title || part.title.endsWith(name)) return part;
  return { ...part, title: name, inputSummary: name };
}

/** A file that lies outside the chat's folder: no agent can hand it over, but the member's click opens it. */
function outsideFile({ attachments, nativeTool, title }: HarnessToolPart): string | null {
  const isFileStep = /^(?:read|write|edit)$/.test(nativeTool ?? '');
  return isFileStep && attachments.length === 0 && title && /^~?[\\/]/.test(title) ? title : null;
}

const fileHref = (place: string) => place.split(/[\\/]/).map(encodeURIComponent).join('/');

/** How the agent's copy of every attachment is called. */
const COPY_NAME = /^tool-source(?:\.\w+)?(?: · )?/;

/** A fetched page's title carries its media type, and the default summary only lists parameter names. */
function subjectOf({ nativeTool, title, inputSummary, displayName }: HarnessToolPart): string | undefined {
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
function briefLabel(part: HarnessToolPart, t: Translate): string {
  const saysNothing = part.title === PATH_REDACTION || TOLD_ELSEWHERE.test(part.nativeTool ?? '');
  const label =
    (!saysNothing && part.title && !repeats(part.title, part.displayName) && part.title) ||
    toolLabel(part, 'completed', t);
  return part.connectorBranding
    ? t('common.pair', { label: part.connectorBranding.label, value: label })
    : label;
}

function toolIcon({ icon, nativeTool, source }: HarnessToolPart): LucideIcon {
  if (icon) return TOOL_ICONS[icon];
  if (nativeTool?.startsWith(EXCEL_PREFIX)) return Sheet;
  return (nativeTool && EVERYDAY_TOOLS[nativeTool]?.[1]) ?? (source === 'external_mcp' ? Plug : Wrench);
}

/** "waiting" is for the member. */
type StepState = HarnessToolState | 'refused' | 'waiting';

const REFUSALS: ReadonlySet<string | null> = new Set([notAllowedMessage('denied'), COMPUTER_NOT_APPROVED]);
const CANCELLATIONS: ReadonlySet<string | null> = new Set([
  notAllowedMessage('cancelled'),
  CAPABILITY_FAILURES.cancelled.message,
]);

function stateOf(step: Step, live: boolean, waiting: boolean): StepState {
  if (step.kind === 'tool' && REFUSALS.has(step.error)) return 'refused';
  if (step.kind === 'tool' && CANCELLATIONS.has(step.error)) return 'cancelled';
  const state = step.kind === 'thinking' ? (step.completedAt ? 'completed' : 'running') : step.state;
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

function hasFailed({ shellExitOutcome, issues = [] }: HarnessToolPart): boolean {
  return (
    shellExitOutcome === 'failed' ||
    shellExitOutcome === 'timed_out' ||
    issues.some(({ status }) => status === 'failed')
  );
}

interface StepsProps {
  readonly steps: readonly Step[];
  readonly live: boolean;
  /** The agent goes on when the member has answered. */
  readonly waiting?: boolean;
}

/** A run of steps on the agent's thread. Finished ones fold into one line; what runs or went wrong stays in view. */
export const Steps = memo(
  function Steps({ steps, live, waiting = false }: StepsProps) {
    const { t } = useTexts();
    const narrow = useNarrow();
    const [unfolded, setUnfolded] = useState(false);
    const done = steps.filter((step) => stateOf(step, live, waiting) === 'completed');
    const folds = done.length > (live && !narrow ? MAX_OPEN_STEPS : 2);
    const shown = folds && !unfolded ? steps.filter((step) => !done.includes(step)) : steps;
    const subjects = done.flatMap((step) =>
      step.kind === 'tool' ? briefLabel(withAttachmentName(step), t) : [],
    );
    return (
      <ul className={css.steps} aria-label={t('chats.steps.label')}>
        {folds && (
          <li className={css.step}>
            <button
              type="button"
              aria-expanded={unfolded}
              className={css.line}
              onClick={() => setUnfolded(!unfolded)}
            >
              <ListChecks size={16} strokeWidth={1.75} aria-hidden="true" />
              <span className={css.label}>{t('chats.steps.done', { count: done.length })}</span>
              <span className={css.detail}>{[...new Set(subjects)].slice(0, MAX_OPEN_STEPS).join(', ')}</span>
              <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.chevron} />
            </button>
          </li>
        )}
        {shown.map((step) => {
          const state = stateOf(step, live, waiting);
          if (step.kind === 'tool') return <ToolStep key={step.id} part={step} state={state} />;
          if (step.kind === 'thinking') return <ThinkingStep key={step.id} part={step} state={state} />;
          return <SubagentStep key={step.id} part={step} state={state} />;
        })}
      </ul>
    );
  },
  (before, after) =>
    before.live === after.live &&
    before.waiting === after.waiting &&
    before.steps.length === after.steps.length &&
    before.steps.every((step, index) => step === after.steps[index]),
);

interface StepProps<Kind extends Step['kind']> {
  readonly part: PartOf<Kind>;
  readonly state: StepState;
}

function ToolStep({ part: given, state }: StepProps<'tool'>) {
  const { t } = useTexts();
  const part = withAttachmentName(given);
  const { attachments, error, inputSummary, issues = [], searchProgress, scriptCalls = [] } = part;
  const output = part.shellOutput ?? part.outputSummary;
  const label = toolLabel(part, state, t);
  const isBrowsing = part.nativeTool === 'browser' && browserOperation(part) !== undefined;
  // These summaries only name or count the parameters; a card or the dock says what the call did.
  const saysNothing =
    isBrowsing || part.source === 'ostrel_product' || TOLD_ELSEWHERE.test(part.nativeTool ?? '');
  const subject = saysNothing ? undefined : subjectOf(part);
  const searched =
    state === 'running' &&
    searchProgress &&
    t('chats.steps.searched', { count: searchProgress.filesSearched });
  const facts: readonly (readonly [PlainTextKey, string | null])[] = [
    ['chats.steps.input', isBrowsing ? null : inputSummary],
    [
      'chats.steps.calls',
      scriptCalls
        .map(({ displayName, count }) => (count ? `${displayName} × ${count}` : displayName))
        .join('\n'),
    ],
    ['chats.steps.output', output],
    ['chats.steps.error', state === 'refused' ? null : error],
    [
      'chats.steps.issues',
      issues
        .map((issue) =>
          t('common.pair', { label: issue.label ?? label, value: t(`chats.steps.${issue.status}`) }),
        )
        .join('\n'),
    ],
  ];
  const known = facts.filter(([, text]) => text);
  const outside = outsideFile(part);
  return (
    <StepLine
      icon={toolIcon(part)}
      label={label}
      detail={[part.connectorBranding?.label, subject, searched].filter(Boolean).join(' · ')}
      state={state}
    >
      {known.length > 0 && (
        <>
          <dl className={css.facts}>
            {known.map(([key, text]) => (
              <div key={key}>
                <dt>{t(key)}</dt>
                <dd tabIndex={0}>{text}</dd>
              </div>
            ))}
          </dl>
          <div className={css.files}>
            <FileChips files={attachments} />
            {outside && <Link href={fileHref(outside)}>{outside}</Link>}
          </div>
        </>
      )}
    </StepLine>
  );
}

function ThinkingStep({ part: { text, startedAt, completedAt }, state }: StepProps<'thinking'>) {
  const { t, numbers } = useTexts();
  const showsText = useSettings().settings?.showReasoningText === true && /\S/.test(text);
  const elapsed = startedAt && completedAt ? Date.parse(completedAt) - Date.parse(startedAt) : 0;
  return (
    <StepLine
      icon={Brain}
      label={t(state === 'running' ? 'chats.steps.thinking' : 'chats.steps.thought')}
      detail={elapsed >= MIN_DURATION_MS ? durationText(elapsed, numbers, t) : ''}
      state={state}
      openAtFirst
    >
      {showsText && <p className={css.thinking}>{text}</p>}
    </StepLine>
  );
}

function SubagentStep({ part: { description, childSessionId }, state }: StepProps<'subagent'>) {
  const { t } = useTexts();
  const openChat = useOpenChat();
  const childState = useCellValue(
    useChats().directory.state,
    ({ sessions }) => sessions.get(childSessionId ?? '')?.state,
  );
  const shown = state === 'running' && childState === 'failed' ? 'failed' : state;
  return (
    <StepLine icon={Bot} label={t('chats.steps.subagent')} detail={description} state={shown}>
      <p className={css.thinking}>
        {description}{' '}
        {childSessionId && (
          <LinkButton onClick={() => openChat(childSessionId)}>{t('chats.steps.openSubagent')}</LinkButton>
        )}
      </p>
    </StepLine>
  );
}

interface StepLineProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly detail: string;
  readonly state: StepState;
  readonly openAtFirst?: boolean;
  /** What the step unfolds to, if anything. */
  readonly children: ReactNode;
}

function StepLine({ icon: Icon, label, detail, state, openAtFirst = false, children }: StepLineProps) {
  const { t } = useTexts();
  const [open, setOpen] = useState(openAtFirst);
  const item = useRef<HTMLLIElement>(null);
  const toggle = () => {
    setOpen(!open);
    // What opens at the lower edge would otherwise stay out of sight. The list has measured it after a frame.
    const show = () => item.current?.scrollIntoView({ block: 'nearest' });
    if (!open) requestAnimationFrame(() => requestAnimationFrame(show));
  };
  const ShownIcon = state === 'waiting' ? Hand : Icon;
  const words = (
    <>
      {state === 'running' ? <Spinner /> : <ShownIcon size={16} strokeWidth={1.75} aria-hidden="true" />}
      <span className={css.label}>{label}</span>
      <span className={css.detail}>{detail}</span>
      {(state === 'failed' || state === 'cancelled' || state === 'refused') && (
        <span className={css.outcome}>{t(`chats.steps.${state}`)}</span>
      )}
    </>
  );
  return (
    <li ref={item} className={classes(css.step, css[state])}>
      {children ? (
        <button type="button" aria-expanded={open} className={css.line} onClick={toggle}>
          {words}
          <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" className={css.chevron} />
        </button>
      ) : (
        <div className={css.line}>{words}</div>
      )}
      {open && children}
    </li>
  );
}
