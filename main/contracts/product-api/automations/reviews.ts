/*
 * Parses an automation up for review, the member's decision on it and the result of that decision.
 * The review and the result are left to imported schemas, while the decision is read field by
 * field and then tested as a whole.
 */
import { AutomationDecisionResultSchema, AutomationReviewSchema } from '../../automations/approval.ts';
import { SHA256_HEX_PATTERN } from '../../values/text-forms.ts';
import {
  ProductContractError,
  oneOf,
  parseBoolean,
  parseUuid,
  record,
  refusedAs,
  text,
} from '../primitives/index.ts';

const INVALID_DECISION = 'automation decision is invalid';

export const parseAutomationReview = refusedAs('automation review is invalid', (value) =>
  AutomationReviewSchema.parse(value),
);
export const parseAutomationDecisionResult = refusedAs(INVALID_DECISION, (value) =>
  AutomationDecisionResultSchema.parse(value),
);

const readDecision = record({
  decision: oneOf(['approved', 'declined']),
  /** Also makes up for the runs that were missed while it waited. */
  runMissed: parseBoolean,
  /** What the member saw; anything changed since needs a new decision. */
  fingerprint: text(64),
  automationId: parseUuid,
});
export type AutomationDecision = ReturnType<typeof readDecision>;

export function parseAutomationDecision(value: unknown): AutomationDecision {
  const command = readDecision(value);
  const { decision, runMissed, fingerprint } = command;
  // Missed runs can only be asked for with an approval: 'approved' goes with either value of
  // runMissed, 'declined' only with false.
  if (!SHA256_HEX_PATTERN.test(fingerprint) || (decision === 'declined' && runMissed)) {
    throw new ProductContractError(INVALID_DECISION);
  }
  return command;
}
