/*
 * Puts together what the sign-in pages share: the style sheet and icon as ready replies, the two
 * page frames, and the form parts that go inside them. Text passes through the html template and
 * is escaped there, while finished Html goes in as it is. The frames leave out the doctype, which
 * page adds. The style sheet is read while the module loads, so a missing file stops the import
 * and an edit shows after a restart.
 */
import { readFileSync } from 'node:fs';
import type { Reply } from '../../http/calls.ts';
import { type Html, html } from './html.ts';
import { LANDSCAPE, MARK } from './landscape.ts';

const STYLE_PATH = '/auth/style.css';
const ICON_PATH = '/auth/icon.svg';

/**
 * A browser may keep these files but has to ask again before using its copy. The replies are built
 * once and handed out repeatedly, so nothing may change them.
 */
const file = (type: string, body: string | Uint8Array): Reply => ({
  status: 200,
  headers: { 'content-type': type, 'cache-control': 'no-cache' },
  body,
});

/** The files that every page loads, by path. */
export const PAGE_FILES: ReadonlyMap<string, Reply> = new Map([
  [STYLE_PATH, file('text/css; charset=utf-8', readFileSync(new URL('style.css', import.meta.url)))],
  [ICON_PATH, file('image/svg+xml', MARK.text.replace('<svg', '<svg xmlns="http://www.w3.org/2000/svg"'))],
]);

const head = (title: string) =>
  html`<head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <title>${title} · Ostrel</title>
    <link rel="stylesheet" href="${STYLE_PATH}" />
    <link rel="icon" href="${ICON_PATH}" />
  </head>`;

/** A step of the sign-in: the landscape on the left, one thing to do on the right. */
export function step(title: string, lead: Html | string, content: Html): Html {
  return html`<html lang="en">
    ${head(title)}
    <body>
      <div class="panel">
        ${LANDSCAPE}
        <div>
          <p class="brand">${MARK}<span class="name">Ostrel</span></p>
          <p class="slogan">Plan the work.<br />Share the load.</p>
          <p>One workspace for your people and your agents.</p>
        </div>
      </div>
      <main>
        <header>
          <h1>${title}</h1>
          <p class="quiet">${lead}</p>
        </header>
        ${content}
      </main>
    </body>
  </html>`;
}

export function plainPage(title: string, content: Html): Html {
  return html`<html lang="en">
    ${head(title)}
    <body class="plain">
      <main>
        <h1>${title}</h1>
        ${content}
      </main>
    </body>
  </html>`;
}

interface FieldOptions {
  readonly type?: 'text' | 'email' | 'password';
  readonly value?: string;
  readonly autocomplete?: string;
  readonly hint?: string;
  readonly beside?: Html;
  readonly focus?: boolean;
  readonly optional?: boolean;
  readonly numeric?: boolean;
}

/**
 * The name is also the id that the label and hint refer to, so it may occur once per page. Options
 * that are off yield false, which the template writes as nothing. A numeric field stays of type
 * text, so a code such as 004217 keeps its zeros.
 */
export function field(name: string, label: string, options: FieldOptions = {}): Html {
  return html`<div class="field">
    <label for="${name}">${label}</label>
    <input
      id="${name}"
      name="${name}"
      type="${options.type ?? 'text'}"
      value="${options.value ?? ''}"
      autocomplete="${options.autocomplete ?? 'off'}"
      ${options.numeric === true && html`inputmode="numeric" maxlength="6"`}
      ${options.optional !== true && html`required`}
      ${options.focus === true && html`autofocus`}
      ${options.hint !== undefined && html`aria-describedby="${name}-hint"`}
    />
    ${options.beside ?? null}
    ${options.hint !== undefined && html`<span class="hint" id="${name}-hint">${options.hint}</span>`}
  </div>`;
}

/**
 * Null leaves no trace in the page. An empty string is not undefined and would still produce an
 * empty alert.
 */
export const problem = (message: string | undefined) =>
  message === undefined ? null : html`<p class="error" role="alert">${message}</p>`;
