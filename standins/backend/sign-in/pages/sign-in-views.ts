/*
 * Turns the state of a sign-in into pages, one function for each step. The functions keep nothing
 * and decide nothing about accounts: addresses come from Links, and what went wrong on the last
 * try comes from Failure. A form posts to the address of its own step, so a refused step can be
 * drawn again with its message. Names, addresses and the website can be put back from the failed
 * form; passwords and codes have to be typed again.
 */
import type { Refusal } from '../../http/errors.ts';
import type { OrganizationRole } from '../../store/collections.ts';
import { type Html, html } from './html.ts';
import { field, problem, step } from './layout.ts';

export interface Links {
  /**
   * Gives the address of a view by its name; the same name serves for links and for form actions.
   */
  readonly to: (view: string) => string;
  readonly outbox: string;
}

/** What was typed when a step failed, and why it did. */
export interface Failure {
  /**
   * Absent when the step is shown for the first time, in which case typed gives empty strings.
   */
  readonly form?: URLSearchParams;
  readonly message?: string;
}

/**
 * Keyed by the role type, so a role added there without a label here fails the type check.
 */
const ROLES: Readonly<Record<OrganizationRole, string>> = {
  owner: 'Owner',
  administrator: 'Administrator',
  member: 'Member',
};

/**
 * A refusal below 500 is meant for the person and shown in its own words. From 500 up, or without
 * a text in msg, the general sentence takes its place, so details of a server error stay off the
 * page.
 */
export const messageOf = (error: Refusal): string =>
  error.status < 500 && typeof error.body['msg'] === 'string'
    ? error.body['msg']
    : 'That did not work. Load the page again and have another try.';

/**
 * A form that is absent and a field that was not sent both give an empty string, which leaves the
 * input blank.
 */
const typed = ({ form }: Failure, name: string) => form?.get(name) ?? '';

const outboxNote = ({ outbox }: Links) =>
  html`<p class="note">
    This is a development server. Its mail arrives <a href="${outbox}" target="_blank">on this page</a>.
  </p>`;

export function signIn(links: Links, failure: Failure): Html {
  // Decides where the cursor goes. With no address yet it starts in the email field; after a
  // failed try the address is filled in again and the cursor waits in the password field.
  const email = typed(failure, 'email');
  return step(
    'Sign in',
    'Good to see you again.',
    html`<form method="post" action="${links.to('sign-in')}">
        ${field('email', 'Email', { type: 'email', value: email, autocomplete: 'username', focus: email === '' })}
        ${field('password', 'Password', {
          type: 'password',
          autocomplete: 'current-password',
          focus: email !== '',
          beside: html`<a href="${links.to('forgotten')}">Forgot it?</a>`,
        })}
        ${problem(failure.message)}
        <button class="main">Sign in</button>
      </form>
      <p class="more">New here? <a href="${links.to('new-account')}">Create an account</a></p>`,
  );
}

export const newAccount = (links: Links, failure: Failure): Html =>
  step(
    'Create an account',
    'With an invitation, use the address it was sent to.',
    html`<form method="post" action="${links.to('new-account')}">
        ${field('name', 'Your name', { value: typed(failure, 'name'), autocomplete: 'name', focus: true })}
        ${field('email', 'Email', { type: 'email', value: typed(failure, 'email'), autocomplete: 'username' })}
        ${field('password', 'Password', {
          type: 'password',
          autocomplete: 'new-password',
          hint: 'At least 8 characters.',
        })}
        ${problem(failure.message)}
        <button class="main">Create account</button>
      </form>
      <p class="more">Have an account? <a href="${links.to('sign-in')}">Sign in</a></p>`,
  );

/**
 * The address is displayed but is not a field of the form, which posts the code alone. Whatever
 * handles the post has to know the address by other means.
 */
export const confirm = (links: Links, failure: Failure, email: string): Html =>
  step(
    'Check your email',
    html`We sent a code of six digits to <strong>${email}</strong>.`,
    html`<form method="post" action="${links.to('confirm')}">
        ${field('code', 'Code', { numeric: true, autocomplete: 'one-time-code', focus: true })}
        ${problem(failure.message)}
        <button class="main">Continue</button>
      </form>
      <p class="more"><a href="${links.to('sign-in')}">Back</a></p>
      ${outboxNote(links)}`,
  );

export const forgotten = (links: Links, failure: Failure): Html =>
  step(
    'New password',
    'We send you a link to choose one.',
    html`<form method="post" action="${links.to('forgotten')}">
        ${field('email', 'Email', { type: 'email', autocomplete: 'username', focus: true })}
        ${problem(failure.message)}
        <button class="main">Send the link</button>
      </form>
      <p class="more"><a href="${links.to('sign-in')}">Back</a></p>`,
  );

/**
 * Takes neither a failure nor an address, so it reads the same whether or not the account exists.
 * The hour is fixed text: if the life of a link changes, this sentence has to change as well.
 */
export const recoverySent = (links: Links): Html =>
  step(
    'Check your email',
    'If there is an account with this address, a link is on its way. It works for one hour.',
    html`<p class="more"><a href="${links.to('sign-in')}">Back to sign in</a></p>
      ${outboxNote(links)}`,
  );

export interface Choices {
  readonly email: string;
  /**
   * Those the account can open now, shown with its role; invitations are those it could still
   * join.
   */
  readonly organizations: readonly {
    readonly id: string;
    readonly name: string;
    readonly role: OrganizationRole;
  }[];
  readonly invitations: readonly { readonly id: string; readonly name: string }[];
}

/**
 * A browser sends the value of the button that was pressed and of no other, so one form can hold
 * all the places. The initial is hidden from screen readers because the full name follows it.
 */
const place = (choice: string, name: string, detail: string) =>
  html`<button class="place" name="choice" value="${choice}">
    <span aria-hidden="true">${name.slice(0, 1).toUpperCase()}</span><span>${name}</span
    ><span>${detail}</span>
  </button>`;

export function organizations(links: Links, failure: Failure, choices: Choices): Html {
  // With both lists empty, the heading and the note change and creating an organization becomes
  // the main button. One invitation is enough to keep the usual page. The prefixes 'open:' and
  // 'join:' tell the two kinds apart when the choice is posted, even if their ids were equal.
  const none = choices.organizations.length + choices.invitations.length === 0;
  return step(
    none ? 'Where do you work?' : 'Choose where to work',
    html`Ostrel on this computer will be signed in as <strong>${choices.email}</strong>.`,
    html`${none && html`<p>Nobody has invited this address yet. Start an organization of your own.</p>`}
      <form method="post" action="${links.to('organizations')}">
        <div class="places">
          ${choices.organizations.map(({ id, name, role }) => place(`open:${id}`, name, ROLES[role]))}
          ${choices.invitations.map(({ id, name }) => place(`join:${id}`, name, 'Invites you to join'))}
        </div>
        ${problem(failure.message)}
        <a class="button ${none ? 'main' : ''}" href="${links.to('new-organization')}"
          >Create an organization</a
        >
        <button name="choice" value="cancel">Cancel</button>
      </form>`,
  );
}

/**
 * Both fields are filled in again after a failure. The website may stay blank, in which case the
 * form sends it as an empty string.
 */
export const newOrganization = (links: Links, failure: Failure): Html =>
  step(
    'Create an organization',
    'You can invite your colleagues from Ostrel.',
    html`<form method="post" action="${links.to('new-organization')}">
        ${field('name', 'Name', { value: typed(failure, 'name'), autocomplete: 'organization', focus: true })}
        ${field('website', 'Website', {
          value: typed(failure, 'website'),
          autocomplete: 'url',
          optional: true,
          hint: 'Optional. It helps your colleagues to recognise it.',
        })}
        ${problem(failure.message)}
        <button class="main">Create and open Ostrel</button>
      </form>
      <p class="more"><a href="${links.to('organizations')}">Back</a></p>`,
  );

/** The last page; the link is the way back to the desktop. */
export const returned = (signedIn: boolean) => (link: string) =>
  step(
    signedIn ? 'You are signed in' : 'Not signed in',
    signedIn ? 'Ostrel opens now. You can close this page.' : 'Nothing was changed. You can close this page.',
    html`<a class="button main" id="return" href="${link}"
      >${signedIn ? 'Open Ostrel' : 'Back to Ostrel'}</a
    >`,
  );

/**
 * Like untrusted, this needs no Links, so it can be shown when there is no sign-in to build
 * addresses for.
 */
export const expired = (): Html =>
  step('This page has expired', 'Go back to Ostrel and start the sign-in again.', html``);

export const untrusted = (): Html =>
  step('This link is not complete', 'Start the sign-in from Ostrel. It opens this page by itself.', html``);
