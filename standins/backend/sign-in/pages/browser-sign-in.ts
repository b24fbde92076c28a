/*
 * Leads a browser through sign-in as a chain of form pages and ends by sending it to the desktop
 * with an authorization code. `answer` begins a visit when the query names none; otherwise it
 * finds the visit, then shows a page or hands the posted form to `#submit`. Until a visit has an
 * `account`, its forms prove who the member is; from then on they go to `#choose`, which settles
 * the organization. A refusal on the way is shown on the page the form came from. Visits live in
 * memory and end with the process.
 */
import { randomBytes } from 'node:crypto';
import { secretsMatch } from '../../../../main/support/digest.ts';
import type { Clock } from '../../clock.ts';
import { type Call, type Reply, formBody } from '../../http/calls.ts';
import { Refusal, refuseSignIn } from '../../http/errors.ts';
import {
  createOrganization,
  invitationsOf,
  joinOrganization,
  organizationsOf,
} from '../../procedures/organizations.ts';
import type { Account } from '../accounts.ts';
import { type AuthorizationRequest, callbackLink, readAuthorizationRequest } from '../authorizations.ts';
import { type SignInServices, registerAccount } from '../calls.ts';
import type { EmailCodes } from '../email-codes.ts';
import { page } from './html.ts';
import * as views from './sign-in-views.ts';

export const AUTHORIZE_PATH = '/auth/v1/oauth/authorize';
const COOKIE = 'ostrel-browser';
const LIFETIME = 30 * 60 * 1000;

/** One sign-in on its way through the browser. */
interface Visit {
  readonly request: AuthorizationRequest;
  /**
   * The cookie value that later requests of this visit have to bring along.
   */
  readonly browser: string;
  /**
   * Set once at the start; activity does not extend it.
   */
  readonly expiresAt: number;
  /** Set once the member has proven who they are. */
  account: Account | null;
  /** An account whose address is still to be proven. */
  unconfirmed: Account | null;
}

interface BrowserSignInOptions extends SignInServices {
  readonly clock: Clock;
  readonly emailCodes: EmailCodes;
}

/**
 * Gives 32 characters that need no escaping in a query or a cookie, and no `=`, at which
 * `browserOf` would cut the value.
 */
const secret = () => randomBytes(24).toString('base64url');

/** The pages on which a member signs in, chooses an organization and sends the browser back to the desktop. */
export class BrowserSignIn {
  readonly #options: BrowserSignInOptions;
  readonly #visits = new Map<string, Visit>();

  constructor(options: BrowserSignInOptions) {
    this.#options = options;
  }

  async answer(call: Call): Promise<Reply> {
    const id = call.query.get('visit');
    if (id === null) return this.#begin(call);
    const visit = this.#visits.get(id);
    // The identifier is known to this browser's page alone, and the cookie to this browser alone.
    if (
      !visit ||
      visit.expiresAt <= this.#options.clock.now() ||
      !secretsMatch(visit.browser, browserOf(call))
    ) {
      return page(views.expired(), { status: 400 });
    }
    const view = call.query.get('view') ?? '';
    if (call.method !== 'POST') return this.#show(id, visit, view);
    const form = formBody(call);
    try {
      return await this.#submit(id, visit, view, form);
    } catch (error) {
      // A `Refusal` carries something to tell the member. Other errors go on to the caller, so
      // that faults are not shown as form messages.
      if (!(error instanceof Refusal)) throw error;
      return this.#show(id, visit, view, { form, message: views.messageOf(error) });
    }
  }

  #begin(call: Call): Reply {
    const read = readAuthorizationRequest(call.query, this.#options.clientId);
    // Without an accepted client, way back and state there is nowhere to send an answer, so this
    // error stays in the browser. Later errors go back to the desktop through its callback link.
    if (!read) return page(views.untrusted(), { status: 400 });
    if (read.error !== null)
      return leave(callbackLink(read.request, { error: read.error }), views.returned(false));
    const now = this.#options.clock.now();
    // No timer clears visits; expired ones go when a new one begins. A `Map` allows deleting while
    // it is being walked.
    for (const [id, { expiresAt }] of this.#visits) if (expiresAt <= now) this.#visits.delete(id);
    // An existing cookie value is kept, so a visit begun in a second tab does not shut out the one
    // in the first: both compare with the same value.
    const browser = browserOf(call) || secret();
    const id = secret();
    this.#visits.set(id, {
      request: read.request,
      browser,
      expiresAt: now + LIFETIME,
      account: null,
      unconfirmed: null,
    });
    // `/auth` covers the authorize path. With no `Max-Age` the cookie lasts for the browser
    // session, and `Lax` keeps it off forms posted from other sites.
    return goTo(id, 'sign-in', { 'set-cookie': `${COOKIE}=${browser}; Path=/auth; HttpOnly; SameSite=Lax` });
  }

  /**
   * The state of the visit outranks the view asked for: once signed in, `new-account` shows the
   * organizations. `confirm` without an account to confirm, like an unknown name, falls through to
   * the sign-in page.
   */
  #show(id: string, visit: Visit, view: string, failure: views.Failure = {}): Reply {
    const { store } = this.#options;
    const links = { to: (name: string) => placeOf(id, name), outbox: this.#options.webOrigin() };
    const content = () => {
      if (visit.account) {
        if (view === 'new-organization') return views.newOrganization(links, failure);
        return views.organizations(links, failure, {
          email: visit.account.email,
          organizations: organizationsOf(store, visit.account.id),
          invitations: invitationsOf(this.#options, visit.account.email).map((invitation) => ({
            id: invitation.id,
            name: store.find('organizations', invitation.organization_id)?.name ?? '',
          })),
        });
      }
      if (view === 'new-account') return views.newAccount(links, failure);
      if (view === 'forgotten') return views.forgotten(links, failure);
      if (view === 'recovery-sent') return views.recoverySent(links);
      if (view === 'confirm' && visit.unconfirmed)
        return views.confirm(links, failure, visit.unconfirmed.email);
      return views.signIn(links, failure);
    };
    return page(content());
  }

  async #submit(id: string, visit: Visit, view: string, form: URLSearchParams): Promise<Reply> {
    const { accounts, links, emailCodes } = this.#options;
    const value = (name: string) => form.get(name) ?? '';
    // Has to come before the switch, so that a signed-in visit cannot register or sign in again,
    // whatever view its form names.
    if (visit.account) return this.#choose(id, visit, visit.account, view, form);
    switch (view) {
      case 'new-account': {
        // A blank name falls back to the e-mail address. The cut at 120 characters matches the
        // limit that the JSON sign-up puts on `display_name`.
        const account = await registerAccount(this.#options, {
          email: value('email'),
          password: value('password'),
          displayName: value('name').trim().slice(0, 120) || value('email'),
        });
        if (!account)
          throw refuseSignIn(422, 'email_exists', 'There is an account with this e-mail. Sign in instead.');
        return this.#askForCode(id, visit, account);
      }
      case 'confirm': {
        const account = visit.unconfirmed;
        // Reached when the confirm form is sent in a visit that has neither registered nor tried
        // to sign in.
        if (!account) return goTo(id, 'sign-in');
        if (!emailCodes.matches(account.email, value('code'))) {
          // `matches` has already counted this try. After the fourth wrong code `current` still
          // finds it and the first text appears; the fifth reaches the limit, so the second text
          // does.
          throw refuseSignIn(
            403,
            'otp_expired',
            emailCodes.current(account.email)
              ? 'This is not the code. Look at the newest message.'
              : 'This code is no longer good. Go back and sign in to get a new one.',
          );
        }
        // A right code stays good until it is used up, so without this step it could be entered
        // again.
        emailCodes.useUp(account.email);
        accounts.confirm(account.id);
        visit.account = account;
        return goTo(id, 'organizations');
      }
      case 'forgotten': {
        const account = accounts.byEmail(value('email'));
        // The same page follows for unknown addresses. The mailed link leads to the site and not
        // back into this visit, which waits for a sign-in with the new password.
        if (account) links.send(account, 'recovery', new URL('/auth/callback', this.#options.webOrigin()));
        return goTo(id, 'recovery-sent');
      }
      default:
        // Views without a case of their own count as the sign-in form, in line with what `#show`
        // displays for them.
        try {
          visit.account = await accounts.authenticate(value('email'), value('password'));
        } catch (error) {
          const account = accounts.byEmail(value('email'));
          // `authenticate` gives this code just after the password has matched, so a mail goes out
          // only to an account whose password was known. The refusal does not carry the account,
          // hence the second lookup.
          const unconfirmed = error instanceof Refusal && error.body['error_code'] === 'email_not_confirmed';
          if (unconfirmed && account) return this.#askForCode(id, visit, account);
          throw error;
        }
        return goTo(id, 'organizations');
    }
  }

  /**
   * Serves new accounts and right passwords for unconfirmed ones. Each pass sends a fresh code,
   * which replaces the last and starts its count of tries at zero.
   */
  #askForCode(id: string, visit: Visit, account: Account): Reply {
    visit.unconfirmed = account;
    this.#options.emailCodes.send(account.email);
    return goTo(id, 'confirm');
  }

  #choose(id: string, visit: Visit, account: Account, view: string, form: URLSearchParams): Reply {
    const { store } = this.#options;
    // A choice reads `kind:target`, so `join:42` gives `join` and `42`, while `cancel` leaves the
    // target empty. A form without a choice gives two empty strings.
    const [kind = '', target = ''] = (form.get('choice') ?? '').split(':');
    // Comes before the view is looked at, so cancelling works from the page for a new organization
    // too.
    if (kind === 'cancel') {
      this.#visits.delete(id);
      return leave(callbackLink(visit.request, { error: 'access_denied' }), views.returned(false));
    }
    // A refusal thrown inside passes through to `answer` while the visit still exists, so the
    // member can correct the form and send it again.
    const organizationId = store.database.transaction(() => {
      if (view === 'new-organization')
        return createOrganization(this.#options, account, readOrganization(form)).id;
      if (kind === 'join') return joinOrganization(this.#options, account, target).organization_id;
      // The target comes from the form, so it counts only if it is among the member's own
      // organizations. Otherwise the result is `undefined` and the list is shown again without a
      // code.
      return organizationsOf(store, account.id).find((organization) => organization.id === target)?.id;
    });
    if (organizationId === undefined) return goTo(id, 'organizations');
    // Deleted before the code is issued, so one visit yields one code. Sending the form a second
    // time meets the page for expired visits.
    this.#visits.delete(id);
    const code = this.#options.codes.issue(visit.request, account);
    return leave(
      callbackLink(visit.request, { code, organization_id: organizationId }),
      views.returned(true),
    );
  }
}

function readOrganization(form: URLSearchParams) {
  const name = (form.get('name') ?? '').trim().slice(0, 160);
  if (name === '') throw refuseSignIn(400, 'validation_failed', 'Give the organization a name.');
  const website = (form.get('website') ?? '').trim();
  // Adds a scheme where none was typed and keeps the host alone: `northfold.example/about` becomes
  // `northfold.example`. A single word such as `northfold` has no dot and is refused; an empty
  // field skips the check and is stored as null.
  const host = URL.parse(website.includes('://') ? website : `https://${website}`)?.hostname;
  if (website !== '' && !host?.includes('.')) {
    throw refuseSignIn(400, 'validation_failed', 'Enter the website as in “northfold.example”.');
  }
  // `Café Zürich & Co.` turns into `cafe-zurich-co`: NFKD splits accents off as marks, which are
  // dropped, and each run of other characters becomes one hyphen. Hyphens are trimmed after the
  // cut to 48, which may itself leave one at the end.
  const words = name
    .normalize('NFKD')
    .replace(/\p{Mark}/gu, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 48)
    .replace(/^-+|-+$/g, '');
  // Eight random hex digits keep equal names apart. A name without Latin letters or digits leaves
  // no words, and its slug begins with `organization`.
  return {
    name,
    slug: `${words || 'organization'}-${randomBytes(4).toString('hex')}`,
    websiteDomain: website === '' ? null : (host ?? null),
  };
}

const placeOf = (id: string, view: string) =>
  `${AUTHORIZE_PATH}?${new URLSearchParams({ visit: id, view }).toString()}`;

/**
 * A 303 makes the browser fetch the next page with GET, so reloading it does not send the form
 * again. Headers passed in come last and win over the ones set here.
 */
const goTo = (id: string, view: string, headers: Readonly<Record<string, string>> = {}): Reply => ({
  status: 303,
  headers: { location: placeOf(id, view), 'cache-control': 'no-store', ...headers },
});

/** Hands the browser back to the desktop, by itself and by a link for browsers that ask first. */
const leave = (link: string, content: ReturnType<typeof views.returned>): Reply =>
  page(content(link), { headers: { refresh: `0; url=${link}` } });

/**
 * Gives an empty string when the cookie is missing. `#begin` then makes a new value, so a visit's
 * own value is never empty.
 */
function browserOf(call: Call): string {
  const cookies = (call.headers.cookie ?? '').split(/;\s*/).map((cookie) => cookie.split('='));
  return cookies.find(([name]) => name === COOKIE)?.[1] ?? '';
}
