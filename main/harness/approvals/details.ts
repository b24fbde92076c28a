// What an approval card says: the kind of access, its heading, what exactly would happen, and how risky that is.
import type { ApprovalDisplay, ApprovalPresentation } from '../../contracts/agents/approval-card.ts';
import { POLICY_PERMISSION } from '../../contracts/agents/engine-names.ts';
import { MAX_APPROVAL_PATTERNS, type HarnessApprovalRequest } from '../../contracts/harness/approvals.ts';
import { containsCredentialLikeValue } from '../../contracts/safety/credentials.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { capitalized } from '../../contracts/values/text.ts';
import type { TransportApproval } from '../engine-transport.ts';
import { basename } from '../projection/display-text.ts';
import { defined, filledText, listOf, recordOf, textOf } from '../projection/fields.ts';
import { READ_SESSION_ACTION } from './cards.ts';
import { fileChangeOf } from './file-change.ts';
import { filesystemApprovalRisk } from './path-risk.ts';
import { commandPieces, shellPresentation } from './shell.ts';
import { MAX_DETAILS, structuredPresentation } from './structured.ts';
import { SHELL_DESCRIPTION, TOOL_DESCRIPTIONS, type ToolDescription } from './tool-descriptions.ts';
import { CardText, safeLabel } from './value-safety.ts';

const MAX_PLACES = 64;
const MANAGED_TOOL = /^ostrel_([\da-f]{8})([\da-f]{4})([\da-f]{4})([\da-f]{4})([\da-f]{12})_(.+)$/i;
const MCP_PREFIX = /^mcp[_.-]/i;
const PATCH_LINE = /^\*{3} (Add File|Update File|Delete File|Move to): (.+)$/gm;
const PATCH_LABELS: Readonly<Record<string, string>> = {
  'Add File': 'Create',
  'Update File': 'Edit',
  'Delete File': 'Delete',
};
const SESSION_READ_NOTE =
  'Allow once covers the currently waiting reads of these locations. Allow for session also covers their subfolders in this chat and its subagents. Newly encountered sensitive locations need separate approval.';

export const DOWNLOAD_TEXTS = {
  capabilityLabel: 'Download file',
  rationale: 'Save this website export to the current chat.',
};

type Details = ToolDescription &
  Pick<HarnessApprovalRequest, 'fileChange' | 'patterns' | 'presentation' | 'risk'> & {
    readonly display: ApprovalDisplay;
  };

/** The tool call behind a request. The policy's own requests wrap it in their metadata. */
interface Call {
  readonly isWrapped: boolean;
  readonly tool: string;
  readonly action: string;
  readonly args: PlainRecord;
  readonly metadata: PlainRecord;
  readonly mcp: PlainRecord | undefined;
  readonly targets: readonly string[];
  readonly patterns: readonly string[];
}

export function projectApprovalRequestDetails(
  event: Pick<TransportApproval, 'action' | 'metadata' | 'patterns'>,
): Details {
  const call = readCall(event);
  if (call.action === 'browser.download' && call.args.browserDownload) {
    const display = { category: 'tool', toolName: call.action, connectorId: null } as const;
    return { kind: 'tool', ...DOWNLOAD_TEXTS, patterns: [], presentation: null, display, risk: 'medium' };
  }
  const { display, ...description } = describe(call);
  const isShell = display.category === 'shell';
  const isSessionRead = event.action === READ_SESSION_ACTION;
  const patterns = isShell
    ? call.patterns.flatMap(commandPieces)
    : call.patterns.map((pattern) => safeLabel(pattern));
  const shown = { ...description, ...presentationOf(call, description.kind) };
  const isGraded = shown.kind === 'filesystem_access' || isSessionRead;
  return {
    ...shown,
    capabilityLabel: safeLabel(shown.capabilityLabel, 160),
    rationale: isSessionRead ? `${shown.rationale} ${SESSION_READ_NOTE}` : shown.rationale,
    patterns: patterns.slice(0, MAX_APPROVAL_PATTERNS),
    ...defined({ fileChange: fileChangeOf(call.action, call.args) }),
    display: {
      ...display,
      ...(isShell && call.targets.length > 0 && { targets: places(call.targets).targets }),
    },
    risk: isGraded ? filesystemApprovalRisk(locationsOf(call)) : shown.kind === 'tool' ? 'medium' : 'high',
  };
}

function readCall(event: Pick<TransportApproval, 'action' | 'metadata' | 'patterns'>): Call {
  const metadata = recordOf(event.metadata) ?? {};
  const mcp = recordOf(metadata.mcp);
  const isWrapped = event.action === POLICY_PERMISSION || event.action === READ_SESSION_ACTION;
  const tool = (isWrapped && filledText(mcp?.toolName)) || event.action.trim();
  const action = tool.toLowerCase();
  const args = (isWrapped && recordOf(mcp?.arguments)) || {};
  const texts = (list: unknown) => listOf(list)?.flatMap((entry) => filledText(entry) ?? []) ?? [];
  const targets = texts(args.targets);
  const command = TOOL_DESCRIPTIONS.get(action) === SHELL_DESCRIPTION && filledText(args.command);
  const patterns = isWrapped ? (command ? [command] : targets) : texts(event.patterns);
  return { isWrapped, tool, action, args, metadata, mcp, targets, patterns };
}

function describe({ tool, action, mcp, isWrapped }: Call): ToolDescription & { display: ApprovalDisplay } {
  const toolName = safeLabel(tool, 200) || 'tool';
  const display = (category: ApprovalDisplay['category'], connectorId: string | null = null) => ({
    display: { category, toolName, connectorId },
  });
  const known = TOOL_DESCRIPTIONS.get(action);
  if (known === SHELL_DESCRIPTION) return { ...known, ...display('shell') };
  if (known)
    return { ...known, ...display(action === 'privacy_unredacted_file' ? 'unredacted_file' : 'tool') };
  const managed = MANAGED_TOOL.exec(tool);
  if (!mcp && !managed && !MCP_PREFIX.test(action)) {
    return {
      kind: 'tool',
      capabilityLabel: `Run ${readableName(toolName)}`,
      rationale: "Review this tool's requested targets before allowing it to continue.",
      ...display('tool'),
    };
  }
  const name =
    (!isWrapped && filledText(mcp?.title)) ||
    readableName(managed?.[6] ?? filledText(mcp?.upstreamName) ?? filledText(mcp?.toolName) ?? tool);
  const stated = filledText(mcp?.connectorId) ?? '';
  const isId = /^[\w-]{1,128}$/.test(stated) && !containsCredentialLikeValue(stated);
  return {
    kind: 'external_network',
    capabilityLabel: `Approve ${safeLabel(name, 150)}`,
    rationale: 'Review this connector action and its arguments before it runs.',
    ...display('connector', managed?.slice(1, 6).join('-') ?? (isId ? stated : null)),
  };
}

function presentationOf(
  call: Call,
  kind: ToolDescription['kind'],
): Partial<ToolDescription> & Pick<Details, 'presentation'> {
  const { action, metadata, mcp, patterns } = call;
  // A wrapped command is shown from its own text, never from facts that came along with it.
  if (kind === 'terminal')
    return { presentation: shellPresentation(patterns, call.isWrapped ? null : metadata.shell) };
  if (action === 'privacy_unredacted_file') return { presentation: unredactedFile(call) };
  const changes = action === 'patch' || action === 'apply_patch' ? patchChanges(call) : undefined;
  if (changes) return changes;
  const isAboutFiles = kind.startsWith('filesystem_') || action.includes('external_directory');
  const locations = isAboutFiles ? locationsOf(call) : [];
  if (locations.length > 0) return { presentation: { type: 'external_directory', ...places(locations) } };
  const summary = filledText(mcp?.argumentsSummary);
  const value = mcp && Object.hasOwn(mcp, 'arguments') ? mcp.arguments : summary && { summary };
  return { presentation: value === undefined ? null : structuredPresentation(value, mcp?.inputSchema) };
}

function locationsOf({ targets, args, metadata, patterns }: Call): readonly string[] {
  if (targets.length > 0) return targets;
  const path = filledText(args.filePath) ?? filledText(args.path) ?? filledText(metadata.path);
  return path ? [path] : patterns;
}

function places(locations: readonly string[]): { targets: string[]; truncated: boolean } {
  const text = new CardText();
  const targets = text.first([...new Set(locations.map((location) => text.label(location)))], MAX_PLACES);
  return { targets, truncated: text.truncated };
}

function patchChanges({ args, targets }: Call) {
  const lines = [...(textOf(args.patchText) ?? textOf(args.patch) ?? '').matchAll(PATCH_LINE)];
  if (lines.length === 0) return undefined;
  const text = new CardText();
  const details = text.first(lines, MAX_DETAILS).map(([, change = '', path = ''], index) => ({
    type: 'field' as const,
    group: null,
    label: PATCH_LABELS[change] ?? change,
    // A file named twice is one target; by position, "Delete" would then stand beside the wrong file.
    value: text.label((targets.length === lines.length && targets[index]) || path),
    format: 'text' as const,
  }));
  const deletions = lines.filter(([, change]) => change === 'Delete File').length;
  return {
    presentation: {
      type: 'structured' as const,
      title: 'Affected files',
      details,
      truncated: text.truncated,
    },
    ...(deletions > 0 && {
      capabilityLabel: deletions === lines.length ? 'Delete files' : 'Change and delete files',
      rationale: 'Files marked Delete will be removed. This may not be undoable.',
    }),
  };
}

function unredactedFile({ metadata, patterns }: Call): ApprovalPresentation {
  const text = new CardText();
  const path = filledText(metadata.path);
  return {
    type: 'unredacted_file',
    filename: text.label(filledText(metadata.filename) ?? basename(path ?? ''), 256) || 'File',
    mime: safeLabel(filledText(metadata.mime) ?? patterns[0] ?? 'Unknown file type', 160),
    target: path ? text.label(path) : null,
    truncated: text.truncated,
  };
}

function readableName(tool: string): string {
  return capitalized(tool.replace(MCP_PREFIX, '').replaceAll(/[_-]+/g, ' '));
}
