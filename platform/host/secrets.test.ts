/*
 * Checks the file-key secret store against real files in a temporary folder, which is new for each
 * test. Stores made with the same arguments share nothing but the key file, so a second one
 * behaves like the program after a restart.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { FileKeySecrets } from './secrets.ts';

let folder: string;
beforeEach(() => (folder = mkdtempSync(path.join(tmpdir(), 'ostrel-secrets-'))));
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Each call gives a store that has not read its key yet.
 */
const store = (name = 'Ostrel', file = 'key', allowed = true) =>
  new FileKeySecrets({ keyFile: () => path.join(folder, file), name: () => name, allowed });

describe('the secret store', () => {
  test('reads its own secrets again after a restart, also when two first starts meet', async () => {
    // Neither store finds a key file at first, so both may try to make one. Reading both results
    // with further stores shows that they settled on the same key.
    const [one, two] = await Promise.all([store().encrypt('grüße 🙂'), store().encrypt('')]);
    expect(await store().decrypt(one)).toBe('grüße 🙂');
    expect(await store().decrypt(two)).toBe('');
    expect(statSync(path.join(folder, 'key')).mode & 0o777).toBe(0o600);
  });

  test('adds so little that the longest session record fits its file', async () => {
    // The format byte, the nonce and the tag add 1 + 12 + 16 = 29 bytes, so 131,000 one-byte
    // characters become 131,029.
    expect((await store().encrypt('x'.repeat(131_000))).length).toBeLessThan(131_064);
  });

  test('refuses altered and cut bytes, another name and another key', async () => {
    const bytes = await store().encrypt('a secret of some length');
    for (let index = 0; index < bytes.length; index += 1) {
      // Flips one bit at each position in turn, which covers the format byte, the nonce, the body
      // and the tag.
      const altered = Uint8Array.from(bytes, (byte, at) => (at === index ? byte ^ 1 : byte));
      await expect(store().decrypt(altered)).rejects.toThrow();
      await expect(store().decrypt(bytes.subarray(0, index))).rejects.toThrow();
    }
    // The name goes into the derivation of the key, so the same file gives another key here.
    await expect(store('Ostrel Staging').decrypt(bytes)).rejects.toThrow();
    await expect(store('Ostrel', 'other').decrypt(bytes)).rejects.toThrow();
  });

  test('does not use a key that others can read, and works again once that is mended', async () => {
    const secrets = store();
    // Another store makes the file, because one that had already used its key would keep it in
    // memory and not look at the mode again.
    await store().encrypt('');
    chmodSync(path.join(folder, 'key'), 0o644);
    await expect(secrets.encrypt('x')).rejects.toThrow('open to others');
    chmodSync(path.join(folder, 'key'), 0o600);
    // The same store recovers because a failed read is not kept: the next use opens the file
    // again.
    expect(await secrets.decrypt(await secrets.encrypt('x'))).toBe('x');
  });

  test('is absent where the system has a keychain that should be used', async () => {
    expect(await store('Ostrel', 'key', false).available()).toBe(false);
    await expect(store('Ostrel', 'key', false).encrypt('x')).rejects.toThrow();
  });
});
