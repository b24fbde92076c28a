import type { PageSettings, SessionsPort } from '../ports.ts';

/** The product's own session has its browser running; another scheme keeps the two apart. */
const SESSION = 'ostrel-app';

export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.codePointAt(0)};`);

/** Serves pages that the layer writes itself, and returns the settings for a window that shows one. */
export function serveOwnPages(
  sessions: SessionsPort,
  scheme: string,
  pageAt: (address: string) => string | undefined,
): PageSettings {
  const session = sessions.named(SESSION, { kept: false });
  session.serve(scheme, async ({ url }) => {
    const page = pageAt(url);
    const headers = { 'content-type': 'text/html; charset=utf-8' };
    return new Response(page ?? null, { status: page === undefined ? 404 : 200, headers });
  });
  return { session, bridgeScript: '', bridgeArguments: [], developerTools: false };
}
