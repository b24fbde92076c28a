import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { DesktopSessionSnapshot } from '../cloud/session.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { createFileServices } from './files.ts';

test('the handles of chosen files end when their member signs out', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'files-'));
  const organizationId = '0b8b5f3a-6d1c-4f0e-9a51-2f1de0a6c001';
  const signedIn = { phase: 'authenticated', user: { id: 'mara' }, selectedOrganizationId: organizationId };
  const signedOut = { phase: 'signed_out', user: null, selectedOrganizationId: null };
  const listeners = new ListenerSet<DesktopSessionSnapshot>();
  const session = {
    snapshot: signedIn,
    subscribe: (listener: (snapshot: DesktopSessionSnapshot) => void) => listeners.add(listener),
  };
  const configuration = { supabaseUrl: 'https://cloud.example', publishableKey: 'key' };
  const { nativeChat, dispose } = createFileServices({ cloud: {}, configuration, session } as never, {
    userDataPath: folder,
    downloadsPath: folder,
    openExternalUrl: async () => undefined,
  });
  const place = path.join(folder, 'plan.txt');
  await writeFile(place, 'one');
  const file = { path: place, displayName: 'plan.txt', mimeType: 'text/plain', byteSize: 3 };
  const [chosen] = await nativeChat.actions.ingestDiskAttachments({ organizationId, files: [file] } as never);
  for (const snapshot of [signedOut, signedIn]) {
    session.snapshot = snapshot as typeof signedIn;
    listeners.notify(snapshot as never);
  }
  const attachmentHandleIds = [chosen?.attachmentHandleId];
  const released = nativeChat.actions.releaseAttachments({ organizationId, attachmentHandleIds } as never);
  await expect(released).rejects.toMatchObject({ code: 'not_found' });
  await dispose();
  await rm(folder, { recursive: true });
});
