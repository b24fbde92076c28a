/*
 * Runs one step of invitation onboarding against the session core and answers with a result
 * object, even when a call throws. Verifying an email address leaves the address and code in
 * `core.member.invitation`; completing the account needs them and then signs in with the password.
 * Accepting an invitation, or choosing, needs a session that validates first. One deadline signal
 * is made per step and shared by its requests.
 */
import type {
  InvitationOnboardingCommand,
  InvitationOnboardingResult,
} from '../../contracts/product-api/auth/invitation.ts';
import type { SessionCore } from './core.ts';
import { selectOrganization, storeSelection } from './organizations.ts';
import { installSession, validateSession } from './validation.ts';

type Command<Action> = Extract<InvitationOnboardingCommand, { readonly action: Action }>;

const complete: InvitationOnboardingResult = Object.freeze({ ok: true, step: 'complete' });
const unavailable: InvitationOnboardingResult = Object.freeze({ ok: false, error: 'unavailable' });
const restartRequired: InvitationOnboardingResult = Object.freeze({ ok: false, error: 'restart_required' });

/** One step of the conversation that brings an invited person into an organization. */
export async function onboard(
  core: SessionCore,
  command: InvitationOnboardingCommand,
): Promise<InvitationOnboardingResult> {
  const signal = core.deadline();
  try {
    switch (command.action) {
      case 'cancel':
        core.update({ invitation: null });
        return complete;
      case 'choose':
        if (!(await confirm(core, signal))) return unavailable;
        await storeSelection(core, null);
        return complete;
      case 'accept':
        return await accept(core, command, signal);
      case 'complete':
        return await completeAccount(core, command, signal);
      case 'begin':
      case 'verify':
        return await verifyAddress(core, command, signal);
    }
  } catch {
    // Errors thrown by the calls above, such as those of `selectOrganization`, end here as
    // `unavailable`.
    return unavailable;
  }
}

async function confirm(core: SessionCore, signal: AbortSignal): Promise<boolean> {
  if (!core.member.session) return false;
  const codes = await validateSession(core, signal);
  // The session is looked at again because it can change while the validation is awaited.
  return codes.length === 0 && core.member.session !== null;
}

async function accept(
  core: SessionCore,
  { invitationId }: Command<'accept'>,
  signal: AbortSignal,
): Promise<InvitationOnboardingResult> {
  const { organizations } = core.options;
  if (!organizations.acceptInvite || !(await confirm(core, signal))) return unavailable;
  const membership = await core.withOwnToken(signal, async () =>
    organizations.acceptInvite?.(invitationId, signal),
  );
  // `selectOrganization` throws for an organization missing from `core.member.organizations`, so
  // the session is validated again after the invitation is accepted and before the organization is
  // entered.
  if (!membership || !(await confirm(core, signal))) return unavailable;
  const codes = await selectOrganization(core, membership.organizationId);
  return codes.length === 0 ? complete : unavailable;
}

async function verifyAddress(
  core: SessionCore,
  command: Command<'begin'> | Command<'verify'>,
  signal: AbortSignal,
): Promise<InvitationOnboardingResult> {
  const { invitationOnboarding } = core.options;
  if (!invitationOnboarding || core.isAuthenticated()) return unavailable;
  // An earlier verified code is dropped before the request, so a failed attempt leaves nothing
  // that `complete` could use.
  core.update({ invitation: null });
  const email = command.email.trim().toLowerCase();
  const result = await invitationOnboarding.request({ ...command, email }, signal);
  if (command.action === 'verify' && result.ok && result.step === 'verified') {
    core.update({ invitation: { email, code: command.code } });
  }
  return result;
}

async function completeAccount(
  core: SessionCore,
  command: Command<'complete'>,
  signal: AbortSignal,
): Promise<InvitationOnboardingResult> {
  const { invitationOnboarding, passwordAuth } = core.options;
  const { invitation } = core.member;
  if (!invitationOnboarding || core.isAuthenticated()) return unavailable;
  if (!invitation || !passwordAuth) return restartRequired;
  // `invitation` is spread last, so the verified address and code win over fields of the same name
  // in the command.
  const result = await invitationOnboarding.request({ ...command, ...invitation }, signal);
  if (!result.ok) {
    // Only these two errors discard the verified code; after another failure the step can be
    // repeated without verifying again.
    if (result.error === 'invalid_code' || result.error === 'restart_required')
      core.update({ invitation: null });
    return result;
  }
  if (result.step !== 'complete' && result.step !== 'password') {
    core.update({ invitation: null });
    return result;
  }
  const session = await passwordAuth.signInWithPassword(invitation.email, command.password, signal);
  // The local `invitation` was read before this reset, so it can be put back below if installing
  // the session fails.
  core.reset();
  const codes = await installSession(core, session, signal, 'password');
  if (codes.length === 0 && core.isAuthenticated()) return complete;
  // The account exists by now; the same step can be taken again.
  core.update({ invitation });
  return unavailable;
}
