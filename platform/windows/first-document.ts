// A window is on the screen before its page has come. Its first document is an empty one in the window's colour, in place
// of white; then the page is loaded, and the browser shows the empty one until there is something else to show.
import { settlesWithin, sleep } from '../../main/support/wait.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';

const MAX_ATTEMPTS = 50;
const RETRY_MS = 100;
/** On another desktop nothing is drawn. */
const DRAW_MS = 500;
const DRAW = 'new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))';

export function emptyDocument(colour: string): Response {
  const page = `<!doctype html><title>Ostrel</title><body bgcolor="${colour}">`;
  return new Response(page, { headers: { 'content-type': 'text/html; charset=utf-8' } });
}

/** What was not drawn yet would leave the window white until the page is there. */
export async function waitUntilDrawn(session: ProtocolSession): Promise<void> {
  await settlesWithin(session.send('Runtime.evaluate', { expression: DRAW, awaitPromise: true }), DRAW_MS);
}

/** The browser refuses a reload while it is still committing the document, and without one the window never shows. */
export async function replaceDocument(session: ProtocolSession, isGone: () => boolean): Promise<void> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS && !isGone(); attempt += 1) {
    try {
      await session.send('Page.reload');
      return;
    } catch {
      await sleep(RETRY_MS);
    }
  }
}
