/*
 * Defines the rows for signing in and out, signing up, onboarding and choosing an organization.
 * Most are bare: their method answers a record of its own, so each row must supply an unserved
 * answer in that record's form. The three built with operation answer a product result around null
 * and share the general unavailable result.
 */
import { parseEmailOnly, parseNewOrganization, parseSignIn, parseSignUp } from '../auth/inputs.ts';
import { parseInvitationOnboardingCommand, parseInvitationOnboardingResult } from '../auth/invitation.ts';
import { parseAuthCommandResult, parseSignUpCommandResult } from '../auth/results.ts';
import { parseAuthState } from '../auth/state.ts';
import {
  optional,
  parseBoolean,
  parseEmptyPayload,
  parseId,
  parseNullProductValue,
  record,
} from '../primitives/index.ts';
import { bareOperation, operation } from './operation.ts';
import { PRODUCT_UNAVAILABLE } from './unavailable.ts';

/**
 * Serves rows with two different result parsers, so its form must fit both result types. Without
 * the const assertion, ok and code would widen to boolean and string and lose the literals.
 */
const refused = () => ({ ok: false, code: 'unavailable' }) as const;

export const authOperations = {
  'auth.loadState': bareOperation(record({ atOnce: optional(parseBoolean) }), {
    method: 'loadAuthState',
    // The member asks to try again: the pause after an outage ends.
    args: ({ atOnce }): readonly [atOnce?: boolean | undefined] => [atOnce],
    value: parseAuthState,
    // The state has no ok flag here; being unavailable is itself one kind of state, with a message
    // to show.
    unserved: () => ({ kind: 'unavailable', message: PRODUCT_UNAVAILABLE }) as const,
  }),
  'auth.selectOrganization': operation(record({ organizationId: parseId }), {
    method: 'selectOrganization',
    args: ({ organizationId }) => [organizationId],
    value: parseNullProductValue,
  }),
  'auth.signIn': operation(parseEmptyPayload, { method: 'signIn', value: parseNullProductValue }),
  'auth.signInWithPassword': bareOperation(parseSignIn, {
    method: 'signInWithPassword',
    // The order of this tuple becomes the parameter order of signInWithPassword in
    // ProductOperationMethods.
    args: ({ email, password }) => [email, password],
    value: parseAuthCommandResult,
    unserved: refused,
  }),
  'auth.resendVerification': bareOperation(parseEmptyPayload, {
    method: 'resendVerification',
    value: parseAuthCommandResult,
    unserved: refused,
  }),
  'auth.cancelVerification': bareOperation(parseEmptyPayload, {
    method: 'cancelVerification',
    value: parseAuthCommandResult,
    unserved: refused,
  }),
  'auth.onboard': bareOperation(parseInvitationOnboardingCommand, {
    method: 'onboard',
    args: (command) => [command],
    value: parseInvitationOnboardingResult,
    // Onboarding names its reason in error, where the other commands use code, so refused cannot
    // stand in here.
    unserved: () => ({ ok: false, error: 'unavailable' }) as const,
  }),
  'auth.signUp': bareOperation(parseSignUp, {
    method: 'signUp',
    args: (input) => [input],
    value: parseSignUpCommandResult,
    unserved: refused,
  }),
  'auth.createOrganization': bareOperation(parseNewOrganization, {
    method: 'createOrganization',
    args: (input) => [input],
    value: parseAuthCommandResult,
    unserved: refused,
  }),
  'auth.recoverPassword': bareOperation(parseEmailOnly, {
    method: 'recoverPassword',
    args: ({ email }) => [email],
    value: parseAuthCommandResult,
    unserved: refused,
  }),
  'auth.signOut': operation(parseEmptyPayload, { method: 'signOut', value: parseNullProductValue }),
};
