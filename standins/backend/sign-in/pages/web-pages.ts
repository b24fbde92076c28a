/*
 * Answers the browser for the links sent by mail, the shared page files and the development
 * overview. webPages returns a single handler that picks the page by path. A link either confirms
 * an address or leads to the form for a new password, and a Refusal on the way becomes a page with
 * status 400. Other errors pass through to the caller.
 */
import { SHA256_HEX_PATTERN } from '../../../../main/contracts/values/text-forms.ts';
import { type Call, type Reply, formBody } from '../../http/calls.ts';
import { Refusal } from '../../http/errors.ts';
import type { Accounts } from '../accounts.ts';
import { DESKTOP_SCHEMES } from '../authorizations.ts';
import type { EmailLinks } from '../email-links.ts';
import type { Mailbox } from '../mailbox.ts';
import { type Html, html, page } from './html.ts';
import { PAGE_FILES, field, plainPage, problem, step } from './layout.ts';
import { messageOf } from './sign-in-views.ts';

interface WebPagesOptions {
  readonly accounts: Accounts;
  readonly links: EmailLinks;
  readonly mailbox: Mailbox;
  /** Procedures that were asked for and do not exist, with how often. */
  readonly missing: () => Iterable<readonly [name: string, times: number]>;
}

const linkUsed = (message: string) =>
  page(step('This link does not work', message, html`<p>Go back to Ostrel and ask for a new one.</p>`), {
    status: 400,
  });

/** The pages of the web application that mailed links lead to, and the one that shows the mail itself. */
export function webPages({ accounts, links, mailbox, missing }: WebPagesOptions) {
  function verified(call: Call): Reply {
    const { account, code } = links.follow(call.query.get('token_hash') ?? '', 'signup');
    // Takes the scheme from the known list, not from the query, so the link below can open nothing
    // but a listed one.
    const scheme = DESKTOP_SCHEMES.find((known) => known === call.query.get('desktop'));
    const state = call.query.get('state') ?? '';
    const lead = html`<strong>${account.email}</strong> belongs to you.`;
    // The address has been confirmed by this point. Without a code, a known scheme and a
    // well-formed state there is no way back into the desktop, so the page asks for an ordinary
    // sign-in.
    if (code === null || !scheme || !SHA256_HEX_PATTERN.test(state)) {
      return page(step('Address confirmed', lead, html`<p>Go back to Ostrel and sign in.</p>`));
    }
    const link = `${scheme}://auth/email-verified?${new URLSearchParams({ code, state }).toString()}`;
    // The refresh header opens the desktop at once without a script, which the page's policy would
    // block. The button remains for a browser that does not follow it.
    return page(
      step(
        'Address confirmed',
        lead,
        html`<a class="button main" id="return" href="${link}">Open Ostrel</a>`,
      ),
      { headers: { refresh: `0; url=${link}` } },
    );
  }

  // The form has no action, so it posts to the address it was opened from. That keeps token_hash
  // in the query, where callback looks for it again.
  const passwordForm = (email: string, message?: string): Html =>
    step(
      'Choose a new password',
      html`For <strong>${email}</strong>.`,
      html`<form method="post">
        ${field('password', 'New password', {
          type: 'password',
          autocomplete: 'new-password',
          focus: true,
          hint: 'At least 8 characters.',
        })}
        ${problem(message)}
        <button class="main">Save password</button>
      </form>`,
    );

  async function callback(call: Call): Promise<Reply> {
    if (call.query.get('type') === 'signup') return verified(call);
    const token = call.query.get('token_hash') ?? '';
    // Looks at the token without using it up, so opening the form or having a password refused
    // leaves the link working. It is spent by follow further down, once the password is saved.
    const account = links.peek(token, 'recovery');
    if (!account) return linkUsed('It has been used or has expired.');
    if (call.method !== 'POST') return page(passwordForm(account.email));
    try {
      await accounts.setPassword(account.id, formBody(call).get('password') ?? '');
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return page(passwordForm(account.email, messageOf(error)));
    }
    links.follow(token, 'recovery');
    return page(step('Password saved', 'Go back to Ostrel and sign in with it.', html``));
  }

  // A function and not a constant, so that mail and missing procedures are read afresh for every
  // request.
  const development = (): Html =>
    plainPage(
      'Development server',
      html`<h2>Mail</h2>
        ${mailbox.list().length === 0 && html`<p class="quiet">No mail has been sent yet.</p>`}
        <ul class="messages">
          ${mailbox.list().map(
            (message) =>
              html`<li>
                <strong>${message.subject}</strong>
                <span class="quiet">To ${message.recipient}, ${message.sent_at}</span>
                <span>${message.body}</span>
                ${message.link !== null && html`<a href="${message.link}">Open the link</a>`}
              </li>`,
          )}
        </ul>
        <h2>Connectors</h2>
        <p><a href="/connectors">Proposed connectors and practice services</a></p>
        <h2>Asked for, not built yet</h2>
        <ul>
          ${[...missing()].map(([name, times]) => html`<li>${name} <span class="quiet">${times}</span></li>`)}
        </ul>`,
    );

  return async (call: Call): Promise<Reply> => {
    try {
      const file = PAGE_FILES.get(call.path);
      if (file) return file;
      if (call.path === '/') return page(development());
      if (call.path === '/auth/verified') return verified(call);
      // The await matters: without it a Refusal from callback would reject after this try block
      // was left, and the catch below would miss it.
      if (call.path === '/auth/callback') return await callback(call);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return linkUsed(messageOf(error));
    }
    return page(step('There is no such page', 'The address may be mistyped.', html``), { status: 404 });
  };
}
