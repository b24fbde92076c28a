// Mail must not get slower with the size of the copy, and making HTML safe must cost little more than reading it.
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { parse, serialize } from 'parse5';
import { sanitizeMailHtml } from '../main/mail-calendar/content/sanitize.ts';
import { gmailSearchPage } from '../main/mail-calendar/providers/gmail.ts';
import { MailCalendarService } from '../main/mail-calendar/service/service.ts';
import { MailCalendarStore } from '../main/mail-calendar/store/store.ts';
import { systemScheduler } from '../main/support/deadline.ts';
import type { Row } from '../tooling/bench/row.ts';

/**
 * Threads, listing and the service's clock all use this one moment, so the listing is as fresh as
 * it can be when it is read.
 */
const NOW = '2027-01-01T00:00:00.000Z';
/**
 * The listing is stored and read under the same query; with another one the read would look for a
 * listing that was not put there.
 */
const QUERY = { accountId: 'a', folderId: 'INBOX', filter: 'all', search: null, cursor: null } as const;
const GMAIL = {
  connectorId: 'a',
  route: 'r',
  accountLabel: null,
  signIn: null,
  tools: [{ name: 'gmail_search_emails', preference: 'default' }],
} as const;

/**
 * Given to the service for connector calls, resources and files, so a read that tries to go out to
 * the provider gets an error instead of quietly measuring something else.
 */
const refuse = () => Promise.reject(new Error('The page must come from the copy.'));

/**
 * Builds a mailbox of the given size in a folder of its own and returns only what the rows need: a
 * read and a way to close.
 */
async function openInbox(size: number) {
  const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));
  const scope = { accountId: randomUUID(), organizationId: randomUUID() };
  const store = await MailCalendarStore.open(folder, scope, console.error);
  const threads = Array.from({ length: size }, (_, index) => {
    const mail = {
      id: randomUUID(),
      subject: `Order ${index}`,
      snippet: 'Ten bags by Friday. '.repeat(8),
      from: 'Elif <elif@northfold.example>',
    };
    // Each mail goes through the Gmail mapping by itself, which yields a page with one thread.
    return gmailSearchPage([mail], 'a', NOW).threads[0]!;
  });
  // All threads go into the store, but the listing below names just the first 50. The two inboxes
  // therefore return pages of equal length and differ in what lies around them.
  store.mail.putThreads('a', threads, NOW);
  const page = threads.slice(0, 50).map(({ summary }) => summary);
  store.mail.replaceListing('a', QUERY, { threads: page, nextCursor: null, total: size, syncedAt: NOW });
  // The one connector offers the search tool under the account the threads belong to, so the
  // account exists for the service although calling it fails.
  const service = new MailCalendarService({
    store,
    connectors: { list: async () => [GMAIL], call: refuse, readResource: refuse },
    now: () => Date.parse(NOW),
    scheduler: systemScheduler,
    files: { saveDownload: refuse, reveal: refuse },
    forwardedRoot: path.join(folder, 'forwarded'),
    onChange: () => undefined,
    onOutboxFailure: () => undefined,
    onBackgroundError: console.error,
  });
  return {
    read: () => service.invoke({ method: 'listThreads', input: QUERY }),
    // The service is disposed before its folder is deleted, as its store lives in there.
    close: () => service.dispose().then(() => rmSync(folder, { recursive: true })),
  };
}

/**
 * A table of 300 rows with inline styles, links, images and escaped characters, under a style
 * block, gives the sanitiser plenty of attributes and nodes to go through.
 */
const NEWSLETTER = `<html><head><style>td{color:red}</style></head><body><table width="600">${`
  <tr><td class="item" style="padding:12px 8px;font-family:Arial,sans-serif;color:#333;position:relative" valign="top">
    <a href="https://shop.example/beans?from=mail&amp;id=1"><img src="https://shop.example/beans.png" width="120" alt="Beans"></a>
    <h3 style="margin:0">Kiambu Estate</h3><p>Bright &amp; juicy, with <b>blackcurrant</b> and a long, sweet finish.</p></td></tr>`.repeat(
  300,
)}</table></body></html>`;

export const rows: readonly Row[] = [
  {
    name: 'mail: the first page of a folder, with 50,000 threads in the copy against 500',
    limit: 1.5,
    async prepare(brief) {
      // The awaits inside the array run in order, so the small inbox is complete before the large
      // one is filled. A brief run takes 5,000 threads for the large one.
      const [small, large] = [await openInbox(500), await openInbox(brief ? 5_000 : 50_000)];
      return {
        plain: small.read,
        ours: large.read,
        end: () => small.close().then(large.close),
      };
    },
  },
  {
    name: 'mail: sanitising a newsletter, against parsing and serialising it',
    limit: 3,
    // The baseline already parses and serialises the whole letter, so the limit leaves room for
    // the cleaning on top of that.
    prepare: () => ({ plain: () => serialize(parse(NEWSLETTER)), ours: () => sanitizeMailHtml(NEWSLETTER) }),
  },
];
