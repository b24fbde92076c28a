/*
 * Checks the package format against tools outside this code: Node's own SHA-256 and the `zip` and
 * `unzip` commands, which must be installed. Packages are built on a temporary disk, read as a
 * folder or an archive, validated, and compared by package hash.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFile, utimes } from 'node:fs/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { createDisk } from '../governance/testing/disk.ts';
import { validPackage } from './authoring/packages.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as limits } from './package/limits.ts';
import { readSkillPackageDirectory } from './package/read-folder.ts';
import { readSkillPackageZip } from './package/read-zip.ts';
import { writeDeterministicSkillPackageZip } from './package/write-zip.ts';
import { skillDocument } from './testing/packages.ts';

const run = promisify(execFile);
const FILES = {
  'SKILL.md': skillDocument('demo'),
  'docs.md': 'x'.repeat(5000),
  'docs/a.md': 'a',
  'empty.txt': '',
};

async function folderOf(files: readonly (readonly [string, string])[]) {
  const disk = await createDisk(Object.fromEntries(files.map(([name, text]) => [`demo/${name}`, text])));
  onTestFinished(disk.remove);
  return disk;
}

test('the same files give the same hash and bytes whatever their order and times, and unzip takes them', async () => {
  // The names are chosen for sorting: by UTF-16 units the emoji, which starts with D83D, comes
  // before U+FB01, but by code point 1F600 comes after it. An order that depended on the input
  // would show up in the hash.
  const files = Object.entries({ ...FILES, 'größe/😀.md': 'b', 'größe/\uFB01.md': 'c' });
  const results = [];
  for (const [index, order] of [files, files.toReversed()].entries()) {
    const disk = await folderOf(order);
    // The times are in seconds, so the two passes use 1970 and 2001. The first lies before 1980,
    // where ZIP dates begin.
    await utimes(disk.at('demo/docs.md'), index * 1e9, index * 1e9);
    const source = await readSkillPackageDirectory(disk.at('demo'), limits);
    // The second pass also reverses the entries in memory, because writing the files in another
    // order need not change the order in which they are read.
    const skill = validPackage({ ...source, entries: index ? source.entries.toReversed() : source.entries });
    const destination = disk.at('demo.zip');
    const { archiveSha256, byteSize } = await writeDeterministicSkillPackageZip({
      destination,
      limits,
      package: skill,
    });
    const bytes = await readFile(destination);
    expect([archiveSha256, byteSize]).toEqual([
      createHash('sha256').update(bytes).digest('hex'),
      bytes.length,
    ]);
    // `unzip -t` checks the stored checksums without extracting, and `run` rejects if it exits
    // with an error.
    expect((await run('unzip', ['-t', destination])).stdout).toContain('No errors detected');
    expect(validPackage(await readSkillPackageZip(destination, 'demo', limits)).packageHash).toBe(
      skill.packageHash,
    );
    results.push([skill.packageHash, archiveSha256]);
  }
  // Equal archive hashes mean equal bytes, so neither order nor times reached the file.
  expect(results[1]).toEqual(results[0]);
});

test('the package hash is that of the manifest in its fixed form', async () => {
  const disk = await folderOf([['SKILL.md', FILES['SKILL.md']]]);
  const digest = (text: string) => createHash('sha256').update(text).digest('hex');
  // Key order and the absence of spaces are part of the hash. The size is written out, so a change
  // to the text of `skillDocument` that alters its 55 bytes breaks this test.
  const file = `{"path":"SKILL.md","size":55,"sha256":"${digest(FILES['SKILL.md'])}"}`;
  expect(validPackage(await readSkillPackageDirectory(disk.at('demo'), limits)).packageHash).toBe(
    digest(`{"schemaVersion":1,"packageName":"demo","totalBytes":55,"files":[${file}]}`),
  );
});

// `-0` stores without compression, `-D` leaves out folder entries, `-z` reads the comment from
// standard input and `-fd` forces data descriptors. In the last case `*` packs `__MACOSX` beside
// `demo`, and the reader must leave it out for the hashes to agree.
test.each([
  ['deflated', 'zip -qr demo.zip demo'],
  ['stored, without folder entries', 'zip -qr0D demo.zip demo'],
  ['best compression, with a comment', 'echo hello | zip -qr9z demo.zip demo'],
  ['with data descriptors', 'zip -qr -fd demo.zip demo'],
  ['packed as the Finder does', 'mkdir __MACOSX && cp -r demo __MACOSX && zip -qr demo.zip *'],
])('an archive of zip is read: %s', async (_how, command) => {
  const disk = await folderOf(Object.entries(FILES));
  // A shell is needed for the pipe, the `&&` and the `*`.
  await run('sh', ['-c', command], { cwd: disk.root });
  const { packageHash } = validPackage(await readSkillPackageDirectory(disk.at('demo'), limits));
  expect(validPackage(await readSkillPackageZip(disk.at('demo.zip'), 'demo', limits)).packageHash).toBe(
    packageHash,
  );
});
