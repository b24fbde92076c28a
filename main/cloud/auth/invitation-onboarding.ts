import {
  parseInvitationOnboardingResult,
  type InvitationOnboardingCommand,
  type InvitationOnboardingResult,
} from '../../contracts/product-api/auth/invitation.ts';
import { discardBody, type HttpFetch } from '../../support/response-body.ts';
import { readBoundedResponseText } from '../http/bounded-body.ts';

const MAX_REPLY_BYTES = 4096;

type Step<Action> = Extract<InvitationOnboardingCommand, { readonly action: Action }>;

/** The steps that the backend takes; "complete" also names the address and code that were verified before. */
type InvitationOnboardingRequest =
  | Step<'begin'>
  | Step<'verify'>
  | (Step<'complete'> & { readonly email: string; readonly code: string });

export interface InvitationOnboardingPort {
  request(step: InvitationOnboardingRequest, signal?: AbortSignal): Promise<InvitationOnboardingResult>;
}

/** Sets up the account of an invited person, who has none to sign in with yet: no member's token is sent. */
export function invitationOnboardingPort(options: {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly fetch?: HttpFetch | undefined;
}): InvitationOnboardingPort {
  const url = new URL('/functions/v1/invitation-onboarding', options.supabaseUrl).href;
  const fetcher = options.fetch ?? fetch;
  return {
    async request(step, signal) {
      const response = await fetcher(url, {
        method: 'POST',
        headers: { 'content-type': 'application/json', apikey: options.publishableKey },
        body: JSON.stringify(step),
        redirect: 'error',
        ...(signal ? { signal } : {}),
      });
      if (!response.ok) {
        discardBody(response);
        return { ok: false, error: 'unavailable' };
      }
      return parseInvitationOnboardingResult(
        JSON.parse(await readBoundedResponseText(response, MAX_REPLY_BYTES)),
      );
    },
  };
}
