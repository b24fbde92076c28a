import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { isInternalHarnessSession } from '../../contracts/harness/capabilities.ts';
import {
  sessionScopeFits,
  type HarnessSessionLifecycle,
  type HarnessSessionScope,
} from '../../contracts/harness/sessions.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { isSameId } from '../active-access.ts';

export const MAX_PAGE_SIZE = 100;
const MAX_QUERY_LENGTH = 240;

export interface BindingFilter {
  readonly organizationId: string;
  readonly scope: HarnessSessionScope;
  readonly lifecycle: HarnessSessionLifecycle;
  readonly taskId: string | null;
  readonly workspaceHandleId: string | null;
  readonly projectId?: string;
  /** Lists the runtime's own hidden chats in place of the member's. */
  readonly internal?: boolean;
  readonly query: string;
  readonly beforeSessionId: string | null;
  readonly limit: number;
}

interface Listing {
  readonly filter: BindingFilter;
  /** The last chat of the page before. */
  readonly before: HarnessSessionBinding | null;
  readonly privateProjectId: string | null;
  /** Null for a record that is gone or cannot be read. */
  readonly read: (key: string) => HarnessSessionBinding | null;
}

export function isValidFilter(filter: BindingFilter): boolean {
  return (
    isWholeNumberWithin(filter.limit, 1, MAX_PAGE_SIZE) &&
    sessionScopeFits(filter) &&
    filter.query.length <= MAX_QUERY_LENGTH &&
    (filter.projectId === undefined || isUuidShaped(filter.projectId))
  );
}

/** The index filters by everything but project and visibility; what those drop is made up from further pages. */
export function listBindings(
  { scope, deviceState }: DeviceAccess,
  { filter, before, privateProjectId, read }: Listing,
): HarnessSessionBinding[] {
  const { lifecycle, taskId, workspaceHandleId, query, projectId, limit } = filter;
  const range = { scope, lifecycle, category: filter.scope, taskId, workspaceHandleId, query };
  const isListed = (chat: HarnessSessionBinding) =>
    isInternalHarnessSession(chat) === (filter.internal ?? false) &&
    (projectId === undefined || isInProject(chat, projectId, privateProjectId));
  const found: HarnessSessionBinding[] = [];
  let last = before;
  for (let pageSize = projectId === undefined ? limit : MAX_PAGE_SIZE; ; pageSize = MAX_PAGE_SIZE) {
    const start = last;
    const cursor = start && { recency: start.lastUsedAt ?? start.createdAt, sessionId: start.sessionId };
    const keys = deviceState.listHarnessSessionKeys({ ...range, cursor, limit: pageSize });
    for (const key of keys) {
      const chat = read(key);
      if (chat === null) continue;
      last = chat;
      if (isListed(chat) && found.push(chat) === limit) return found;
    }
    if (keys.length < pageSize || (last === start && pageSize === MAX_PAGE_SIZE)) return found;
  }
}

/** A chat that was never filed counts in the Private project, unless it belongs to a task. */
function isInProject(chat: HarnessSessionBinding, projectId: string, privateProjectId: string | null) {
  const own = chat.projectId ?? (chat.taskId === null ? privateProjectId : null);
  return own !== null && isSameId(own, projectId);
}
