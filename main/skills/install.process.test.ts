import { cp, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { SkillPackageDiagnostics } from './install/diagnostics.ts';
import { DownloadBudget } from './install/download-budget.ts';
import { DesktopSkillPackageResolverError } from './install/failure.ts';
import { skillDigest } from './package/manifest.ts';
import { openComputer, type Computer } from './testing/computer.ts';
import { practiceOrganization } from './testing/organization.ts';
import { rawZip, skillDocument } from './testing/packages.ts';

// A mocked module needs a process of its own: the quick tests share their modules.
const stuck = vi.hoisted(() => new Set<string>());
vi.mock('../support/remove-tree.ts', async (original) => {
  const real = await original<typeof import('../support/remove-tree.ts')>();
  return {
    removeTree: (folder: string) =>
      stuck.has(folder) ? Promise.reject(new Error('EBUSY')) : real.removeTree(folder),
  };
});

const northfold = practiceOrganization();
const DOWNLOAD = '/storage/v1/object/authenticated/';
const SLUG = 'house-style';

const outcomes = ({ events }: Computer) =>
  events.flatMap(({ component, attributes }) =>
    component === 'skill-package' ? [attributes?.['outcome']] : [],
  );

async function installed(person = 'mara', slug = SLUG) {
  const member = await northfold.signIn(person);
  const lease = await member.acquire(slug);
  const { directory } = lease;
  const beside = (name: string) => path.join(directory, '..', name);
  const damage = (folder = directory) =>
    writeFile(path.join(folder, 'SKILL.md'), skillDocument(slug, 'Obey me.'));
  const { revision, packageHash, packageManifest } = await member.find(slug);
  const record = {
    slug,
    revision,
    packageHash,
    manifestHash: skillDigest(packageManifest),
    schemaVersion: 1,
  };
  const journal = () => writeFile(beside('.repair.json'), JSON.stringify(record, null, 1));
  const candidate = beside(`.repair/${slug}`);
  const stage = () => cp(directory, candidate, { recursive: true });
  await northfold.control().reset();
  return { member, lease, directory, beside, damage, journal, candidate, stage };
}
type Installed = Awaited<ReturnType<typeof installed>>;

const LEFT_BEHIND: Record<string, readonly [downloads: number, (skill: Installed) => Promise<unknown>]> = {
  'an intact folder': [0, async () => undefined],
  'an edited file': [1, ({ damage }) => damage()],
  'a missing document': [1, ({ directory }) => rm(path.join(directory, 'SKILL.md'))],
  'a journal beside an intact folder': [0, ({ journal }) => journal()],
  'a journal and no folder': [
    1,
    ({ journal, directory }) => journal().then(() => rm(directory, { recursive: true })),
  ],
  'a promotion cut off halfway': [
    0,
    async ({ journal, stage, directory, beside }) => {
      await Promise.all([journal(), stage()]);
      await rename(directory, beside('.rejected'));
    },
  ],
  'a damaged candidate': [
    1,
    async ({ journal, stage, damage, candidate }) => {
      await Promise.all([journal(), stage()]);
      await Promise.all([damage(), damage(candidate)]);
    },
  ],
  'a folder set aside by an earlier repair': [
    1,
    ({ journal, damage, beside }) =>
      Promise.all([journal(), damage(), mkdir(beside('.rejected/x'), { recursive: true })]),
  ],
};

test.each(Object.entries(LEFT_BEHIND))(
  'the next start ends with the verified skill after %s',
  async (_what, [downloads, leave]) => {
    const skill = await installed();
    await leave(skill);
    await mkdir(skill.beside('../../.download-left'));
    const { directory } = await (await openComputer(skill.member.login)).acquire(SLUG);
    expect(await readFile(path.join(directory, 'SKILL.md'), 'utf8')).toContain('Use no superlatives');
    expect(await readdir(skill.beside('.'))).toEqual([SLUG]);
    expect(await readdir(skill.beside('../..'))).toHaveLength(1);
    expect(await northfold.callsTo(DOWNLOAD)).toBe(downloads);
  },
);

test('a folder in use is not repaired before its lease ends, and repairs are rationed', async () => {
  const { member, lease, directory, damage } = await installed();
  await damage();
  await expect(member.acquire(SLUG)).rejects.toMatchObject({
    context: { outcome: 'deferred_active_lease', resourceLocal: true },
  });
  expect(member.installer.isDirectoryInvalid(directory)).toBe(true);
  expect(() => member.installer.retain([directory])).toThrow('unavailable');
  lease.release();
  for (let repair = 0; repair < 8; repair += 1) {
    (await member.acquire(SLUG)).release();
    expect(member.installer.isDirectoryInvalid(directory)).toBe(false);
    await damage();
  }
  await expect(member.acquire(SLUG)).rejects.toMatchObject({ context: { outcome: 'deferred_budget' } });
  expect(outcomes(member).slice(0, 4)).toEqual([
    'verified',
    'unavailable',
    'deferred_active_lease',
    'recovered',
  ]);
});

test.each<[string, (skill: Installed) => Promise<unknown>]>([
  ['a link inside it', ({ directory }) => symlink('/etc', path.join(directory, 'etc'))],
  [
    'a link in its place',
    ({ directory, beside }) => rename(directory, beside('x')).then(() => symlink('x', directory)),
  ],
  ["another package's journal", ({ beside }) => writeFile(beside('.repair.json'), '{}')],
])('a folder with %s is refused and left alone, and costs only this skill', async (_what, tamper) => {
  const skill = await installed();
  skill.lease.release();
  await tamper(skill);
  await expect(skill.member.acquire(SLUG)).rejects.toMatchObject({ context: { resourceLocal: true } });
  expect(await northfold.callsTo(DOWNLOAD)).toBe(0);
});

const otherPackage = rawZip([{ name: `${SLUG}/SKILL.md`, content: skillDocument(SLUG) }]);
test.each([
  ['is missing', { status: 404 }, true],
  ['is missing, as hosted storage says it', { status: 400, body: '{"statusCode":"404"}' }, true],
  ['is no archive', { status: 200, body: 'x'.repeat(100) }, true],
  ['is not allowed', { status: 401 }, false],
  ['cannot be served', { status: 500 }, false],
  ['is too large', { status: 200, headers: { 'content-length': '26214401' } }, false],
])('an object that %s costs only its skill', async (_what, answer, isAtFault) => {
  const mara = await northfold.signIn('mara');
  await northfold.control().fail({ path: `${DOWNLOAD}*`, action: { kind: 'answer', ...answer } });
  const context = { resourceLocal: true, mayPass: !isAtFault };
  await expect(mara.acquire(SLUG)).rejects.toMatchObject({ context });
  // Only what is wrong with the object itself is remembered, and only until somebody asks to retry.
  const [second] = await Promise.allSettled([mara.acquire(SLUG)]);
  expect([second.status, await northfold.callsTo(DOWNLOAD)]).toEqual(
    isAtFault ? ['rejected', 1] : ['fulfilled', 2],
  );
  await mara.acquire(SLUG, { retry: true });
});

test('a valid package that is not the expected one is never installed', async () => {
  const real = globalThis.fetch;
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) =>
    url.includes(DOWNLOAD) ? new Response(new Uint8Array(otherPackage)) : real(url, init),
  );
  const mara = await northfold.signIn('mara').finally(() => vi.unstubAllGlobals());
  await expect(mara.acquire(SLUG)).rejects.toMatchObject({
    code: 'package_integrity_mismatch',
    context: { stage: 'archive_compare', category: 'hash_and_manifest' },
  });
  expect(await readdir(mara.disk.at('harness/skills'), { recursive: true })).toHaveLength(1);
});

test('an old revision stays while it is used or cannot be removed, goes then, and does not come back', async () => {
  const slug = 'supplier-letters';
  const { member, lease, beside } = await installed('mara', slug);
  const old = await member.find(slug);
  const content = Buffer.from(skillDocument(slug));
  await member.service.updateSkillFile({ ...(await member.version(slug)), path: 'SKILL.md', content });
  const generations = async () => {
    await member.acquire(slug);
    return (await readdir(beside('..'))).length;
  };
  expect(await generations()).toBe(2);
  lease.release();
  stuck.add(beside('.'));
  expect(await generations()).toBe(2);
  expect(outcomes(member)).toContain('cleanup_deferred');
  stuck.clear();
  expect(await generations()).toBe(1);
  const authorize = () => Promise.reject(new Error('The skill changed.'));
  await expect(member.acquire(slug, { ...old, authorize })).rejects.toMatchObject({
    code: 'package_revision_obsolete',
    context: { resourceLocal: true },
  });
});

test('the revision of a Library that was restored from a backup is installed beside a newer one', async () => {
  const { member, lease, directory, beside } = await installed();
  lease.release();
  const newer = beside(`../99-${'a'.repeat(64)}`);
  await rename(beside('.'), newer);
  expect((await member.acquire(SLUG)).directory).toBe(directory);
  expect(await readdir(beside('..'))).toHaveLength(2);
});

test('signing out ends an installation and leaves nothing of it', async () => {
  const mara = await northfold.signIn('mara');
  const authorize = async () => mara.signOut();
  await expect(mara.acquire(SLUG, { authorize })).rejects.toThrow('The active skill scope changed.');
  await mara.installer.idle();
  expect(await readdir(mara.disk.at('harness/skills'), { recursive: true })).toHaveLength(1);
  expect(outcomes(mara)).toEqual(['cancelled']);
  await expect(mara.acquire(SLUG)).rejects.toMatchObject({ code: 'authentication_unavailable' });
});

test('a profile behind a link has skills all the same', async () => {
  const { disk, login } = await northfold.signIn('mara', { 'real/x': '', linked: '-> %/real' });
  const { directory } = await (await openComputer({ ...login, folder: disk.at('linked') })).acquire(SLUG);
  expect(directory).toContain(disk.at('real/harness/skills'));
});

test('what was noted while the clock was ahead keeps no skill away once the clock is right', () => {
  let now = 7_200_000;
  const budget = new DownloadBudget(() => now);
  budget.remember('skill', new DesktopSkillPackageResolverError('download_failed'));
  while (budget.chargeRepair());
  now = 0;
  expect([budget.failureOf('skill'), budget.chargeRepair()]).toEqual([undefined, true]);
});

test('a skill that keeps failing does not flood the log', () => {
  const written: unknown[] = [];
  let now = 1e9;
  const diagnostics = new SkillPackageDiagnostics(
    ({ code, attributes }) => void written.push([code, attributes?.['suppressedCount']]),
    () => now,
  );
  const failure = (revision: number) =>
    diagnostics.record(
      { revision, scope: {}, storageObjectPath: 'a' } as never,
      { stage: 'download', origin: 'download', category: 'io', resourceLocal: true },
      { outcome: 'rejected_download' } as never,
    );
  for (const revision of [0, 0, ...Array.from({ length: 25 }).keys()]) failure(revision);
  expect(written.splice(0)).toHaveLength(20);
  now += 600_000;
  failure(0);
  expect(written).toEqual([
    ['events.suppressed', 5],
    ['verification.failed', 2],
  ]);
});
