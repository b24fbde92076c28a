import type { Reply } from '../../http/calls.ts';
import { html, page } from './html.ts';
import { plainPage } from './layout.ts';

export const PLAN_SIGN_IN_PATH = '/plan-sign-in';

/** Opens in place of a vendor's sign-in page, which a stand-in agent has no business with. */
export function planSignInPage(): Reply {
  return page(
    plainPage(
      'Sign in to a practice plan',
      html`<p>No account is needed. Go back to Ostrel, and where it asks for a code, paste this one:</p>
        <p><code>practice-code</code></p>`,
    ),
  );
}
