/*
 * Checks how a session record reaches the disk and comes back, using real files in a temporary
 * folder made anew for each test and a mock cipher that flips bits. SafeStorageAuthSessionStore
 * keeps the encrypted record in a private file. FallbackAuthSessionStore wraps it, holds the
 * session in memory when there is no cipher, and takes over an older unencrypted file. A store
 * remembers some of what it did, so tests build a second one on the same path to see what the disk
 * really holds.
 */
import {
  chmod,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { privateSessionFile } from './private-session-file.ts';
import {
  FallbackAuthSessionStore,
  reportStoredSessionScope,
  SafeStorageAuthSessionStore,
  type DesktopAuthSession,
} from './session-store.ts';

const MEMBER = '11111111-1111-4111-8111-111111111111';
const session: DesktopAuthSession = {
  schemaVersion: 2,
  userId: MEMBER,
  accessToken: 'access-token',
  refreshToken: 'refresh-token',
  expiresAt: '2026-01-02T03:04:05.000Z',
  selectedOrganizationId: MEMBER,
};

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'session-store-'));
  // The `private` folder is not made here: the code under test has to create it, and one test
  // checks that it stays absent when nothing is written.
  file = path.join(folder, 'private', 'session.bin');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** Turns each character around: enough to see that nothing stands in clear. */
const cipher = () => ({
  available: vi.fn(async () => true),
  encrypt: vi.fn(async (text: string) => Uint8Array.from(Buffer.from(text), (byte) => byte ^ 0xff)),
  decrypt: vi.fn(async (bytes: Uint8Array) =>
    Buffer.from(Uint8Array.from(bytes, (byte) => byte ^ 0xff)).toString(),
  ),
});

test('the session is stored encrypted for this user alone, and only when it changed', async () => {
  const secrets = cipher();
  const store = new SafeStorageAuthSessionStore(file, secrets);
  expect(await store.load()).toBeNull();
  // The second save gets a copy, so it can only be recognized as unchanged by its content, and it
  // must see the first save although both start together.
  await Promise.all([store.save(session), store.save({ ...session })]);
  expect(secrets.encrypt).toHaveBeenCalledTimes(1);
  expect(await readFile(file, 'latin1')).not.toContain('token');
  // The mask drops the file type bits and leaves the permissions: read and write for the owner,
  // nothing for anybody else.
  expect((await stat(file)).mode & 0o777).toBe(0o600);
  // A leftover temporary file beside the session would show up in this list.
  expect(await readdir(path.dirname(file))).toEqual(['session.bin']);
  expect(await new SafeStorageAuthSessionStore(file, secrets).load()).toEqual(session);
  await store.clear();
  expect(await readdir(path.dirname(file))).toEqual([]);
});

test('a record of the first version is read, and any other form counts as none', async () => {
  const secrets = cipher();
  // The first version had no selected organization, so the field is taken out here and must come
  // back as null after reading.
  const { selectedOrganizationId: _, ...first } = session;
  const load = async (record: object) => {
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, await secrets.encrypt(JSON.stringify(record)));
    return new SafeStorageAuthSessionStore(file, secrets).load();
  };
  expect(await load({ ...first, schemaVersion: 1 })).toEqual({ ...session, selectedOrganizationId: null });
  // Each record breaks one rule: an unknown field, a first-version record with an unexpected
  // field, a token of only five characters, and a date without milliseconds.
  const wrong = [
    { ...session, extra: 1 },
    { ...first, schemaVersion: 1, authenticationMethod: 'password' },
    { ...session, accessToken: 'short' },
    { ...session, expiresAt: '2026-01-02T03:04:05Z' },
  ];
  for (const record of wrong) expect(await load(record)).toBeNull();
});

test('signing out removes the file even when others can read it', async () => {
  const store = new SafeStorageAuthSessionStore(file, cipher());
  await store.save(session);
  await chmod(file, 0o644);
  // The record differs from the stored one, so this save cannot be skipped as unchanged and has to
  // face the file's open permissions.
  await expect(store.save({ ...session, selectedOrganizationId: null })).rejects.toMatchObject({
    code: 'unsafe_session_file',
  });
  await store.clear();
  expect(await readdir(path.dirname(file))).toEqual([]);
});

test.each([
  ['was encrypted with a key that is gone', Buffer.from('other')],
  ['was cut by a full disk', Buffer.alloc(0)],
])('a session that %s blocks no sign-in', async (_, bytes) => {
  const secrets = cipher();
  secrets.decrypt.mockRejectedValueOnce(new Error('wrong key'));
  // The first write creates the folder and a private file. `writeFile` then replaces only the
  // bytes, because the mode of an existing file stays as it is, so the content is the only thing
  // wrong.
  await privateSessionFile(file).write(Buffer.from('x'));
  await writeFile(file, bytes);
  const store = new SafeStorageAuthSessionStore(file, secrets);
  expect(await store.load()).toBeNull();
  await store.save(session);
  // A fresh cipher does the reading, so a one-time rejection still unused in `secrets` cannot
  // disturb it.
  expect(await new SafeStorageAuthSessionStore(file, cipher()).load()).toEqual(session);
});

test('a cipher that failed is not asked again, and the session can still be removed', async () => {
  const secrets = cipher();
  await new SafeStorageAuthSessionStore(file, secrets).save(session);
  secrets.decrypt.mockRejectedValue(new Error('no keychain'));
  // Encryption fails here too. In the test above it still worked, and there the unreadable record
  // counted as no session instead of an error.
  secrets.encrypt.mockRejectedValue(new Error('no keychain'));
  const store = new SafeStorageAuthSessionStore(file, secrets);
  await expect(store.load()).rejects.toMatchObject({ code: 'session_decryption_failed' });
  await expect(store.load()).rejects.toMatchObject({ code: 'session_decryption_failed' });
  // Two loads made one call: the store keeps the failure and repeats it, and `clear` ends that
  // state.
  expect(secrets.decrypt).toHaveBeenCalledTimes(1);
  await store.clear();
  expect(await store.load()).toBeNull();
});

test('a key that a full disk had no room for is asked for again', async () => {
  const secrets = cipher();
  // The failure comes from the question whether a cipher is available, yet it is reported as a
  // failed write and not remembered, so the next save asks again.
  secrets.available.mockRejectedValueOnce(Object.assign(new Error('no space'), { code: 'ENOSPC' }));
  const store = new SafeStorageAuthSessionStore(file, secrets);
  await expect(store.save(session)).rejects.toMatchObject({ code: 'session_write_failed' });
  await store.save(session);
  expect(await new SafeStorageAuthSessionStore(file, secrets).load()).toEqual(session);
});

test('a private file behind a link, shared or open to others is neither read nor written', async () => {
  const target = path.join(folder, 'private', 'target');
  await privateSessionFile(target).write(Buffer.from('secret'));
  const unsafe = {
    linked: (name: string) => symlink(target, name),
    // A hard link gives the target a second name, so the target itself is shared until that name
    // is gone.
    shared: (name: string) => link(target, name),
    open: (name: string) => writeFile(name, 'x', { mode: 0o640 }),
  };
  for (const [name, make] of Object.entries(unsafe)) {
    const place = path.join(folder, 'private', name);
    await make(place);
    const candidate = privateSessionFile(place);
    await expect(candidate.read()).rejects.toThrow('unsafe_session_file');
    await expect(candidate.write(Buffer.from('new'))).rejects.toThrow('unsafe_session_file');
    // `clear` has to remove only the name under test. If it harmed the target, or left the hard
    // link in place, the read of the target after the loop would fail.
    await candidate.clear();
  }
  expect(Buffer.from((await privateSessionFile(target).read()) ?? []).toString()).toBe('secret');
  // Here the file itself is private and the folder is reached through a link, which is refused
  // with an error of its own.
  await symlink(path.join(folder, 'private'), path.join(folder, 'elsewhere'));
  const elsewhere = privateSessionFile(path.join(folder, 'elsewhere', 'target'));
  await expect(elsewhere.read()).rejects.toThrow('unsafe_session_directory');
  // This is one byte more than 256 KiB, and the size alone makes the write fail.
  await expect(privateSessionFile(target).write(new Uint8Array(262_145))).rejects.toThrow(
    'invalid_session_file',
  );
});

test('without a cipher the member stays signed in for this run, and nothing is written', async () => {
  const secrets = cipher();
  secrets.available.mockResolvedValue(false);
  const build = () =>
    new FallbackAuthSessionStore(
      new SafeStorageAuthSessionStore(file, secrets),
      path.join(folder, 'private', 'legacy'),
    );
  const store = build();
  await store.save(session);
  expect(await store.load()).toEqual(session);
  // A second store on the same paths finds nothing, so the session lived only in the memory of the
  // first.
  expect(await build().load()).toBeNull();
  expect(await readdir(folder)).toEqual([]);
});

test('the unencrypted file of earlier versions is taken over once and removed', async () => {
  const legacy = path.join(folder, 'private', 'legacy');
  const envelope = { consentVersion: 1, schemaVersion: 1, storage: 'unencrypted_file', session };
  const write = (value: unknown) => privateSessionFile(legacy).write(Buffer.from(JSON.stringify(value)));
  const store = () => new FallbackAuthSessionStore(new SafeStorageAuthSessionStore(file, cipher()), legacy);
  await write(envelope);
  expect(await store().load()).toEqual(session);
  expect(await readdir(path.dirname(file))).toEqual(['session.bin']);
  // The encrypted file from the takeover is still there, yet an old file with another consent
  // version makes the load fail instead of being passed over. `clear` then has to remove both
  // files.
  await write({ ...envelope, consentVersion: 2 });
  const blocked = store();
  await expect(blocked.load()).rejects.toMatchObject({ code: 'invalid_session_file' });
  await blocked.clear();
  expect(await blocked.load()).toBeNull();
  expect(await readdir(path.dirname(file))).toEqual([]);
});

test('the stored scope is reported once, also when the load fails', async () => {
  const inner = { load: vi.fn(async () => session), save: vi.fn(), clear: vi.fn() };
  const scopes: unknown[] = [];
  const store = reportStoredSessionScope(inner, (scope) => scopes.push(scope));
  await store.load();
  await store.load();
  inner.load.mockRejectedValue(new Error('x'));
  // The first wrapper has already made its one report, so the failing load needs a new one; it
  // reports null and still passes the error on.
  await expect(reportStoredSessionScope(inner, (scope) => scopes.push(scope)).load()).rejects.toThrow('x');
  expect(scopes).toEqual([{ accountId: MEMBER, organizationId: MEMBER }, null]);
});
