/*
 * Checks notifications that arrive as unknown values and turns them into typed views. Each value
 * passes two stages: the TARGETS table is applied to the raw record to see that a target fits the
 * kind and route, then readNotification reads the fields one by one. The list parser sends its
 * entries through the same two stages. A value that breaks a target rule is refused with a
 * ProductContractError that carries the rule's own text.
 */
import type { PlainRecord } from '../../values/records.ts';
import {
  LIBRARY_COMPONENT_TYPES,
  ProductContractError,
  asRecord,
  named,
  nullable,
  nullableId,
  nullableTimestamp,
  oneOf,
  openText,
  optional,
  parseArray,
  parseBoolean,
  parseId,
  parseTimestamp,
  record,
  text,
} from '../primitives/index.ts';
import { PROJECT_ROLES } from '../projects/values.ts';

/**
 * Ties one optional field of a notification to the single kind and route that may carry it.
 */
interface TargetRule {
  /**
   * A plain string, so the compiler does not link it to a field of readNotification. A misspelt
   * key would read as undefined and its misplaced check would not fire.
   */
  readonly key: string;
  readonly kind: string;
  readonly route: string;
  /**
   * The error text when the field is present but the kind or the route differs.
   */
  readonly misplaced: string;
  /** Every notification of the kind has this target. */
  readonly missing?: string;
}

/** What a notification may lead to belongs to one kind and one page. */
const TARGETS: readonly TargetRule[] = [
  {
    key: 'workspaceInvitation',
    kind: 'workspace',
    route: 'chat',
    misplaced: 'Invalid workspace notification target',
    missing: 'Workspace notification target required',
  },
  {
    key: 'taskId',
    kind: 'task',
    route: 'tasks',
    misplaced: 'Only task notifications can have a task target',
  },
  {
    key: 'componentType',
    kind: 'share',
    route: 'library',
    misplaced: 'Only share notifications can have a shared component type',
  },
  {
    key: 'project',
    kind: 'project',
    route: 'tasks',
    misplaced: 'Only project notifications can name a project',
    missing: 'Project notification target required',
  },
  {
    key: 'sharedItem',
    kind: 'share',
    route: 'library',
    misplaced: 'Only share notifications can name a shared item',
  },
];

/**
 * Reads each field by itself and knows nothing of how they depend on each other. The five targets
 * are therefore all optional here, and a new target needs a row in TARGETS as well.
 */
const readNotification = record({
  workspaceInvitation: optional(
    record({
      id: named('invitation id', parseId),
      label: named('workspace label', text(240)),
      person: text(120),
      failed: parseBoolean,
    }),
  ),
  project: optional(
    record({
      id: named('project id', parseId),
      name: named('project name', text(512)),
      role: named('project role', oneOf(PROJECT_ROLES)),
      folder: named('project folder', nullable(text(512))),
      /** The identity of the shared folder. */
      sharedId: named('shared folder id', nullableId),
      addedBy: named('person name', nullable(text(256))),
    }),
  ),
  sharedItem: optional(
    record({
      shareId: named('share id', parseId),
      person: named('person name', text(256)),
      title: named('share title', text(512)),
      expiresAt: named('share expiresAt', nullableTimestamp),
    }),
  ),
  componentType: optional(named('shared component type', oneOf(LIBRARY_COMPONENT_TYPES))),
  taskId: optional(named('notification task id', parseId)),
  id: named('notification id', parseId),
  kind: named('notification kind', oneOf(['catalog', 'project', 'share', 'task', 'workspace'])),
  title: named('notification title', text(512)),
  body: named('notification body', openText(8192)),
  occurredAt: parseTimestamp,
  read: parseBoolean,
  /** The page that it opens. */
  route: named(
    'notification route',
    nullable(
      oneOf(['home', 'achievements', 'chat', 'integrations', 'library', 'settings', 'tasks', 'workflows']),
    ),
  ),
});
/**
 * Derived from the reader, so a field added there appears in the type without a second edit.
 */
export type NotificationView = ReturnType<typeof readNotification>;

/**
 * The target rules run before the reader, so a misplaced target is reported as such even when its
 * content is malformed too.
 */
export function parseNotificationView(value: unknown): NotificationView {
  const given = asRecord(value);
  for (const rule of TARGETS) requireTarget(given, rule);
  return readNotification(given);
}

function requireTarget(given: PlainRecord, { key, kind, route, misplaced, missing }: TargetRule): void {
  // Only undefined counts as absent. A target that is null counts as present and must still fit
  // its kind and route.
  if (given[key] === undefined) {
    // A task notification without taskId passes, because its rule has no missing text, while a
    // workspace notification without an invitation is refused.
    if (missing !== undefined && given.kind === kind) throw new ProductContractError(missing);
  } else if (given.kind !== kind || given.route !== route) {
    // Both must match: kind 'task' with taskId but route 'chat' ends here.
    throw new ProductContractError(misplaced);
  }
}

export function parseNotifications(value: unknown): readonly NotificationView[] {
  return parseArray(value, parseNotificationView, 500, 'notifications');
}
