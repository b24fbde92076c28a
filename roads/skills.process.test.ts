// A skill goes from one member's folder through the Library to a colleague's agent, and an agent writes one itself.
import { globSync } from 'node:fs';
import { appendFile, mkdir, realpath, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { expectAccessible } from './testing/accessibility.ts';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

/**
 * The text names references/ratio.md because later prompts ask the agent for that file. One test
 * swaps the name in the header to get a second skill.
 */
const DOCUMENT = '---\nname: brew-guide\ndescription: How we brew.\n---\nFollow references/ratio.md.\n';
let mara: Desktop;
let priya: Desktop;

// Priya's desktop is made from Mara's, so Mara must be signed in first. The tests run in order on
// these two desktops, and later ones build on drafts and published texts that earlier ones left.
beforeAll(async () => {
  mara = await Desktop.signedIn('mara');
  priya = await Desktop.create(mara);
  await priya.startAs('priya');
});
afterAll(async () => {
  await priya?.dispose();
  await mara.dispose();
});

/**
 * Names may hold subfolders, as in references/ratio.md, so each file's parent is made first. With
 * no files at all, no folder is made and realpath would reject.
 */
async function putFolder(name: string, files: Record<string, string>): Promise<string> {
  const folder = path.join(mara.homeFolder, name);
  for (const [file, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(folder, file)), { recursive: true });
    await writeFile(path.join(folder, file), text);
  }
  return realpath(folder);
}

async function addSkill(how: RegExp): Promise<void> {
  await mara.page.click('button', 'New');
  await mara.page.click('menuitem', how);
}

async function overwrite(file: string, text: string): Promise<void> {
  await mara.page.click('textbox', file);
  await mara.page.press('Control+a');
  await mara.page.type(text);
}

/** Goes past the editor, as the member's other computer would. */
async function publishElsewhere(title: string, file: string, content: string): Promise<void> {
  // The arguments go into the source as JSON, so quotes and line breaks in the content stay
  // intact. Revision and hash are read just before the command, so this change rests on the
  // current version, while the editor open on the page still rests on the earlier one.
  await mara.page.evaluate(`(async ({ title, ...change }) => {
    const { product } = ostrelDesktop;
    const { value } = await product['chat.catalog']({});
    const { libraryBranchId: branchId } = value.value.skills.find(({ label }) => label === title);
    const { revision, contentHash } = (await product['library.load']({ branchId })).value.value;
    const expected = { expectedBranchRevision: revision, expectedBranchContentHash: contentHash };
    const command = { kind: 'update_skill_file', branchId, ...expected, ...change };
    await product['library.execute']({ command }, crypto.randomUUID());
  })(${JSON.stringify({ title, path: file, content })})`);
}

test('a member imports a folder, is told what is wrong with an edit, and publishes another', async () => {
  const { page } = mara;
  await page.click('button', 'Library');
  // The dialog's answer is set before the click that opens it. This folder does hold a file, but
  // no SKILL.md.
  await mara.chooseInDialog(await putFolder('empty', { 'notes.md': '' }));
  await addSkill(/^Import/);
  await page.find('StaticText', /needs a file named SKILL\.md/);
  await mara.chooseInDialog(
    await putFolder('brew-guide', { 'SKILL.md': DOCUMENT, 'references/ratio.md': '55 g' }),
  );
  await page.click('button', 'Choose again');

  // This draft is refused and stays unpublished: the end of this test and of the next one look for
  // it.
  await overwrite('SKILL.md', 'No header');
  await page.click('button', 'Publish this file');
  await page.find('StaticText', /must begin with a valid YAML header/);
  await expectAccessible(mara.page);
  await page.click('button', 'references/ratio.md');
  await overwrite('references/ratio.md', '60 g to the litre');
  await page.click('button', 'Publish this file');
  await page.find('StaticText', /^Published/);

  await page.click('button', /^SKILL\.md Not published yet/);
  expect(await page.evaluate("document.querySelector('article textarea').value")).toBe('No header');
});

test('an edit that was overtaken is not published unseen, and a change to another file raises no alarm', async () => {
  const { page } = mara;
  // Lists every editor in the article, so the comparisons below also check how many are shown.
  const texts = `[...document.querySelectorAll('article textarea')].map(({ value }) => value)`;
  await page.click('button', 'references/ratio.md');
  await overwrite('references/ratio.md', '65 g to the litre');
  // Mara's draft of 65 g began from the published 60 g, which 70 g now replaces. The first Publish
  // therefore only brings up both texts, and the second, pressed with the newer one in view,
  // publishes 65 g.
  await publishElsewhere('brew-guide', 'references/ratio.md', '70 g');
  await page.click('button', 'Publish this file');
  await page.find('textbox', 'Newer version');
  expect(await page.evaluate(texts)).toEqual(['65 g to the litre', '70 g']);
  await expectAccessible(mara.page);
  await page.click('button', 'Publish this file');
  await page.find('StaticText', /^Published/);

  await page.click('button', /^SKILL\.md Not published yet/);
  // A single entry means that no newer version is shown beside this draft, although the skill has
  // been published again since it was written.
  expect(await page.evaluate(texts)).toEqual(['No header']);
});

test("a colleague's agent on another computer loads the shared skill and reads its file", async () => {
  await mara.page.click('button', 'Share');
  await mara.page.click('combobox', 'Share with');
  await mara.page.click('option', /^Priya/);
  await mara.page.click('button', 'Share');
  await mara.page.find('StaticText', /Not answered yet/);
  await mara.page.press('Escape');

  const { page } = priya;
  // Opening a view refreshes at most every ten seconds.
  await page.click('button', /^Priya/);
  await page.click('menuitem', /^Refresh/);
  await page.click('button', 'Library');
  await page.find('StaticText', 'brew-guide');
  // Picks the offer by the skill's name and clicks the first button in it. Without such an offer
  // the script throws and the test fails.
  await page.evaluate(
    `[...document.querySelectorAll('li')].find((offer) => offer.innerText.includes('brew-guide')).querySelector('button').click()`,
  );
  await page.find('StaticText', /You can read this skill|Follow references/);
  const chat = new ChatScreen(page);
  await chat.openNew();
  await page.click('textbox', 'Message');
  await page.type('/bre');
  await page.find('option', 'brew-guide');
  await expectAccessible(priya.page);
  await page.press('Enter');
  await page.find('button', 'Remove brew-guide');
  // 65 g is the text that Mara published last, so the file must come from the Library and not from
  // the folder first imported, which says 55 g.
  expect(await chat.ask('references/ratio.md')).toContain('65 g to the litre');
  expect(JSON.stringify(await mara.control.modelRequests())).toContain('/brew-guide → load_capabilities');
});

test('one skill that cannot be repaired keeps no agent from starting, and an edited one is fetched again', async () => {
  // The app is killed first, so the installed files change while it is down and the next start
  // meets them as they are.
  await priya.kill();
  const installed = (name: string) => globSync(path.join(priya.dataFolder, 'harness/skills/*/*', name))[0]!;
  await symlink('/etc', path.join(installed('house-style'), 'etc'));
  // The installed file now reads "65 g to the litre, and salt". It still contains the expected
  // words, so only the check against salt proves that the text was fetched again.
  await appendFile(path.join(installed('brew-guide'), 'references/ratio.md'), ', and salt');
  await priya.start();
  const chat = new ChatScreen(priya.page);
  await chat.openNew();
  const answer = await chat.ask('use skill brew-guide references/ratio.md');
  expect(answer).toContain('65 g to the litre');
  expect(answer).not.toContain('salt');
  expect(await chat.ask('use skill house-style')).toContain('could not load');
});

test('skills of other tools are found and added', async () => {
  // Only the first match is replaced, which is the name in the header, so folder and header agree
  // on grind.
  await putFolder('.agents/skills/grind', { 'SKILL.md': DOCUMENT.replace('brew-guide', 'grind') });
  await addSkill(/^Find skills/);
  await mara.page.click('button', 'Add');
  await mara.page.find('button', 'Added');
  await expectAccessible(mara.page);
  await mara.page.press('Escape');
  await mara.page.find('heading', 'grind');
});

test('an agent writes a skill from a chat, extends it, and uses it', async () => {
  const chat = new ChatScreen(mara.page);
  await chat.openNew();
  expect(await chat.ask('create skill tasting-words: Name three flavours.')).toContain('I saved the skill');
  // Each request is answered before the next is sent, since it needs the skill as the one before
  // left it.
  expect(await chat.ask('add to skill tasting-words fruit.md: Plum, fig')).toContain('I added');
  expect(await chat.ask('use skill tasting-words fruit.md')).toContain('Plum, fig');
  await mara.page.click('button', 'Library');
  await mara.page.click('searchbox', 'Search');
  await mara.page.type('tasting-words');
  await mara.page.click('button', /^tasting-words/);
  await mara.page.find('button', 'fruit.md');
});
