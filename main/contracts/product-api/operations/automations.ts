/*
 * Defines the rows for listing and resolving automation failures, which every product application
 * serves, and for reviewing and deciding automations, which one may lack.
 */
import {
  parseAutomationFailures,
  parseResolveAutomationFailure,
} from '../../automations/admission-failures.ts';
import {
  parseAutomationDecision,
  parseAutomationDecisionResult,
  parseAutomationReview,
} from '../automations/reviews.ts';
import { parseEmptyPayload, parseNullProductValue, parseUuid, record } from '../primitives/index.ts';
import { operation, optionalOperation } from './operation.ts';
import { unavailableChecks } from './unavailable.ts';

/**
 * Spread into both optional rows, so a missing method and one that answers nothing lead to the
 * same answer. The const assertion keeps unservedWhenNull as the literal true that
 * optionalOperation asks for; a widened boolean would not fit.
 */
const absent = { unserved: () => unavailableChecks, unservedWhenNull: true } as const;

export const automationOperations = {
  'automations.failures': operation(parseEmptyPayload, {
    method: 'listAutomationFailures',
    value: parseAutomationFailures,
  }),
  'automations.resolveFailure': operation(record({ command: parseResolveAutomationFailure }), {
    method: 'resolveAutomationFailure',
    args: ({ command }) => [command],
    value: parseNullProductValue,
  }),
  'automations.review': optionalOperation(record({ automationId: parseUuid }), {
    method: 'reviewAutomation',
    args: ({ automationId }) => [automationId],
    value: parseAutomationReview,
    ...absent,
  }),
  'automations.decide': optionalOperation(record({ command: parseAutomationDecision }), {
    method: 'decideAutomation',
    args: ({ command }) => [command],
    value: parseAutomationDecisionResult,
    command: true,
    ...absent,
  }),
};
