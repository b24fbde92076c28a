/*
 * Checks the prompt APIs for connectors from the page's side: which snapshots reach a subscriber,
 * and which responses are refused before they are sent. The fake messaging lets a test hold back
 * an answer, push changes meanwhile and look at what went out.
 */
import { expect, test } from 'vitest';
import { CONNECTOR_AUTH_CHANNELS } from '../main/contracts/ipc/channels.ts';
import { connectorAuthApi, localConnectorCredentialApi } from './connector-prompts.ts';
import { fakeMessaging } from './testing/messaging.ts';

const id = '8C0E2C6A-5A52-4F0C-9D1B-0D3D0B6F3F10';

test('the newest prompt wins over an answer that comes late, and nothing comes after the end', async () => {
  // Held open so that the changes below arrive before the answer to the first question for a
  // snapshot.
  const answer = Promise.withResolvers<unknown>();
  const { messaging, push } = fakeMessaging(() => answer.promise);
  const revisions: number[] = [];
  const end = connectorAuthApi(messaging).subscribe(({ revision }) => revisions.push(revision));
  const changed = (revision: unknown, more = {}) =>
    push(CONNECTOR_AUTH_CHANNELS.changed, { revision, prompt: null, ...more });
  changed(0);
  changed(4);
  answer.resolve({ revision: 3, prompt: null });
  await answer.promise;
  // Gives the chained handlers of the answer time to run before the next change is pushed.
  await Promise.resolve();
  changed(4);
  changed(5, { extra: 1 });
  changed(6);
  end();
  changed(7);
  // Revision 3 is older than 4, the second 4 is a repeat, 5 has a field too many, and 7 comes
  // after the end.
  expect(revisions).toEqual([0, 4, 6]);
});

test('an answer that is none fails and is not sent', async () => {
  const { messaging, sent } = fakeMessaging();
  const authentication = connectorAuthApi(messaging);
  const credentials = localConnectorCredentialApi(messaging);
  await expect(authentication.respond({ id, choice: 'later' } as never)).rejects.toThrow(
    'Invalid authentication response',
  );
  await expect(
    credentials.respond({ id, choice: 'save', username: 'ann', password: 'a\nb' }),
  ).rejects.toThrow('Invalid local connector credential');
  expect(sent).toEqual([]);
  await credentials.respond({ id, choice: 'save', token: 't' });
  expect(sent).toHaveLength(1);
});
