/*
 * Drives skill imports and edits through the product application, with fakes for the session, the
 * local data, the cloud library, the importer and the editor. The fakes share one revision
 * counter: the editor raises it and the branch read returns it, which is how a publication becomes
 * visible to the next command. The tests cover an edit that is held back, published and then
 * refused as stale, and an import that succeeds and is then cancelled.
 */
import { expect, test, vi } from 'vitest';
import { ACME, MEMBER, sessionFixture } from '../../cloud/testing/session-fixture.ts';
import type { LibraryBranchView } from '../../contracts/product-api/library/branches.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { SCOPE, productApplication } from '../testing/application.ts';
import { TestLocalData, UPDATED } from '../testing/local-data.ts';
import type { SkillEditor, SkillImporter } from './skill-packages.ts';

const branchId = uuid(1);
const hash = 'a'.repeat(64);
const file = { path: 'SKILL.md', kind: 'markdown', content: 'Be kind.', editable: true } as const;
const problem = { severity: 'error', path: 'SKILL.md', message: 'It has no name.' } as const;

/** A member whose own skill stands in the Library at a revision that each edit raises. */
async function fixture() {
  const session = sessionFixture({ minutesLeft: 60 });
  await session.controller.restore();
  const localData = new TestLocalData();
  localData.open(SCOPE);
  let revision = 1;
  const skills = {
    discoverSkills: vi.fn(),
    importSkill: vi.fn(async (): Promise<{ branchId: string } | null> => ({ branchId })),
    createSkill: vi.fn(async () => ({ branchId })),
    loadSkillPackage: vi.fn(async () => ({ files: [file], diagnostics: [] })),
    updateSkillFile: vi.fn<SkillEditor['updateSkillFile']>(async () => {
      // This runs only for the default answer. An answer set for one call replaces the function,
      // so an edit that is held back leaves the revision alone.
      revision += 1;
      return { published: true, branchId };
    }),
  } satisfies SkillImporter & SkillEditor;
  // The branch is built on each call, so a read after an edit sees the raised revision. The hash
  // stays the same, which leaves the revision alone to make an old edit stale.
  const loadBranch = async () => ({
    id: branchId,
    organizationId: ACME,
    componentType: 'skill',
    branchKind: 'personal',
    ownerUserId: MEMBER,
    ownerOrganizationId: null,
    containerBranchId: null,
    deletedAt: null,
    revision,
    contentHash: hash,
    lineageRootId: branchId,
    parentBranchId: null,
    parentRevisionAtFork: null,
    createdAt: UPDATED,
    updatedAt: UPDATED,
  });
  const library = { loadBranch, loadSkills: async () => [], loadUsageCounts: async () => [] };
  const cloud = { library: library as never };
  return { application: productApplication(session, localData, cloud, { skills }), skills };
}

/**
 * Sent three times unchanged: held back at revision 1, published as revision 2, then refused
 * because it still expects 1.
 */
const edit = {
  kind: 'update_skill_file',
  branchId,
  expectedBranchRevision: 1,
  expectedBranchContentHash: hash as never,
  path: file.path,
  content: 'Be kind, and short.',
} as const;

test('an edit of a skill is published, or shown with what is wrong with it', async () => {
  const { application, skills } = await fixture();
  const opened = await application.executeLibrary({ kind: 'load_skill_package', branchId });
  expect(opened).toMatchObject({ ok: true, value: { files: [file], revision: 1 } });
  // For one call the editor finds a problem, so the answer keeps the old revision and carries the
  // diagnostics.
  skills.updateSkillFile.mockResolvedValueOnce({ published: false, files: [file], diagnostics: [problem] });
  expect(await application.executeLibrary(edit)).toMatchObject({
    ok: true,
    value: { revision: 1, diagnostics: [problem] },
  });
  expect(await application.executeLibrary(edit)).toMatchObject({ ok: true, value: { revision: 2 } });
  // The command carries text while the editor takes bytes, so they are decoded before the
  // comparison.
  const [change] = skills.updateSkillFile.mock.lastCall ?? [];
  expect(new TextDecoder().decode(change?.content)).toBe(edit.content);
  expect(await application.executeLibrary(edit)).toMatchObject({
    issue: 'conflict',
    message: 'This skill changed. Reload it before saving.',
  });
});

test('a skill comes from this computer, unless the member thinks better of it', async () => {
  const { application, skills } = await fixture();
  const award = vi.fn();
  const captured = vi.spyOn(application.achievementService, 'captureAward').mockReturnValue(award);
  const imported = await application.importLibrarySkill();
  expect((imported as { value: LibraryBranchView }).value.id).toBe(branchId);
  // Null stands for a cancelled choice, which the command has to turn into a failure with a
  // message.
  skills.importSkill.mockResolvedValueOnce(null);
  expect(await application.importLibrarySkill()).toMatchObject({ message: 'Skill import was cancelled.' });
  expect(captured.mock.lastCall?.slice(0, 2)).toEqual([SCOPE, ['skill_builder']]);
  // Of the two imports only the first published a skill, so the award has a single call.
  expect(award.mock.calls).toEqual([[branchId]]);
});
