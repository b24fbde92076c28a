/*
 * Turns the sessions, the workspaces and the stored navigation into the flat rows of the chat
 * list, and computes the navigation after a group is folded or unfolded. Expanded is the default
 * for a workspace: withExpanded stores an entry only for a folded one, and isExpanded reads a
 * missing entry as true.
 */
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import type { HarnessSessionUiValue } from '../../../../main/contracts/harness/ui-state.ts';
import type { HarnessWorkspace } from '../../../../main/contracts/harness/workspaces.ts';
import { matchesFilter, newestFirst, type DirectoryState } from '../state/directory.ts';

export interface GroupRow {
  readonly kind: 'group';
  readonly key: string;
  readonly group: 'pinned' | 'general' | HarnessWorkspace;
  readonly expanded: boolean;
  /**
   * Filled even when the group is folded, so that the heading can count what waits in its hidden
   * chats.
   */
  readonly sessions: readonly HarnessSession[];
}

export interface ChatRow {
  readonly kind: 'chat';
  readonly key: string;
  readonly session: HarnessSession;
  readonly pinned: boolean;
  /** Another chat has the same title. */
  readonly ambiguous: boolean;
}

/** Pinned chats, then one group for each workspace, then the chats of no open workspace. */
export function listRows(
  { sessions, filter }: Pick<DirectoryState, 'sessions' | 'filter'>,
  workspaces: readonly HarnessWorkspace[],
  navigation: HarnessSessionUiValue,
): readonly (GroupRow | ChatRow)[] {
  const listed = [...sessions.values()]
    .filter((session) => !session.isSubagent && matchesFilter(session, filter))
    .sort(newestFirst);
  // Taken over all listed chats, so two equal titles are ambiguous even if they stand in different
  // groups.
  const byTitle = Map.groupBy(listed, ({ title }) => title);
  const open = new Set<string | null>(workspaces.map(({ id }) => id));
  // Each chat lands in exactly one group, and a pin wins over the workspace. A chat whose
  // workspace was closed falls to 'general'. Grouping keeps the order, so every group remains
  // sorted by newestFirst.
  const grouped = Map.groupBy(listed, ({ id, workspaceHandleId }): string => {
    if (navigation.pinnedSessionIds.includes(id)) return 'pinned';
    return workspaceHandleId !== null && open.has(workspaceHandleId) ? workspaceHandleId : 'general';
  });
  // A search shows every match, and only those.
  const searching = filter.query !== '' || filter.lifecycle === 'archived';
  return (['pinned', ...workspaces, 'general'] as const).flatMap((group) => {
    const key = typeof group === 'string' ? group : group.id;
    const members = grouped.get(key) ?? [];
    // An empty workspace keeps its heading, and with it its menu, except during a search. The
    // pinned and general groups vanish when empty.
    if (members.length === 0 && (searching || typeof group === 'string')) return [];
    const expanded = searching || isExpanded(navigation, key);
    const chats = (expanded ? members : []).map((session): ChatRow => ({
      kind: 'chat',
      key: session.id,
      session,
      pinned: group === 'pinned',
      ambiguous: (byTitle.get(session.title)?.length ?? 0) > 1,
    }));
    return [{ kind: 'group', key, group, expanded, sessions: members } as const, ...chats];
  });
}

function isExpanded({ generalExpanded, workspaces }: HarnessSessionUiValue, key: string): boolean {
  if (key === 'general') return generalExpanded;
  // The pinned group has no entry here either, so it is expanded too.
  return workspaces.find(({ workspaceHandleId }) => workspaceHandleId === key)?.expanded ?? true;
}

const MAX_FOLDED_WORKSPACES = 100;

export function withExpanded(
  navigation: HarnessSessionUiValue,
  group: 'general' | HarnessWorkspace,
  expanded: boolean,
): HarnessSessionUiValue {
  if (group === 'general') return { ...navigation, generalExpanded: expanded };
  // The old entry is removed first, so a workspace never has two.
  const others = navigation.workspaces.filter(({ workspaceHandleId }) => workspaceHandleId !== group.id);
  const folded = expanded ? [] : [{ workspaceHandleId: group.id, expanded, lastSessionId: null }];
  // The newest entry stands last and the cut takes from the front. With 100 folded workspaces,
  // folding one more drops the oldest entry, and that workspace shows as expanded again.
  return { ...navigation, workspaces: [...others, ...folded].slice(-MAX_FOLDED_WORKSPACES) };
}
