/*
 * Shows a question as a small page in a window of its own and resolves to the place of the chosen
 * button. Asking stores the page under a fresh address, loads it, starts waiting in the page and
 * only then lists the question for scripted answers. Clicks, Escape, closing and failures while
 * waiting all end in one number, where -1 stands for leaving the box.
 */
import type { DialogsPort, PageSettings, Question, SessionsPort, WindowsPort } from '../ports.ts';
import type { DevelopmentPort } from './development-port.ts';
import { escapeHtml, serveOwnPages } from './own-pages.ts';

interface DialogsOptions {
  readonly windows: () => WindowsPort;
  readonly sessions: () => SessionsPort;
  readonly development: DevelopmentPort;
}

const SCHEME = 'ostrel-question';

const STYLE = `body { margin: 0; padding: 24px; font: 14px/1.5 system-ui, sans-serif; color-scheme: light dark }
h1 { margin: 0 0 8px; font-size: 16px }
p { margin: 0 0 24px; white-space: pre-line }
form { display: flex; justify-content: flex-end; gap: 8px }
button { font: inherit; padding: 6px 14px }`;

function pageOf({ title, message, detail, buttons, defaultButton }: Question): string {
  // The order must stay that of the question's buttons, because the answer is a place in this row.
  const row = buttons.map(
    (label, index) => `<button${index === defaultButton ? ' autofocus' : ''}>${escapeHtml(label)}</button>`,
  );
  return `<!doctype html><meta charset="utf-8"><title>${escapeHtml(title)}</title><style>${STYLE}</style>
<main role="alertdialog"><h1>${escapeHtml(message)}</h1><p>${escapeHtml(detail)}</p><form>${row.join('')}</form></main>`;
}

/** Runs in the page: answers the pressed button's place, or -1 for Escape. */
const WAIT_FOR_ANSWER = `new Promise((resolve) => {
  addEventListener('keydown', (event) => event.key === 'Escape' && resolve(-1));
  document.querySelectorAll('button').forEach((button, index) =>
    button.addEventListener('click', (event) => { event.preventDefault(); resolve(index); }));
})`;

/** Message boxes as small windows of the layer. A scripted answer presses the same buttons that a member would. */
export function createDialogs(options: DialogsOptions): Pick<DialogsPort, 'ask'> {
  const open = new Map<Question, (button: string) => Promise<unknown>>();
  const pages = new Map<string, string>();
  let asked = 0;
  let page: PageSettings | null = null;
  options.development.add('questions', () =>
    [...open.keys()].map(({ title, message, detail, buttons }) => ({ title, message, detail, buttons })),
  );
  options.development.add('answer', ({ button }) => {
    // A map keeps the order of insertion, so when two open questions share a label, the one listed
    // last is pressed.
    const [question, press] = [...open].findLast(([one]) => one.buttons.includes(String(button))) ?? [];
    if (question === undefined || press === undefined) throw new Error('No open question has such a button.');
    return press(String(button));
  });

  return {
    async ask(question) {
      page ??= serveOwnPages(options.sessions(), SCHEME, (address) => pages.get(address));
      // The counter gives boxes that are open together separate addresses, so neither loads the
      // other's page.
      const address = `${SCHEME}://box/${++asked}`;
      pages.set(address, pageOf(question));
      const window = options.windows().create({
        title: question.title,
        width: 480,
        height: 240,
        backgroundColour: '#ffffff',
        page,
      });
      // Registered before the window shows, so that closing it during loading is noticed too.
      // Without it in both races, the caller could wait for a page that is gone.
      const closed = new Promise<number>((resolve) => window.onClosed(() => resolve(-1)));
      try {
        window.show();
        await Promise.race([window.page.load(address), closed]);
        const answer = Promise.race([window.page.evaluate(WAIT_FOR_ANSWER) as Promise<number>, closed]);
        // Only the button's place enters the script, never its label. If labels repeat, the first
        // is pressed.
        open.set(question, (button) =>
          window.page.evaluate(
            `document.querySelectorAll('button')[${question.buttons.indexOf(button)}].click()`,
          ),
        );
        // Destroying the page can make the evaluation fail before the closing is reported; both
        // count as leaving. With three buttons and cancelButton 0, "Later" gives 2 and Escape
        // gives -1, hence 0.
        const chosen = await answer.catch(() => -1);
        return chosen === -1 ? question.cancelButton : chosen;
      } finally {
        // Runs after a failed load as well, so no question, page or window outlives its call.
        open.delete(question);
        pages.delete(address);
        window.destroy();
      }
    },
  };
}
