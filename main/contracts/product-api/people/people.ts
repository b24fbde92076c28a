/*
 * Reads people, directory and organization data from unknown input and derives the matching types
 * from the readers, so the two cannot drift apart. Small readers for identity fields are combined
 * into member records, and those into bounded lists and pages. A page carries the organization and
 * user ids with its items and a cursor that may be null. The people context is the exception: it
 * has a written interface, because its two fields depend on each other and need a check across
 * both.
 */
import {
  MAX_PRODUCT_PAGE_LIMIT,
  ProductContractError,
  list,
  named,
  nullable,
  nullableId,
  nullableText,
  oneOf,
  optional,
  parseArray,
  parseBoolean,
  parseEnum,
  parseId,
  record,
  text,
  whole,
} from '../primitives/index.ts';
import { MAX_PROJECT_MEMBERS } from '../projects/values.ts';

/**
 * Kept as a plain set of field readers, not a finished record, so that the person and eligible
 * member views can spread it and add their own fields.
 */
export const memberIdentity = {
  id: named('person id', parseId),
  name: named('person name', text(256)),
  initials: named('person initials', text(8)),
};

/** A member as every view shows them. */
export const parsePersonView = record({ ...memberIdentity, email: optional(named('peer email', text(320))) });
export type PersonView = ReturnType<typeof parsePersonView>;

/**
 * Uses the project member limit, which the eligible member list shares; the people page below has
 * its own limit of 200.
 */
export function parsePeople(value: unknown): readonly PersonView[] {
  return parseArray(value, parsePersonView, MAX_PROJECT_MEMBERS, 'people');
}

/**
 * Adds two required flags to the identity and reads no e-mail, unlike parsePersonView.
 */
export const parseEligibleTaskMemberView = record({
  ...memberIdentity,
  canOwnTask: parseBoolean,
  canReviewTask: parseBoolean,
});
export type EligibleTaskMemberView = ReturnType<typeof parseEligibleTaskMemberView>;

export function parseEligibleTaskMembers(value: unknown): readonly EligibleTaskMemberView[] {
  return parseArray(value, parseEligibleTaskMemberView, MAX_PROJECT_MEMBERS, 'eligible task members');
}

/**
 * The const assertion lets the purpose type below be taken from this list, so a new purpose is
 * added in one place.
 */
const PEOPLE_PURPOSES = ['workflow_invite', 'library_share', 'member_assignment'] as const;

/** What people are looked for: an item to share, or, without one, a member to assign. */
export interface PeopleContext {
  readonly purpose: (typeof PEOPLE_PURPOSES)[number];
  /**
   * Null exactly when the purpose is 'member_assignment'. The type alone does not say so;
   * parsePeopleContext enforces it.
   */
  readonly contextId: string | null;
}

export function parsePeopleContext(query: {
  readonly purpose?: unknown;
  readonly contextId?: unknown;
}): PeopleContext {
  const purpose = parseEnum(query.purpose, PEOPLE_PURPOSES, 'people purpose');
  const contextId = nullableId(query.contextId, 'people context');
  // Both sides must agree. An assignment with an id gives true !== false and throws, and
  // 'library_share' with null gives false !== true and throws. An assignment with null and a share
  // with an id pass.
  if ((purpose === 'member_assignment') !== (contextId === null)) {
    throw new ProductContractError('Invalid people context.');
  }
  // Builds a new object with these two fields, so callers that read more from the query must add
  // the rest themselves.
  return { purpose, contextId };
}

/**
 * The policy version may be zero. The cursor limit of 4096 matches that of the search request, so
 * a cursor from one page can be sent back for the next.
 */
export const parsePeoplePage = record({
  organizationId: parseId,
  userId: parseId,
  policyVersion: named('policy version', whole(0)),
  items: named('visible people', list(parsePersonView, 200)),
  nextCursor: named('people cursor', nullableText(4096)),
});
export type PeoplePage = ReturnType<typeof parsePeoplePage>;

/**
 * An option has only an id and a label. Its list is capped at the same page limit that the
 * request's limit field allows, and its cursor at the 512 the request accepts.
 */
export const parseDirectoryPage = record({
  organizationId: parseId,
  userId: parseId,
  items: named(
    'directory options',
    list(
      record({ id: named('directory id', parseId), label: named('directory label', text(512)) }),
      MAX_PRODUCT_PAGE_LIMIT,
    ),
  ),
  nextCursor: named('directory cursor', nullableText(512)),
});
export type DirectoryPage = ReturnType<typeof parseDirectoryPage>;

export const ORGANIZATION_ROLES = ['administrator', 'member', 'owner'] as const;

/**
 * The two domains treat empty text differently: nullableText lets an empty website through, while
 * text inside nullable refuses an empty e-mail domain. Both fields may also be null or left out.
 */
export const parseOrganizationOption = record({
  websiteDomain: optional(named('website domain', nullableText(253))),
  role: optional(named('organization role', oneOf(ORGANIZATION_ROLES))),
  id: named('organization id', parseId),
  name: named('organization name', text(256)),
  creatorEmailDomain: optional(named('organization domain', nullable(text(253)))),
});
export type OrganizationOption = ReturnType<typeof parseOrganizationOption>;
