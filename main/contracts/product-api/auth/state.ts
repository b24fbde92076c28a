/*
 * Describes each sign-in state as a table of field parsers under its kind, from which both the
 * parser and the AuthState type are made. The fields of a ready account are defined once and used
 * twice: as a state of their own and, through a parser for that single kind, as the account nested
 * in ai_setup_required.
 */
import { ORGANIZATION_ROLES, parseOrganizationOption } from '../people/people.ts';
import {
  ProductContractError,
  asRecord,
  list,
  named,
  nullable,
  nullableText,
  oneOf,
  optional,
  parseBoolean,
  parseId,
  record,
  text,
  variants,
  whole,
} from '../primitives/index.ts';

const parsePendingInvitation = record({
  id: named('invitation id', parseId),
  websiteDomain: optional(named('organization website', nullableText(253))),
  creatorEmailDomain: optional(named('organization domain', nullableText(253))),
  organizationName: named('organization name', text(160)),
});
export type PendingInvitation = ReturnType<typeof parsePendingInvitation>;

/**
 * Up to 1000 organizations are taken here, against 100 while one is still to be chosen. The
 * userEmail may be null or absent, but not empty.
 */
const ready = {
  organizationId: parseId,
  organizationName: text(256),
  userId: parseId,
  userName: text(256),
  userInitials: text(8),
  organizations: optional(list(parseOrganizationOption, 1000)),
  userEmail: optional(nullable(text(320))),
  organizationRole: optional(named('organization role', oneOf(ORGANIZATION_ROLES))),
};
const parseReadyState = variants('auth state', { ready });
const stopped = { message: text(512) };

/** What keeps the member's data on this computer from being opened, where they can do something about it. */
export const LOCAL_OBSTACLES = ['storage_full', 'update_required'] as const;

/** Where the member stands with their sign-in. */
export const parseAuthState = variants('auth state', {
  loading: {},
  signed_out: {},
  verification_required: {
    email: text(320),
    expired: parseBoolean,
    checkFailed: parseBoolean,
    /** Milliseconds since the epoch from which another mail may be asked for. */
    resendAt: whole(0),
  },
  ai_setup_required: { account: parseReadyAccount, checkFailed: parseBoolean },
  organization_required: {
    userName: optional(named('user name', text(256))),
    userEmail: optional(named('user email', nullableText(320))),
    pendingInvitations: optional(named('pending invitations', list(parsePendingInvitation, 100))),
    organizations: list(parseOrganizationOption, 100),
  },
  ready,
  expired: stopped,
  suspended: stopped,
  unavailable: { ...stopped, reason: optional(oneOf(LOCAL_OBSTACLES)) },
});
export type AuthState = ReturnType<typeof parseAuthState>;

/**
 * As a function declaration this is hoisted, so the table above can refer to it while the module
 * loads.
 */
function parseReadyAccount(value: unknown): ReturnType<typeof parseReadyState> {
  // Tested ahead of the parser, so that another kind, such as organization_required, is refused
  // with this message.
  if (asRecord(value).kind !== 'ready') throw new ProductContractError('Invalid onboarding account');
  return parseReadyState(value);
}
