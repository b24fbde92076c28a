import { link, readdir, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { SKILL_PACKAGE_FAILURE_MESSAGES as SAYS } from '../contracts/product/skill-messages.ts';
import { productResultFromError } from '../product/context/results.ts';
import { practiceOrganization } from './testing/organization.ts';
import { rawZip, skillDocument, type RawEntry } from './testing/packages.ts';

const northfold = practiceOrganization();
const DOCUMENT = { name: 'demo/SKILL.md', content: skillDocument('demo') };
const MIB = 1024 * 1024;

const about = (sentence: string, path: string) => sentence.split('{path}').join(path);
const zip = (...entries: RawEntry[]) => rawZip([DOCUMENT, ...entries]);
const document = (content: string) => rawZip([{ ...DOCUMENT, content }]);
const header = (yaml: string) => document(`---\nname: demo\n${yaml}\n---\nText`);
const folder = (files: Record<string, string>) => ({ [DOCUMENT.name]: DOCUMENT.content, ...files });

/** An archive or the files of a folder, what the check says, and what the member reads. */
const HOSTILE: Record<string, readonly [Buffer | Record<string, string>, string, string]> = {
  'climbs out': [zip({ name: 'demo/../../evil' }), 'traversal or an empty segment', SAYS.zipUnreadable],
  'absolute path': [zip({ name: '/tmp/evil' }), 'ZIP entry has a non-portable path.', SAYS.zipUnreadable],
  backslashes: [zip({ name: 'demo/..\\evil' }), 'ZIP entry has a non-portable path.', SAYS.zipUnreadable],
  'second root': [zip({ name: 'other/a' }), 'exactly the expected package root', SAYS.zipLayout],
  'device name': [zip({ name: 'demo/ＣＯＮ.txt' }), 'non-portable or over-limit path', SAYS.zipUnreadable],
  'link entry': [
    zip({ name: 'demo/a', mode: 0o120777, content: '/etc' }),
    'type is not permitted',
    about(SAYS.linkedFile, 'a'),
  ],
  'names differing in case': [
    zip({ name: 'demo/Straße' }, { name: 'demo/STRASSE' }),
    'collide',
    about(SAYS.nameClash, 'STRASSE'),
  ],
  'folders differing in case': [
    zip({ name: 'demo/A/x' }, { name: 'demo/a/y' }),
    'collide',
    about(SAYS.nameClash, 'a'),
  ],
  'one name twice': [
    zip({ name: 'demo/$&' }, { name: 'demo/$&' }),
    'duplicate path',
    about(SAYS.nameClash, '$&'),
  ],
  'file as folder': [
    zip({ name: 'demo/a' }, { name: 'demo/a/b' }),
    'parent of another entry',
    SAYS.readFailed,
  ],
  'size one short': [zip({ name: 'demo/a', content: 'abc', size: 2 }), 'unexpected size', SAYS.zipUnreadable],
  'wrong checksum': [zip({ name: 'demo/a', content: 'abc', crc: 1 }), 'CRC-32', SAYS.zipUnreadable],
  'two names for one entry': [
    zip({ name: 'demo/a', localName: '../../' }),
    'metadata do not match',
    SAYS.zipUnreadable,
  ],
  'bomb that lies': [
    zip({ name: 'demo/a', content: Buffer.alloc(30 * MIB), size: 9 }),
    'could not be decompressed',
    SAYS.zipUnreadable,
  ],
  'bomb that does not': [zip({ name: 'demo/a', size: 25 * MIB }), 'total-byte limit', SAYS.tooLarge],
  'bomb of shared data': [zip({ ...DOCUMENT, offset: 0 }), 'overlap each other', SAYS.zipUnreadable],
  'too many entries': [
    zip(...Array.from({ length: 500 }, (_, n) => ({ name: `demo/${n}` }))),
    'entry-count limit',
    SAYS.tooLarge,
  ],
  encrypted: [zip({ name: 'demo/a', flags: 1 }), 'Encrypted', SAYS.zipUnreadable],
  'bytes after the end': [Buffer.concat([zip(), Buffer.of(0)]), 'record is missing', SAYS.zipUnreadable],
  'YAML alias': [
    header('description: &a x\nlicense: *a'),
    'could not be safely resolved',
    SAYS.headerInvalid,
  ],
  'YAML tag': [header('description: !!js/function x'), 'not portable valid YAML', SAYS.headerInvalid],
  'YAML key twice': [header('name: demo\ndescription: x'), 'not portable valid YAML', SAYS.headerInvalid],
  'grants itself tools': [
    header('description: x\nallowed-tools: bash'),
    'unsupported top-level',
    SAYS.unsupportedField,
  ],
  'long description': [header(`description: ${'😀'.repeat(1025)}`), 'exceeds 1,024', SAYS.descriptionTooLong],
  'number in metadata': [
    header('description: x\nmetadata: {a: 1}'),
    'values must be strings',
    SAYS.metadataInvalid,
  ],
  'another name': [document(skillDocument('other')), 'must match the package', SAYS.nameInvalid],
  'byte-order mark': [document(`\uFEFF${DOCUMENT.content}`), 'byte-order mark', SAYS.textEncoding],
  'no instructions': [
    document(skillDocument('demo', ' ')),
    'Markdown instructions',
    SAYS.instructionsMissing,
  ],
  'no document, and a bad name': [
    { 'demo/skill.md': 'x', 'demo/a.': 'x' },
    'must contain SKILL.md',
    SAYS.noSkillFile,
  ],
  'link in a folder': [
    folder({ 'demo/a': '-> /etc/passwd' }),
    'type is not permitted',
    about(SAYS.linkedFile, 'a'),
  ],
  'folder that is a link': [
    { 'real/SKILL.md': DOCUMENT.content, demo: '-> %/real' },
    'Select one regular',
    SAYS.selection,
  ],
  'key, found by the cloud': [
    folder({ 'demo/a': '-----BEGIN PRIVATE KEY-----' }),
    'secret_detected',
    about(SAYS.secret, 'a'),
  ],
};

test('a hostile package is refused with its sentence, publishes nothing and writes nothing', async () => {
  const mara = await northfold.signIn('mara');
  const skills = await mara.permitted();
  const listing = async () =>
    (await readdir(mara.disk.root, { recursive: true })).filter(
      (name) => !/^private(?:.skill-workspaces)?$/.test(name),
    );
  const expectRefusal = async (what: string, place: string, finding: string, message: string) => {
    const before = await listing();
    mara.choose(mara.disk.at(place));
    const error = await mara.service
      .importSkill(mara.scope, undefined, `key-${what}`)
      .catch((cause) => cause);
    expect.soft(JSON.stringify([error.message, error.diagnostics]), what).toContain(finding);
    expect
      .soft(productResultFromError(error), what)
      .toEqual({ ok: false, issue: 'invalid_argument', message, retryable: false });
    expect(await listing(), what).toEqual(before);
  };
  for (const [what, [given, finding, message]] of Object.entries(HOSTILE)) {
    const isArchive = Buffer.isBuffer(given);
    const files = Object.entries(isArchive ? { 'demo.zip': '' } : given);
    await mara.disk.put(
      Object.fromEntries(files.map(([name, text]) => [`${what}/${name}`, text.replace('%', `%/${what}`)])),
    );
    if (isArchive) await writeFile(mara.disk.at(`${what}/demo.zip`), given);
    await expectRefusal(what, `${what}/${isArchive ? 'demo.zip' : 'demo'}`, finding, message);
  }

  await mara.disk.put({
    ...folder({}),
    outside: 'secret',
    'My Skill.zip': '',
    'linked/demo/SKILL.md': DOCUMENT.content,
    way: '-> %/linked',
  });
  await link(mara.disk.at('outside'), mara.disk.at('demo/a'));
  await expectRefusal('hard link', 'demo', 'type is not permitted', about(SAYS.linkedFile, 'a'));
  await expectRefusal('archive name', 'My Skill.zip', 'file name must match', SAYS.zipName);
  await expectRefusal('behind a link', 'way/demo', 'symbolic links', SAYS.linkedFolder);
  expect(await mara.permitted()).toEqual(skills);
});
