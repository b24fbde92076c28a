/*
 * Leads an invited person through three calls: `begin` sends a code to the address, `verify`
 * checks it, and `complete` checks it again and registers the account. The code is used up only in
 * the last step, because `verify` and `complete` both need it. Expected failures come back as
 * objects with `ok: false`.
 */
import { z } from 'zod';
import { type Clock, timestamp, utcTime } from '../clock.ts';
import { invitationsOf } from '../procedures/organizations.ts';
import { type Accounts, normalEmail } from '../sign-in/accounts.ts';
import { registerAccount } from '../sign-in/calls.ts';
import type { EmailCodes } from '../sign-in/email-codes.ts';
import type { RowStore } from '../store/rows.ts';

interface OnboardingOptions {
  readonly accounts: Accounts;
  readonly emailCodes: EmailCodes;
  readonly store: RowStore;
  readonly clock: Clock;
}

/**
 * The length is checked before the address is normalised. All later lookups use the normalised
 * form, so one address cannot end up with two codes.
 */
const email = z.string().max(320).transform(normalEmail);
const code = z.string().max(19);
const step = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('begin'), email }),
  z.strictObject({ action: z.literal('verify'), email, code }),
  z.strictObject({
    action: z.literal('complete'),
    email,
    code,
    displayName: z.string().trim().min(1).max(120),
    password: z.string(),
  }),
]);

/**
 * `failed('invalid_code', { step: 'code' })` gives `{ ok: false, error: 'invalid_code', step:
 * 'code' }`.
 */
const failed = (error: string, more: object = {}) => ({ ok: false, error, ...more });

/** Sets up the account of somebody who was invited, from the desktop and before any sign-in. */
export async function onboardInvited(options: OnboardingOptions, input: unknown): Promise<object> {
  const { accounts, emailCodes, store } = options;
  const parsed = step.safeParse(input);
  if (!parsed.success) return failed('unavailable');
  const request = parsed.data;
  const [invitation] = invitationsOf(options, request.email);
  if (request.action === 'begin') {
    // This comes before the check of the invitation, so a confirmed account is sent to its
    // password even when no invitation is left.
    if (accounts.byEmail(request.email)?.confirmed_at != null) return { ok: true, step: 'password' };
    if (!invitation) return { ok: true, step: 'missing' };
    const last = emailCodes.current(request.email);
    // With `resendAt` 60 seconds ahead the call is refused; at exactly that moment a new code goes
    // out.
    if (last && last.resendAt > options.clock.now()) {
      return failed('rate_limited', { step: 'code', resendAt: utcTime(last.resendAt) });
    }
    const { expiresAt, resendAt } = emailCodes.send(request.email);
    const deadlines = { expiresAt: utcTime(expiresAt), resendAt: utcTime(resendAt) };
    return { ok: true, step: 'code', delivery: 'sent', ...deadlines };
  }
  if (!emailCodes.matches(request.email, request.code)) return failed('invalid_code', { step: 'code' });
  if (request.action === 'verify') {
    const displayName = invitation?.display_name;
    // Spreading `false` adds nothing, so the field is absent when there is no name.
    return { ok: true, step: 'verified', ...(displayName != null && { displayName }) };
  }
  // Without an account from this call there is nothing to confirm, but the code is still used up,
  // the invitation is still marked, and the answer points to the password.
  const account = await registerAccount(options, request);
  if (account) accounts.confirm(account.id);
  emailCodes.useUp(request.email);
  if (invitation) {
    store.save('organization_invites', {
      id: invitation.id,
      account_created_at: timestamp(options.clock.now()),
    });
  }
  return { ok: true, step: account ? 'complete' : 'password' };
}
