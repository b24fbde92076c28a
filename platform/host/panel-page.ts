/*
 * Holds the static page of the panel window and turns the tray's current state into the script
 * that redraws it. Data goes in through renderScript, whose result calls the page's own render
 * function, and comes back as the text of the clicked button through NEXT_CLICK. The page must
 * therefore have loaded before either script is evaluated in it. Rows travel as HTML strings, so
 * texts are escaped here, before they reach the page.
 */
import type { TrayEntry } from '../ports.ts';
import { MARK } from '../../main/contracts/desktop/product-mark.ts';
import { escapeHtml } from './own-pages.ts';

export interface Notice {
  readonly title: string;
  readonly body: string;
}

interface PanelContent {
  readonly title: string;
  readonly entries: readonly TrayEntry[];
  readonly notices: readonly Notice[];
}

/**
 * A checked row gets its tick from aria-checked alone. The tick is generated content with an empty
 * spoken text, so it is neither read aloud nor part of the textContent that a click reports.
 */
const STYLE = `:root { color-scheme: light dark; --quiet: light-dark(#625b50, #a2abaf); --line: light-dark(#ded9d1, #2e353a) }
body { margin: 0; padding: 8px; font: 13px/20px system-ui, sans-serif; user-select: none;
  background: light-dark(#f3efe7, #0f1417); color: light-dark(#29251c, #ebe9e5) }
header { display: flex; align-items: center; gap: 10px; padding: 6px 10px }
header svg { width: 24px; height: 24px }
h1 { flex: 1; margin: 0; font-size: 15px }
hr { margin: 4px 0; border: 0; border-top: 1px solid var(--line) }
p { margin: 0; padding: 6px 10px; color: var(--quiet); overflow-wrap: anywhere }
button { display: flex; justify-content: space-between; width: 100%; padding: 6px 10px; border: 0; border-radius: 8px;
  background: none; color: inherit; font: inherit; text-align: start }
button:hover { background: light-dark(#daecf0, #203b42) }
button:focus-visible { outline: 2px solid light-dark(#008397, #50c4d4); outline-offset: -2px }
button:disabled { background: none; color: var(--quiet) }
[aria-checked=true]::after { content: '✓' / '' }
#notices p { margin-top: 6px; border: 1px solid var(--line); border-radius: 11px; background: light-dark(#fff, #1f262a) }
#notices b { display: block; color: light-dark(#29251c, #ebe9e5) }`;

/** Rows that did not change stay, so that a ticking recording takes neither the focus nor a click away. */
const SCRIPT = `
const drawn = new WeakMap();
const buttons = () => [...document.querySelectorAll('button:enabled')];
function fill(list, rows) {
  rows.forEach((html, index) => {
    const old = list.children[index];
    if (old && drawn.get(old) === html) return;
    const row = document.createRange().createContextualFragment(html).firstChild;
    const hadFocus = old === document.activeElement;
    drawn.set(row, html);
    if (old) old.replaceWith(row);
    else list.append(row);
    if (hadFocus) row.focus();
  });
  while (list.children.length > rows.length) list.lastChild.remove();
}
function render(title, entries, notices) {
  document.getElementById('title').textContent = title;
  fill(document.getElementById('entries'), entries);
  fill(document.getElementById('notices'), notices);
  if (document.activeElement === document.body) buttons()[0]?.focus();
}
function nextClick() {
  return new Promise((resolve) => {
    onclick = ({ target }) => target.matches('button') && resolve(target.textContent);
  });
}
onkeydown = ({ key }) => {
  const by = { ArrowDown: 1, ArrowUp: -1 }[key];
  const all = buttons();
  if (by) all.at((all.indexOf(document.activeElement) + by) % all.length)?.focus();
};`;

/**
 * Contains no tray data, so it can be served unchanged for each window. The ids title, entries and
 * notices are the ones that render looks up in the page script.
 */
export const PANEL_PAGE = `<!doctype html><html lang="en"><meta charset="utf-8"><title>Ostrel Runtime</title>
<style>${STYLE}</style><main><header>${MARK}<h1>Ostrel Runtime</h1><span id="title"></span></header>
<div id="entries"></div><div id="notices" role="log"></div></main><script>${SCRIPT}</script>`;

/** Resolves with the label of the next entry that is clicked. */
export const NEXT_CLICK = 'nextClick()';

/**
 * Describes the whole panel each time rather than a change; the page compares the row strings by
 * position and replaces only those that differ. The title stays unescaped because the page sets it
 * as textContent.
 */
export function renderScript({ title, entries, notices }: PanelContent): string {
  const noticeRows = notices.map((one) => `<p><b>${escapeHtml(one.title)}</b>${escapeHtml(one.body)}</p>`);
  // The JSON array is also a valid list of arguments, spread over render's three parameters, so
  // quotes and line breaks in a label cannot end the script's strings early.
  return `render(...${JSON.stringify([title, entries.map(rowOf), noticeRows])})`;
}

/**
 * Gives exactly one element per entry, with nothing before it: the page keeps only the first node
 * of each string, and its index in the list must match the entry's.
 */
function rowOf(entry: TrayEntry): string {
  if (entry.kind === 'separator') return '<hr>';
  const label = escapeHtml(entry.label);
  // Without a click handler an entry is plain text, even when it is enabled, so the arrow keys
  // pass over it.
  if (entry.click === undefined) return `<p>${label}</p>`;
  const check = entry.kind === 'checkbox' ? ` role="checkbox" aria-checked="${entry.checked}"` : '';
  // The browser decodes the label again, so a click on "A & B", written here as "A &#38; B",
  // reports "A & B".
  return `<button${check}${entry.enabled ? '' : ' disabled'}>${label}</button>`;
}
