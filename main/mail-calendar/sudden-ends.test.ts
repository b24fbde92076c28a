/*
 * Ends a mail host partway through sending, starts a second one on the same folder and checks what
 * became of the mail. The provider's counters and the folder outlive both hosts, so they show what
 * really happened and what was noted of it. The provider may take the mail at most once. Where it
 * took the mail but never answered, the second host must report the send as interrupted and not
 * try again.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { systemScheduler } from '../support/deadline.ts';
import { atEveryEnd, outside } from '../support/testing/sudden-ends.ts';
import { testFolder } from '../support/testing/folder.ts';
import { uuid } from '../support/testing/uuid.ts';
import type { MailCalendarConnectorPort } from './connector-port.ts';
import { MailCalendarHost } from './host.ts';
import { SCHEDULED_FOLDER } from './providers/messages.ts';

const ACCOUNT = uuid(1);
const SCHEDULED = {
  accountId: ACCOUNT,
  folderId: SCHEDULED_FOLDER,
  filter: 'all',
  search: null,
  cursor: null,
};
const DRAFT = {
  accountId: ACCOUNT,
  mode: 'new',
  sourceMessageId: null,
  subject: 'Harvest prices',
  html: 'Forty.',
  to: [{ name: null, address: 'buyer@outside.example' }],
  cc: [],
  bcc: [],
  attachmentPaths: [],
};

/** A mailbox whose provider takes a mail at once and answers a little later. */
function provider() {
  // The two differ during the short wait in `call`, when the provider has the mail and the host
  // cannot know it yet.
  const mails = { taken: 0, answered: 0 };
  const tool = (name: string) => ({ name, preference: 'default' }) as const;
  const port: MailCalendarConnectorPort = {
    list: async () => [
      {
        connectorId: ACCOUNT,
        route: 'gmail',
        accountLabel: 'mara@northfold.example',
        signIn: null,
        tools: [tool('gmail_search_emails'), tool('gmail_send_email')],
      },
    ],
    async call({ toolName, signal, onSubmit }) {
      // Every other tool fails, so a mailbox refresh brings nothing and only the send can succeed.
      if (toolName !== 'gmail_send_email') throw new Error('Not now.');
      onSubmit?.();
      mails.taken += 1;
      // An aborted signal rejects this wait. The mail then stays taken but unanswered.
      await delay(5, undefined, { signal });
      mails.answered += 1;
      return { structuredContent: { id: 'm1' } };
    },
    readResource: () => Promise.reject(new Error('Not now.')),
  };
  return { port, mails };
}

test.each([
  ['scheduled', 5],
  ['sent at once', null],
])(
  'a mail that is %s goes out once, or its sender hears that nobody knows, wherever the runtime ends',
  (_name, wait) =>
    atEveryEnd(async (live, moment) => {
      const durableRoot = testFolder();
      const { port, mails } = provider();
      // Each start makes a new host with its own list of notices, over the shared folder and
      // provider.
      const start = () => {
        const told: string[] = [];
        const host = new MailCalendarHost({
          scope: () => ({ accountId: uuid(2), organizationId: uuid(3) }),
          durableRoot,
          connectors: () => outside(port),
          now: Date.now,
          scheduler: systemScheduler,
          files: { saveDownload: async () => '', reveal: async () => undefined },
          onChange: () => undefined,
          onOutboxFailure: ({ reason }) => void told.push(reason),
          onBackgroundError: () => undefined,
        });
        onTestFinished(() => host.dispose());
        const ask = async (method: string, input: object | null) =>
          (await host.service()).invoke({ method, input } as never) as Promise<any>;
        // Settled means that no scheduled mail is left except failed ones. An empty list counts
        // too, so a mail that went out is settled as well.
        const isSettled = async () => {
          const { threads } = await ask('listThreads', SCHEDULED);
          return threads.every(({ scheduled }: any) => scheduled?.state === 'failed');
        };
        const settled = (timeout: number) => vi.waitUntil(isSettled, { timeout, interval: 5 });
        return { host, ask, settled, told };
      };

      const before = start();
      await before.host.service();
      let isAnswered = false;
      await live(
        async () => {
          const sendAt = wait === null ? null : new Date(Date.now() + wait).toISOString();
          await before.ask('send', { ...DRAFT, sendAt });
          // This stays false if the host ends before `send` returns, so it tells whether the
          // member had an answer.
          isAnswered = true;
          // A mail that could not be sent now is tried again in a minute.
          await before.settled(300);
        },
        () => before.host.dispose(),
      );

      const after = start();
      await after.settled(20_000);
      expect(mails.taken, moment).toBeLessThanOrEqual(1);
      // Until it is scheduled, the member knows that it is not; one that was to go out at once may have gone.
      const isInDoubt = wait === null ? !isAnswered && mails.taken > 0 : isAnswered;
      // A scheduled mail that was still waiting is sent by the second host, which makes `answered`
      // 1 and ends the check here. If the first host ended after the mail was taken, `taken` is 1
      // and `answered` 0, and the notice must follow.
      if (!isInDoubt || mails.answered > 0) return;
      const failed = await after.ask('failedSends', null);
      expect([moment, after.told, failed]).toMatchObject([
        moment,
        ['interrupted'],
        [{ reason: 'interrupted' }],
      ]);
    }),
);
