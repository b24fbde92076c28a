/*
 * Builds a self-contained page as a data address, for display when the real page has been given
 * up. Styles, mark and texts are all inside the address, so showing it loads no file. A script
 * kept here as text waits for a click on the page's one button, and the shared prefix lets the
 * address be recognised later.
 */
import { MARK } from '../../contracts/desktop/product-mark.ts';

export type StoppedPageTexts = Readonly<Record<'title' | 'text' | 'open', string>>;

const PREFIX = 'data:text/html;charset=utf-8,';
/**
 * Each light-dark pair follows the system theme, which works only because color-scheme on the root
 * names both.
 */
const STYLE = `:root { color-scheme: light dark }
body { display: grid; place-content: center; justify-items: center; gap: 12px; min-height: 100vh; margin: 0;
  font: 14px/20px system-ui, sans-serif; text-align: center;
  background: light-dark(#f3efe7, #0f1417); color: light-dark(#29251c, #ebe9e5) }
svg { width: 40px; height: 40px }
h1 { margin: 0; font-size: 20px; line-height: 28px }
p { max-width: 420px; margin: 0 24px; color: light-dark(#625b50, #a2abaf) }
button { padding: 6px 14px; border: 0; border-radius: 8px; font: 600 14px/20px system-ui, sans-serif;
  background: light-dark(#084f5b, #86d1da); color: light-dark(#fff, #071d23) }
button:focus-visible { outline: 2px solid light-dark(#008397, #50c4d4); outline-offset: 2px }`;

/** Resolves when the member wants the window back. */
export const NEXT_CLICK =
  "new Promise((resolve) => document.querySelector('button').addEventListener('click', () => resolve()))";

/** What the window shows once its own page is left alone. It needs nothing that may have made that page crash. */
export function stoppedPage({ title, text, open }: StoppedPageTexts): string {
  const page = `<!doctype html><meta charset="utf-8"><title>Ostrel</title><style>${STYLE}</style>
${MARK}<h1>${title}</h1><p>${text}</p><button autofocus>${open}</button>`;
  // Encoding is required: the style is full of '#' colours, and a bare '#' would end the address's
  // content and start a fragment.
  return PREFIX + encodeURIComponent(page);
}

export function isStoppedPage(address: string): boolean {
  return address.startsWith(PREFIX);
}
