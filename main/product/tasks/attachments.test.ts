/*
 * Checks that a download is cancelled when the member signs out or changes organization while it
 * runs, and that a mere refresh of the session leaves it alone. The stub download announces the
 * session change itself and then reports whether its signal was aborted.
 */
import { expect, test } from 'vitest';
import type { DesktopSessionSnapshot } from '../../cloud/session.ts';
import { productOk } from '../../contracts/product/result.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { CloudTaskAttachmentService } from './attachments.ts';

const signedIn = {
  phase: 'authenticated',
  user: { id: 'mara' },
  selectedOrganizationId: 'acme',
} as DesktopSessionSnapshot;

test.each<[string, 'saved' | 'cancelled', Partial<DesktopSessionSnapshot>]>([
  ['a session that is confirmed again', 'saved', { phase: 'refreshing' }],
  ['another organization', 'cancelled', { selectedOrganizationId: 'other' }],
  ['a sign-out', 'cancelled', { phase: 'signing_out' }],
])('after %s a download ends as %s', async (_name, status, change) => {
  const listeners = new ListenerSet<DesktopSessionSnapshot>();
  const session = {
    snapshot: signedIn,
    subscribe: (listener: (next: DesktopSessionSnapshot) => void) => listeners.add(listener),
  };
  const download = async (_selection: unknown, signal: AbortSignal) => {
    // The signal is read straight after the notification, so the abort has to happen within it.
    // `session.snapshot` stays as it was, which leaves the notified value as the only sign of a
    // change.
    listeners.notify({ ...signedIn, ...change });
    return productOk({ status: signal.aborted ? 'cancelled' : 'saved' } as const);
  };
  const service = new CloudTaskAttachmentService({ download, preview: () => expect.fail() }, session);
  const selection = { taskId: 't', commentId: 'c', attachmentId: 'a' };
  expect(await service.downloadTaskAttachment(selection, new AbortController().signal)).toEqual(
    productOk({ status }),
  );
});
