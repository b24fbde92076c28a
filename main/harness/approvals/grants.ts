// What a lasting or session-wide "allow" covers.
import type {
  PersistentApprovalGrant,
  SessionReadScope,
  ToolApprovalWaitRequest,
} from '../../contracts/agents/approval-requests.ts';
import { PRODUCT_TOOLS } from '../../contracts/agents/product-tools.ts';
import type { HarnessApprovalRequest } from '../../contracts/harness/approvals.ts';
import { isWithin } from '../../support/contained-path.ts';

const LARGE_DOWNLOAD_BYTES = 500_000_000;
/** Only its presence matters. */
const DOWNLOAD_KEY = 'b'.repeat(64);

/** The request with only those grants left that its kind may offer. */
export function withOfferedGrants(request: ToolApprovalWaitRequest): ToolApprovalWaitRequest {
  const {
    sessionRead: _,
    persistentKey: __,
    commandPermission: ___,
    toolPermission: ____,
    ...once
  } = request;
  const download = request.browserDownload;
  if (download && (download.large || download.totalBytes > LARGE_DOWNLOAD_BYTES)) {
    return { ...once, browserDownload: { ...download, large: true } };
  }
  const isRun = request.browserRun ?? request.computerRun;
  if (isRun || request.tool === PRODUCT_TOOLS['automations.update'].runtimeName) return once;
  return download
    ? { ...once, toolPermission: 'tool:browser.download', persistentKey: DOWNLOAD_KEY }
    : request;
}

/** What "Always allow" would save. */
export function grantFor(request: ToolApprovalWaitRequest): PersistentApprovalGrant | undefined {
  const { tool, persistentKey, commandPermission, toolPermission, sessionRead } = request;
  if (persistentKey === undefined) return undefined;
  const isShell = tool === 'bash' || tool === 'shell';
  if (isShell && commandPermission) return { kind: 'command', command: commandPermission };
  if (!isShell && toolPermission) return { kind: 'tool', tool: toolPermission };
  return sessionRead ? { kind: 'read', read: sessionRead } : { kind: 'exact', key: persistentKey };
}

export function isGranted(
  wanted: PersistentApprovalGrant | undefined,
  saved: readonly PersistentApprovalGrant[],
): boolean {
  if (wanted?.kind === 'read') return coversRead(savedReads(saved), wanted.read);
  return saved.some((grant) => {
    if (grant.kind === 'command' && wanted?.kind === 'command') {
      return grant.command === 'shell' || grant.command === wanted.command;
    }
    if (grant.kind === 'tool' && wanted?.kind === 'tool') return grant.tool === wanted.tool;
    return grant.kind === 'exact' && wanted?.kind === 'exact' && grant.key === wanted.key;
  });
}

export function savedReads(saved: readonly PersistentApprovalGrant[]): SessionReadScope[] {
  return saved.flatMap((grant) => (grant.kind === 'read' ? grant.read : []));
}

/** A grant never reaches past a protected boundary that the target lies in. */
export function coversRead(
  granted: readonly SessionReadScope[],
  read: SessionReadScope | undefined,
): boolean {
  if (!read) return false;
  const roots = granted
    .filter(({ policyKey }) => policyKey === read.policyKey)
    .flatMap(({ targets }) => targets);
  return read.targets.every(({ path, boundaries }) =>
    roots.some(
      (root) =>
        (root.directory ? isWithin(root.path, path) : root.path === path) &&
        boundaries.every((boundary) => isWithin(boundary, root.path)),
    ),
  );
}

/** How a card tells the member what "Always allow" covers. */
export function describeGrant(
  grant: PersistentApprovalGrant,
): Pick<HarnessApprovalRequest, 'alwaysAllow' | 'commandPermission'> {
  if (grant.kind === 'command') return { alwaysAllow: 'command', commandPermission: grant.command };
  if (grant.kind !== 'tool') return { alwaysAllow: grant.kind === 'read' ? 'read_scope' : 'exact_action' };
  if (grant.tool === 'file:read') return { alwaysAllow: 'file_read' };
  return { alwaysAllow: grant.tool === 'file:change' ? 'file_change' : 'tool' };
}
