// One life of a runtime for the kill trial: schedules some mails, and says "QUEUED subject" for each that was taken.
// Without any, it waits until nothing is scheduled any more, and says what is left.
import process from 'node:process';
import { setTimeout as delay } from 'node:timers/promises';
import { systemScheduler } from '../../support/deadline.ts';
import { SCHEDULED_FOLDER } from '../providers/messages.ts';
import { mailMember } from './member.ts';

const { backend, folder, subjects, recipient } = JSON.parse(process.argv[2] ?? '');
// The runtime's own waits keep no process alive.
setInterval(() => undefined, 60_000);
const { ask } = await mailMember(backend, folder, 'mara', {
  // Only the outbox's minute passes faster.
  schedule: (delayMs, task) => systemScheduler.schedule(delayMs === 60_000 ? 50 : delayMs, task),
});
const accountId = (await ask('mailAccounts'))[0]?.id;
for (const subject of subjects) {
  const mail = {
    subject,
    html: subject,
    to: [{ name: null, address: recipient }],
    cc: [],
    bcc: [],
    attachmentPaths: [],
  };
  await ask('send', {
    ...mail,
    accountId,
    mode: 'new',
    sourceMessageId: null,
    sendAt: new Date(Date.now() + 200).toISOString(),
  });
  console.log(`QUEUED ${subject}`);
}
for (;;) {
  await delay(100);
  const { threads } = await ask('listThreads', {
    accountId,
    folderId: SCHEDULED_FOLDER,
    filter: 'all',
    search: null,
    cursor: null,
  });
  if (subjects.length > 0 || threads.some(({ scheduled }) => scheduled?.state !== 'failed')) continue;
  for (const { subject, scheduled } of threads) console.log(`${scheduled?.failure} ${subject}`);
  process.exit(0);
}
