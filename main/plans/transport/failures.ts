/*
 * Reduces a thrown value to a short failure code, and turns such a code into the error shown on a
 * reply. The code links the two steps: it selects the text, decides whether a retry is offered,
 * and adds the plan's limit for `usage_limit`. A code without a text of its own still passes
 * through, with the general message.
 */
import type { HarnessMessageError } from '../../contracts/harness/messages.ts';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { UtcTimestampSchema } from '../../contracts/values/times.ts';
import { PlanCliUnavailableError } from '../errors.ts';
import { PlanSessionStoreError } from '../records/store.ts';

/**
 * An uppercase code such as `ENOENT` does not match, so `failureCodeOf` gives `tool_error` for it.
 */
const FAILURE_CODE = /^[a-z0-9_]{1,64}$/;
const NOT_RETRYABLE = ['not_signed_in', 'tool_missing', 'cpu_unsupported'];

const OTHER_FAILURE = 'The {plan} tool stopped unexpectedly. Try again.';
/**
 * A Map, because a code like `constructor` fits the pattern and would find an inherited member on
 * a plain object. `replyError` fills in one `{plan}` per text, so a second one would stay visible.
 */
const MESSAGES = new Map(
  Object.entries({
    usage_limit: "Your {plan} plan's usage limit was reached. Try again when it resets.",
    not_signed_in: 'Sign in to your {plan} plan again in Settings › AI plans.',
    tool_missing: 'Download the {plan} tool again in Settings › AI plans.',
    shell_missing:
      'Claude needs Git for Windows on this computer. Install it from gitforwindows.org, then try again.',
    provider_unavailable: '{plan} is temporarily unavailable. Try again.',
    cpu_unsupported:
      "This computer's processor is too old for the {plan} tool, which needs one from 2013 or later.",
    stalled: '{plan} stopped responding, so this reply was ended. Try again.',
    network:
      "{plan} couldn't be reached from this computer. Check your internet connection or your company's proxy, then try again.",
    model_unavailable: "This model isn't available on your {plan} plan. Choose another model.",
    session_missing: "The {plan} tool couldn't find this conversation. Try again.",
    context_full: 'This chat is longer than the {plan} model can read. Compact it, or start a new chat.',
    tools_unavailable:
      "Ostrel's tools weren't ready, so this unattended run didn't start. Try again in a moment.",
    store_failed: "This reply couldn't be saved on this computer. Check the free disk space, then try again.",
  }),
);

export const PLAN_OF_CLI = { 'claude-code': 'claude', codex: 'chatgpt' } as const;

export function failureCodeOf(error: unknown): string {
  if (error instanceof PlanCliUnavailableError) {
    // The two cases differ only in the error's wording: without "signed out" in it, the user is
    // told to download the tool.
    return /signed out/i.test(error.message) ? 'not_signed_in' : 'tool_missing';
  }
  if (error instanceof PlanSessionStoreError) return 'store_failed';
  const code = error instanceof Object && 'code' in error ? error.code : null;
  return typeof code === 'string' && FAILURE_CODE.test(code) ? code : 'tool_error';
}

/** `resetsAtMs` is when the plan's limit lifts, if that is known and still ahead. */
export function replyError(cli: PlanCliId, code: string, resetsAtMs: number | null): HarnessMessageError {
  const name = cli === 'claude-code' ? 'Claude' : 'ChatGPT';
  // `toISOString` throws on a number that is no valid time, so pass null when the time is unknown.
  const resetsAt = resetsAtMs === null ? null : UtcTimestampSchema.parse(new Date(resetsAtMs).toISOString());
  return {
    code,
    message: (MESSAGES.get(code) ?? OTHER_FAILURE).replace('{plan}', name),
    retryable: !NOT_RETRYABLE.includes(code),
    ...(code === 'usage_limit' && { planLimit: { plan: PLAN_OF_CLI[cli], resetsAt } }),
  };
}
