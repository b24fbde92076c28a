/*
 * Holds the failures that template commands can end with, and the error that carries one of them
 * out of a command. The entries of `FAILURES` are built once when the module loads and are shared
 * by their users, while `roleFailure` builds its result for each sentence. Throwing a
 * `TemplateRefusal`, directly or through `refuseWith`, ends the work, and whoever catches it reads
 * `result` to learn what to answer.
 */
import { templateFailure, type TemplateResult } from '../../contracts/templates/results.ts';

const RESTORE_BINDING =
  'Restore the active chat binding before using template tools. No command was dispatched.';
const WAKE_UPS_PRIVATE = 'An executing wake-up task cannot read or change its number of wake-ups.';
const UNCONFIRMED = 'The template response could not be confirmed.';
/**
 * "This sentence" means the failure's message, so the hint makes sense only beside a message that
 * can be told to the user as it stands.
 */
const ROLE_REFUSAL_HINT =
  "Tell the user this sentence in their language. Their project role doesn't allow the change: do not retry or make it another way.";

/**
 * The fourth argument is the path of the argument at fault. The fifth, "unknown", marks the two
 * failures in which a command may already have taken effect; their hints therefore warn against a
 * fresh create.
 */
export const FAILURES = {
  notLoaded: templateFailure(
    'capability_not_loaded',
    'Ostrel templates is not active in this chat or its session is unavailable.',
    'Use load_capabilities with toolset:ostrel.templates in the active chat.',
  ),
  privacyUnknown: templateFailure(
    'unavailable',
    "The chat's wake-up privacy context could not be verified.",
    RESTORE_BINDING,
  ),
  otherArguments: templateFailure(
    'idempotency_conflict',
    'This native call was already dispatched with different arguments.',
    'Use a new tool call for reconciled changes; do not alter an uncertain call.',
  ),
  wakeUpsPrivate: templateFailure(
    'retry_settings_private',
    WAKE_UPS_PRIVATE,
    'Configure wake-ups from a separate template-authoring chat. Other template fields remain available.',
  ),
  wakeUpsPrivateAfterDispatch: templateFailure(
    'retry_settings_private',
    WAKE_UPS_PRIVATE,
    'An earlier dispatch may have committed. Verify its result from an authoring chat or the product; do not submit a fresh create.',
    '',
    'unknown',
  ),
  projectUnknown: templateFailure(
    'unavailable',
    "The chat's project could not be verified.",
    RESTORE_BINDING,
  ),
  foreignProject: templateFailure(
    'invalid_argument',
    "project_id is not one of the user's projects.",
    'Copy project_id from ostrel_projects_list. No command was dispatched.',
    'project_id',
  ),
  roleUnknown: templateFailure(
    'unavailable',
    "The chat's project role could not be verified.",
    RESTORE_BINDING,
  ),
  templateUnread: templateFailure(
    'unavailable',
    'The current template could not be read to prepare this change.',
    'This is a connection problem, not a before/after conflict. Nothing was saved; try the same change again.',
  ),
  changeUnconfirmed: templateFailure(
    'unavailable',
    UNCONFIRMED,
    'This is a connection or timeout problem, not a before/after conflict; keep your before values. The change may already be saved. The runtime redelivers this exact call to recover the receipt. Do not generate keys or submit a fresh create.',
    '',
    'unknown',
  ),
  readUnconfirmed: templateFailure(
    'unavailable',
    UNCONFIRMED,
    'This is a connection problem. Retry this read request.',
  ),
};

export function roleFailure(sentence: string): TemplateResult {
  return templateFailure('permission_denied', sentence, ROLE_REFUSAL_HINT);
}

/** Ends a command before anything is sent; `result` is what the agent reads. */
export class TemplateRefusal extends Error {
  override readonly name = 'TemplateRefusal';
  readonly result: TemplateResult;

  constructor(result: TemplateResult) {
    // The message is the same for every refusal, so a handler has to look at `result` for the
    // reason.
    super('The template command was refused.');
    this.result = result;
  }
}

/**
 * Returns a function that throws when called, so it can serve as a rejection handler. It takes no
 * argument, so the original rejection reason is dropped, and each call makes a new error.
 */
export const refuseWith = (result: TemplateResult) => (): never => {
  throw new TemplateRefusal(result);
};
