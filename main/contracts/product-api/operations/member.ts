/*
 * Defines the rows for what belongs to one member: onboarding, release news, preferences and item
 * notes. Onboarding is required of every product application. The other rows are optional and
 * spread absent, so a missing method and a null answer both give the unavailable answer for
 * projects.
 */
import { parseItemNoteSaveRequest, parseItemNotes, parseItemNotesLoadRequest } from '../member/item-notes.ts';
import { parseMemberPreferenceSaveRequest, parseMemberPreferences } from '../member/preferences.ts';
import {
  parseMemberOnboardingScope,
  parseMemberOnboardingState,
  parseWhatsNewReleaseScope,
} from '../member/scope.ts';
import { parseNullProductValue } from '../primitives/index.ts';
import { operation, optionalOperation } from './operation.ts';
import { unavailableProjects } from './unavailable.ts';

// These services came with projects, and a build without them answers in the same words.
const absent = { unserved: () => unavailableProjects, unservedWhenNull: true } as const;

export const memberOperations = {
  'onboarding.load': operation(parseMemberOnboardingScope, {
    method: 'loadMemberOnboarding',
    // The parsed payload is itself the scope, so it is passed on without unwrapping.
    args: (scope) => [scope],
    value: parseMemberOnboardingState,
  }),
  'onboarding.complete': operation(parseMemberOnboardingScope, {
    method: 'completeMemberOnboarding',
    args: (scope) => [scope],
    value: parseMemberOnboardingState,
  }),
  'whatsNew.release.load': optionalOperation(parseWhatsNewReleaseScope, {
    method: 'loadWhatsNewRelease',
    // A release has a scope parser of its own, but its answer is read as the same state as
    // onboarding.
    args: (scope) => [scope],
    value: parseMemberOnboardingState,
    ...absent,
  }),
  'whatsNew.release.complete': optionalOperation(parseWhatsNewReleaseScope, {
    method: 'completeWhatsNewRelease',
    args: (scope) => [scope],
    value: parseMemberOnboardingState,
    ...absent,
  }),
  'preferences.load': optionalOperation(parseMemberOnboardingScope, {
    method: 'loadMemberPreferences',
    args: (scope) => [scope],
    value: parseMemberPreferences,
    ...absent,
  }),
  'preferences.save': optionalOperation(parseMemberPreferenceSaveRequest, {
    method: 'saveMemberPreference',
    // Splits the request in two, so the method gets the scope apart from the change.
    args: ({ scope, change }) => [scope, change],
    value: parseNullProductValue,
    ...absent,
  }),
  'itemNotes.load': optionalOperation(parseItemNotesLoadRequest, {
    method: 'loadItemNotes',
    // Scope first, as in the other member rows; the ids follow as one list.
    args: ({ scope, workflowIds }) => [scope, workflowIds],
    value: parseItemNotes,
    ...absent,
  }),
  'itemNotes.save': optionalOperation(parseItemNoteSaveRequest, {
    method: 'saveItemNote',
    // This order fixes the method's parameters: changing it here changes the signature that the
    // application must implement.
    args: ({ scope, workflowId, text }) => [scope, workflowId, text],
    value: parseNullProductValue,
    ...absent,
  }),
};
