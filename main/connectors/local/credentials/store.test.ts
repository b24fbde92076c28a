/*
 * Runs the credential store against a real file on a test computer, including stores whose cipher
 * fails. The tests check who is affected by a removal, when unreadable content may be replaced,
 * and what happens to a file with open permissions. Several stores can share one file path, which
 * lets a test change the cipher while the stored bytes stay the same.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, writeFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { systemRoutes } from '../network/routes.ts';
import { Computer } from '../testing/computer.ts';
import { SafeStorageLocalConnectorCredentialStore } from './store.ts';

const token = { kind: 'token', token: 'secret' } as const;
const [first, second] = [randomUUID(), randomUUID()];

test('removals touch only their own member and organization, and the last one takes the file', async () => {
  using computer = new Computer(systemRoutes);
  const { credentials, engine, scope } = computer;
  const elsewhere = { ...scope, organizationId: randomUUID() };
  const colleague = { ...scope, userId: randomUUID() };
  const scopes = [scope, elsewhere, colleague];
  // Six writes start at once, and each reads the file and rewrites it whole. Without the store's
  // queue, later writes would drop the entries of earlier ones.
  await Promise.all(scopes.flatMap((each) => [first, second].map((id) => credentials.set(each, id, token))));
  const held = async () =>
    (await Promise.all(scopes.flatMap((each) => [first, second].map((id) => credentials.get(each, id))))).map(
      Boolean,
    );

  // The second connector is in the permitted set but also has a shared login, so the member's own
  // login for it goes. The results run scope by scope, first id before second, hence the single
  // false in second place.
  await engine.retainCredentials(scope, new Set([first, second]), new Map([[second, 'shared']]));
  expect(await held()).toEqual([true, false, true, true, true, true]);
  // A purge goes by user id alone and so also empties the member's other organization.
  await credentials.purgeAccount(scope.userId);
  expect(await held()).toEqual([false, false, false, false, true, true]);
  await credentials.retain(colleague, new Set());
  expect(existsSync(computer.credentialFile)).toBe(false);
});

test('a file of another key reads as empty, but is not replaced while the secure storage is away', async () => {
  using computer = new Computer(systemRoutes);
  const { credentialFile, credentials, scope } = computer;
  await credentials.set(scope, first, token);
  const away = () => Promise.reject(new Error('Locked.'));
  const locked = new SafeStorageLocalConnectorCredentialStore(credentialFile, {
    encrypt: away,
    decrypt: away,
  });
  // Decryption fails and so does the trial encryption, so set stops before it writes. The token
  // read back below shows that the file survived.
  await expect(locked.set(scope, second, token)).rejects.toThrow('encryption_unavailable');
  await expect(credentials.set(scope, first, { ...token, token: 'a\nb' })).rejects.toThrow(
    'invalid_credential',
  );
  expect(await credentials.get(scope, first)).toEqual(token);

  const { cipher } = computer;
  // Only the first decryption fails, while encryption works throughout.
  const decrypt = vi.fn((bytes: Uint8Array) => cipher.decrypt(bytes)).mockImplementationOnce(away);
  const waking = new SafeStorageLocalConnectorCredentialStore(credentialFile, {
    encrypt: (text) => cipher.encrypt(text),
    decrypt,
  });
  // The failed read gives null but is not remembered, so the second read decrypts again and finds
  // the token.
  expect([await waking.get(scope, first), await waking.get(scope, first)]).toEqual([null, token]);

  await writeFile(credentialFile, 'of another key');
  expect(await credentials.get(scope, first)).toBeNull();
  // With encryption working, the undecipherable file counts as empty and the new entry replaces
  // it.
  await credentials.set(scope, second, token);
  expect(await credentials.get(scope, second)).toEqual(token);
});

test('a file that others can read is refused, and removed at sign-out', async () => {
  using computer = new Computer(systemRoutes);
  const { credentialFile, credentials, scope } = computer;
  await credentials.set(scope, first, token);
  // Mode 0o644 lets group and others read the file.
  await chmod(credentialFile, 0o644);
  await expect(credentials.get(scope, first)).rejects.toThrow('file_refused');
  // The purge cannot load the entries either, so it falls back to removing the whole file.
  await credentials.purgeAccount(scope.userId);
  expect(existsSync(credentialFile)).toBe(false);
});
