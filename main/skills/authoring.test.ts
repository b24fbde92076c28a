import { readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { parseLocalSkillDiscovery } from '../contracts/product-api/library/skill-discovery.ts';
import { openComputer, type Computer } from './testing/computer.ts';
import { practiceOrganization } from './testing/organization.ts';
import { skillDocument } from './testing/packages.ts';

const northfold = practiceOrganization();
const PUBLISH = '/rest/v1/rpc/publish_skill_package';

async function create({ service, scope }: Computer, name: string, description = 'For tests.') {
  const skill = { name, description, instructions: '\n Do it. \n', idempotencyKey: `create-${name}` };
  return (await service.createSkill(scope, skill)).branchId;
}
const text = (content: string) => ({ text: content });
const add = (file: string, content = file) => ({ path: file, before: null, after: text(content) });

test.each([
  ['/rest/v1/rpc/reserve_skill_package_upload', 'reserved'],
  ['/storage/v1/object/skill-packages/*', 'uploaded'],
  ['/functions/v1/skill-package-validator', 'validated'],
  [PUBLISH, 'published'],
])('a publication that is repeated after the answer of %s was lost happens once', async (call, name) => {
  const mara = await northfold.signIn('mara');
  const description = 'Says "hi"\nand: #more';
  await northfold.control().fail({ path: call, action: { kind: 'close', when: 'after' } });
  await expect(create(mara, name, description)).rejects.toThrow(/./);
  await create(mara, name, description);
  expect((await mara.permitted()).filter(({ slug }) => slug === name)).toMatchObject([
    { description, revision: 1 },
  ]);
  expect(await readdir(mara.disk.at('private/skill-workspaces'))).toEqual([]);
});

test('an import whose answer was lost happens once, also when the folder is mended before the next try', async () => {
  const mara = await northfold.signIn('mara', { 'mended/SKILL.md': skillDocument('mended') });
  const { service, scope, disk } = mara;
  const add = () => {
    mara.choose(disk.at('mended'));
    return service.importSkill(scope, undefined, 'import-mended');
  };
  const lose = (path: string) => northfold.control().fail({ path, action: { kind: 'close', when: 'after' } });
  await lose('/rest/v1/rpc/reserve_skill_package_upload');
  await expect(add()).rejects.toThrow(/./);
  await writeFile(disk.at('mended/SKILL.md'), skillDocument('mended', 'Mended.'));
  await lose(PUBLISH);
  await expect(add()).rejects.toThrow('publish_skill_package failed');
  expect(await add()).toEqual({ branchId: (await mara.find('mended')).libraryBranchId });
  expect((await mara.permitted()).filter(({ slug }) => slug === 'mended')).toHaveLength(1);
});

test("a reservation for another organization's place stops before the upload", async () => {
  const mara = await northfold.signIn('mara');
  const hash = 'a'.repeat(64);
  const reservation = {
    intent_id: mara.scope.accountId,
    object_path: `x/${hash}/package.zip`,
    archive_sha256: hash,
  };
  const body = JSON.stringify({ ...reservation, expires_at: new Date().toISOString() });
  await northfold
    .control()
    .fail({ path: '/rest/v1/rpc/reserve_*', action: { kind: 'answer', status: 200, body } });
  await expect(create(mara, 'misled')).rejects.toThrow('did not match the organization-scoped archive');
  expect(await northfold.callsTo('/storage/')).toBe(0);
});

test('an edit is published, renames the skill, or comes back with its findings', async () => {
  const mara = await northfold.signIn('mara', {
    'edited/SKILL.md': skillDocument('edited'),
    'edited/logo.png': '\0',
    'edited/.DS_Store': '',
    'edited/.git/config': 'url = https://example.com',
  });
  mara.choose(mara.disk.at('edited'));
  await mara.service.importSkill(mara.scope, undefined, 'import-edited');
  const version = await mara.version('edited');
  const save = (content: string, file = 'SKILL.md') =>
    mara.service.updateSkillFile({ ...version, path: file, content: Buffer.from(content) });
  expect((await mara.service.loadSkillPackage(version)).files).toEqual([
    { path: 'SKILL.md', kind: 'markdown', content: skillDocument('edited'), editable: true },
    { path: 'logo.png', kind: 'asset', content: null, editable: false },
  ]);

  expect(await save('No header')).toMatchObject({
    published: false,
    files: [{ content: 'No header' }, {}],
    diagnostics: [{ path: null, message: 'SKILL.md must start with a YAML frontmatter delimiter.' }],
  });
  const withKey = await save(skillDocument('edited', '-----BEGIN PRIVATE KEY-----'));
  expect(withKey).toMatchObject({ published: false, diagnostics: [{ path: 'SKILL.md' }] });
  await expect(save('x', 'new.md')).rejects.toThrow('Only an existing skill file can be edited.');
  expect(await mara.version('edited')).toEqual(version);

  expect(await save(skillDocument('renamed'))).toEqual({ published: true, branchId: version.branchId });
  expect(await mara.find('renamed')).toMatchObject({ libraryBranchId: version.branchId, revision: 2 });
  await expect(save(skillDocument('stale'))).rejects.toThrow('changed or is unavailable');
});

test.each([
  ['is still choosing it', '/rest/v1/rpc/reserve_skill_package_upload'],
  ['uploads it', PUBLISH],
])('nothing is published in the name of whoever signs in while a member %s', async (when, next) => {
  const mara = await northfold.signIn('mara', { 'chosen/SKILL.md': skillDocument('chosen') });
  mara.choose(mara.disk.at('chosen'));
  if (when === 'uploads it') {
    const action = { kind: 'silence' } as const;
    await northfold.control().fail({ path: '/functions/v1/skill-package-validator', action });
  }
  const added = mara.service.importSkill(mara.scope, undefined, 'import-late').catch(() => 'refused');
  if (when === 'uploads it') {
    await expect.poll(() => northfold.callsTo('skill-package-validator'), { timeout: 20_000 }).toBe(1);
  }
  mara.signOut();
  expect(await added).toBe('refused');
  expect(await northfold.callsTo(next)).toBe(0);
});

test("a member's own skill is nobody else's to download or change", async () => {
  const [mara, jonas] = await Promise.all([northfold.signIn('mara'), northfold.signIn('jonas')]);
  const branch = await create(mara, 'personal');
  expect(await jonas.find('personal')).toBeUndefined();
  await expect(jonas.acquire('', await mara.find('personal'))).rejects.toMatchObject({
    context: { httpStatus: 404 },
  });
  const standard = (await jonas.find('house-style')).libraryBranchId;
  for (const id of [branch, standard]) {
    const { error } = await jonas.call('ostrel_skills_update', { branch_id: id, files: [add('a.md')] });
    expect(error).toMatchObject({ code: 'input_invalid', commit_state: 'not_committed' });
  }
  expect(jonas.awarded).toEqual([]);
  expect((await jonas.call('ostrel_skills_get', { id: `skill:${branch}` })).error.code).toBe(
    'skill_unavailable',
  );
  expect((await jonas.call('ostrel_skills_get', { id: `skill:${standard}` })).data.editable).toBe(false);
});

test('the search finds skills once, says what is wrong with them, and forgets them with the organization', async () => {
  const mara = await northfold.signIn('mara', {
    'home/.agents/skills/team/found/SKILL.md': skillDocument('found'),
    'home/.agents/skills/team/found/inner/SKILL.md': skillDocument('inner'),
    'home/.agents/skills/node_modules/skipped/SKILL.md': skillDocument('skipped'),
    'home/.agents/skills/misnamed/SKILL.md': skillDocument('other'),
    'home/.agents/skills/linked/SKILL.md': '-> %/home/.agents/skills/misnamed/SKILL.md',
    'home/.agents/skills/1/2/3/4/5/6/7/8/deep/SKILL.md': skillDocument('deep'),
    'home/.cursor/skills': '-> %/home/.agents/skills',
  });
  const { service, scope } = mara;
  const first = parseLocalSkillDiscovery(await service.discoverSkills(scope, false));
  expect(first).toMatchObject({
    truncated: true,
    skills: [
      { name: 'found', location: 'Agents · team/found', problem: null },
      { name: 'linked', problem: 'SKILL.md must be a regular file without links.' },
      { name: 'misnamed', problem: "Frontmatter 'name' must match the package directory name." },
    ],
  });
  expect(await service.discoverSkills(scope, false)).toEqual(first);
  expect(await service.discoverSkills(scope, true)).toMatchObject({ cancelled: true });
  const addFound = (index: number, to = scope) =>
    service.importSkill(to, undefined, 'add-found', first.skills[index]?.id);
  await expect(addFound(2)).rejects.toThrow('Search for skills again');
  expect(await addFound(0)).toEqual({ branchId: (await mara.find('found')).libraryBranchId });
  await expect(addFound(0, { ...scope, organizationId: scope.accountId })).rejects.toThrow(
    'Search for skills again',
  );
});

test('an agent creates a skill only from the files that its policy allowed', async () => {
  const mara = await northfold.signIn('mara', {
    'written/SKILL.md': skillDocument('written'),
    'written/later.md': 'x',
  });
  const directory = mara.disk.at('written');
  const save = (...files: string[]) =>
    mara.call(
      'ostrel_skills_create',
      { directory },
      { callId: 'create', sourcePaths: files.map((file) => path.join(directory, file)) },
    );
  expect((await save()).error.code).toBe('permission_denied');
  expect((await save('.', 'SKILL.md')).error.message).toContain('changed after file authorization');
  await northfold.control().fail({ path: PUBLISH, action: { kind: 'close', when: 'after' } });
  expect((await save('.', 'SKILL.md', 'later.md')).error.commit_state).toBe('unknown');
  const { data } = await save('.', 'SKILL.md', 'later.md');
  expect((await mara.permitted()).filter(({ slug }) => slug === 'written')).toMatchObject([
    { libraryBranchId: data.branch_id, packageHash: data.package_hash },
  ]);
  expect(mara.awarded).toEqual([data.branch_id]);
});

test("an agent's changes apply together or not at all, and keep what others added meanwhile", async () => {
  const mara = await northfold.signIn('mara');
  const id = await create(mara, 'merged');
  const update = (...files: object[]) => mara.call('ostrel_skills_update', { branch_id: id, files });
  const racing = await Promise.all([update(add('a.md')), update(add('b.md'))]);
  expect(racing).toMatchObject([{ saved: true }, { saved: true }]);
  expect(await update(add('a.md'))).toMatchObject({ saved: false, data: { outcome: 'already_applied' } });
  expect((await update(add('c.md'), add('a.md', 'mine'))).error).toMatchObject({
    commit_state: 'not_committed',
    conflicts: [{ path: 'a.md', before: null, current: text('a.md'), after: text('mine') }],
  });
  expect((await update(add('../c.md'))).error.message).toBe(
    'File paths must be unique portable package paths.',
  );
  expect(
    (await update({ path: 'c.md', before: null, after: { file_path: '/etc/passwd' } })).error.message,
  ).toBe('The runtime did not authorize the source file.');
  await update({ path: 'b.md', before: text('b.md'), after: null });
  const { data } = await mara.call('ostrel_skills_get', { id: `skill:${id}` });
  expect(await readdir(data.directory)).toEqual(['SKILL.md', 'a.md']);
});

test('an update that is delivered again after a restart sends its first bytes, once', async () => {
  const mara = await northfold.signIn('mara', { source: 'first' });
  const id = await create(mara, 'journaled');
  const source = mara.disk.at('source');
  const deliver = async (file = 'a.md') =>
    (await openComputer(mara.login)).call(
      'ostrel_skills_update',
      { branch_id: id, files: [{ path: file, before: null, after: { file_path: source } }] },
      { callId: 'update', sourcePaths: [source] },
    );
  await northfold.control().fail({ path: PUBLISH, action: { kind: 'close', when: 'after' } });
  expect((await deliver()).error.commit_state).toBe('unknown');
  await writeFile(source, 'second');
  expect([await deliver(), await deliver()]).toMatchObject([{ saved: true }, { saved: true }]);
  expect((await deliver('b.md')).error.message).toBe(
    'This native call identity was used for different changes.',
  );

  expect((await mara.find('journaled')).revision).toBe(2);
  expect(await readFile(path.join((await mara.acquire('journaled')).directory, 'a.md'), 'utf8')).toBe(
    'first',
  );
  const [journal = ''] = await readdir(mara.disk.at('private/skill-workspaces'));
  const kept = await readFile(mara.disk.at(`private/skill-workspaces/${journal}/operation.json`), 'utf8');
  expect(Object.keys(JSON.parse(kept))).toEqual(['request', 'result']);
});
