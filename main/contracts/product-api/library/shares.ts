/*
 * Reads shares of library items, singly, as a plain list or as a page. One record reader does the
 * work for all three, and the static types are taken from it, so they follow any change to its
 * fields. A share of a workflow template can also carry the family of versions that the recipient
 * already has.
 */
import { parsePersonView } from '../people/people.ts';
import {
  LIBRARY_COMPONENT_TYPES,
  list,
  named,
  nullableId,
  nullableTimestamp,
  oneOf,
  optional,
  parseArray,
  parseBoolean,
  parseContentHash,
  parseId,
  parsePage,
  parsePositiveRevision,
  parseTimestamp,
  record,
  text,
  type Page,
} from '../primitives/index.ts';

/** The recipient's own versions of a shared workflow template. */
export const parseWorkflowShareFamily = record({
  lineageRootId: parseId,
  sourceRevision: parsePositiveRevision,
  sourceContentHash: named('contentHash', parseContentHash),
  matches: named(
    'workflow variants',
    list(
      record({
        branchId: parseId,
        title: text(512),
        revision: parsePositiveRevision,
        contentHash: parseContentHash,
        updatedAt: parseTimestamp,
        /** Equal to the shared version. */
        identical: parseBoolean,
      }),
      2000,
    ),
  ),
});
export type WorkflowShareFamily = ReturnType<typeof parseWorkflowShareFamily>;

/**
 * Fields wrapped in optional may be missing. copiedBranchId may also be null, so callers have to
 * expect both forms of having no copy.
 */
export const parseLibraryShareView = record({
  family: optional(parseWorkflowShareFamily),
  sharedComponentType: optional(named('shared component type', oneOf(LIBRARY_COMPONENT_TYPES))),
  id: named('share id', parseId),
  branchId: parseId,
  /** The recipient's copy, once there is one. */
  copiedBranchId: optional(nullableId),
  title: named('share title', text(512)),
  sender: parsePersonView,
  recipient: parsePersonView,
  status: named('share status', oneOf(['accepted', 'expired', 'ignored', 'pending', 'revoked'])),
  revision: parsePositiveRevision,
  createdAt: parseTimestamp,
  expiresAt: nullableTimestamp,
});
export type LibraryShareView = ReturnType<typeof parseLibraryShareView>;
export type LibrarySharesPage = Page<LibraryShareView>;

/**
 * Takes at most 200 shares in one answer, while a page below takes at most 100.
 */
export function parseLibraryShares(value: unknown): readonly LibraryShareView[] {
  return parseArray(value, parseLibraryShareView, 200, 'library shares');
}

/**
 * Applies the same share reader to each item, so a share has one shape in both answers.
 */
export function parseLibrarySharesPage(value: unknown): LibrarySharesPage {
  return parsePage(value, parseLibraryShareView, 100, 'library shares page');
}
