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

/** What "Always allow" would save: for joined commands one grant each, for all others at most one. */
export function grantsFor(request: ToolApprovalWaitRequest): PersistentApprovalGrant[] {
  const { tool, persistentKey, commandPermission, toolPermission, sessionRead } = request;
  if (persistentKey === undefined) return [];
  const isShell = tool === 'bash' || tool === 'shell';
  if (isShell && commandPermission) {
    const { joinedPermissions = [commandPermission] } = request;
    return joinedPermissions.map((command) => ({ kind: 'command', command }));
  }
  if (!isShell && toolPermission) return [{ kind: 'tool', tool: toolPermission }];
  return [sessionRead ? { kind: 'read', read: sessionRead } : { kind: 'exact', key: persistentKey }];
}

/** Whether the saved grants cover the whole request. */
export function isGranted(
  request: ToolApprovalWaitRequest,
  saved: readonly PersistentApprovalGrant[],
): boolean {
  const wanted = grantsFor(request);
  return wanted.length > 0 && wanted.every((grant) => isCovered(grant, saved));
}

function isCovered(wanted: PersistentApprovalGrant, saved: readonly PersistentApprovalGrant[]): boolean {
  if (wanted.kind === 'read') return coversRead(savedReads(saved), wanted.read);
  return saved.some((grant) => {
    if (grant.kind === 'command' && wanted.kind === 'command') {
      return grant.command === 'shell' || grant.command === wanted.command;
    }
    if (grant.kind === 'tool' && wanted.kind === 'tool') return grant.tool === wanted.tool;
    return grant.kind === 'exact' && wanted.kind === 'exact' && grant.key === wanted.key;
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

/** How a card tells the member what "Always allow" covers, or why the command asks every time. */
export function describeGrants(
  request: ToolApprovalWaitRequest,
): Pick<HarnessApprovalRequest, 'alwaysAllow' | 'commandPermission' | 'joinedPermissions' | 'sandboxGap'> {
  const [grant] = grantsFor(request);
  if (!grant) return request.sandboxGap ? { sandboxGap: request.sandboxGap } : {};
  if (grant.kind === 'command') {
    const { commandPermission = grant.command, joinedPermissions } = request;
    return { alwaysAllow: 'command', commandPermission, ...(joinedPermissions && { joinedPermissions }) };
  }
  if (grant.kind !== 'tool') return { alwaysAllow: grant.kind === 'read' ? 'read_scope' : 'exact_action' };
  if (grant.tool === 'file:read') return { alwaysAllow: 'file_read' };
  return { alwaysAllow: grant.tool === 'file:change' ? 'file_change' : 'tool' };
}
