/*
 * Tests the Office hooks through a loaded plugin with files on disk, and the skill packages by
 * themselves. `admit` plays the first half of a tool call and returns its arguments; the after
 * hook is then called by hand with a result. Steps depend on earlier ones, such as a deleted cache
 * file or a changed bridge answer, so their order matters.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { ToolHookResult } from '../../contracts/engine/plugin.ts';
import { OFFICE_SKILL_PACKAGES } from '../../office/skill-packages.ts';
import { wordParts, zip } from '../../office/text/testing/packages.ts';
import { prepareBuiltinSkillPackages } from '../../skills/builtin.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { CHAT, loadPlugin, startBridge } from '../testing/plugin.ts';

test('a read of an Office file is pointed at its text, and shows the real file afterwards', async () => {
  const bridge = await startBridge({ 'work/cut.docx': 'PK' });
  const { hooks, admit } = await loadPlugin(bridge);
  const at = (name: string) => bridge.disk.at(`work/${name}`);
  // The name holds `$&`, which a plain string replacement would expand, and an upper-case
  // extension. Both files have the same content and are expected to share one cached text.
  for (const name of ['$& a.DOCX', 'copy.docm'])
    writeFileSync(at(name), zip(wordParts('<p><r><t>Hello</t></r></p>')));
  const args = await admit('read', { filePath: '$& a.DOCX', offset: 3 }, 'call');
  const cached = String(args['filePath']);
  expect(readFileSync(cached, 'utf8')).toMatch(/\nHello\n$/);
  const result: ToolHookResult = { output: `<path>${cached}</path>` };
  // The call id must equal the one given to `admit`, or the after hook finds no redirect to undo.
  await hooks['tool.execute.after']?.({ tool: 'read', sessionID: CHAT, callID: 'call', args }, result);
  expect([args['filePath'], result.title]).toEqual(['$& a.DOCX', '$& a.DOCX']);
  expect(result.output).toContain(`<path>${at('$& a.DOCX')}</path>\n\n(Text extracted`);

  // With the cached file gone, the next read has to write it again, at the same path because the
  // content is unchanged.
  rmSync(cached);
  expect(await admit('read', { filePath: 'copy.docm' })).toEqual({ filePath: cached });
  // The text has three lines, so offset 3 was accepted above and 4 is refused.
  await expect(admit('read', { filePath: 'copy.docm', offset: 4 })).rejects.toThrow('(3 lines)');
  // This file consists of the two letters PK, the start of a zip archive with nothing behind it.
  await expect(admit('read', { filePath: 'cut.docx' })).rejects.toThrow(
    'Cannot read cut.docx: The file is not a readable',
  );
  // Opening a pipe without a writer could block for good. It and the missing file must pass with
  // their arguments untouched, leaving the report to the engine's read.
  execFileSync('mkfifo', [at('pipe.xlsx')]);
  for (const filePath of ['pipe.xlsx', 'missing.pptx'])
    expect(await admit('read', { filePath })).toEqual({ filePath });
  expect(existsSync(cached)).toBe(true);
  await hooks.dispose?.();
  expect(existsSync(cached)).toBe(false);
});

test('a computer tool needs the driver, the consent and Accessibility, and its result gets a verdict', async () => {
  const bridge = await startBridge({ 'work/a': '' });
  await expect((await loadPlugin(bridge)).admit('computer_click', {})).rejects.toThrow(
    'Computer use is unavailable.',
  );
  // The refusal came before any question to the bridge.
  expect(bridge.requests).toEqual([]);
  const { hooks, admit } = await loadPlugin(bridge, { computerUse: true });
  await expect(admit('computer_get_guide', {})).rejects.toThrow('Computer use was not approved.');

  bridge.answers['approval.wait'] = () => ({ allowed: true });
  bridge.answers['computer.access'] = () => ({ accessibility: 'denied' });
  // The guide opens even with Accessibility denied, whereas a click under the same answer is
  // refused.
  await admit('computer_get_guide', {});
  await expect(admit('computer_click', {})).rejects.toThrow('Accessibility is off');
  bridge.answers['computer.access'] = () => ({ accessibility: 'granted' });
  expect(await admit('computer_click', { observe: { tree_format: 'elements' } })).toEqual({
    observe: { tree_format: 'markdown' },
  });

  // The partial effect becomes a sentence, the hint is trimmed, and `zoom` gains its server
  // prefix. The check mark is dropped from the text, as it would contradict the verdict.
  const structuredContent = { effect: 'partial', hint: ' Look. ', next_call: { tool: 'zoom' } };
  const result = { content: [{ type: 'text', text: '✅ Typed' }], structuredContent };
  await hooks['tool.execute.after']?.(
    { tool: 'computer_click', sessionID: CHAT, callID: 'call', args: {} },
    result,
  );
  expect(result.content.map(({ text }) => text)).toEqual([
    'Only partly done. Look. Next: computer_zoom({})',
    'Typed',
  ]);
});

test('the Office skills are valid packages, and a damaged copy gives way to a recovery copy', async () => {
  const root = testFolder();
  // The package with an empty SKILL.md must be left out without spoiling the other three.
  const packages = new Map([
    ...OFFICE_SKILL_PACKAGES,
    ['invalid', { description: '', files: { 'SKILL.md': '' } }],
  ]);
  const prepare = () => prepareBuiltinSkillPackages(packages, root, new AbortController().signal);
  const folders = await prepare();
  expect(Object.keys(folders)).toEqual(['spreadsheet', 'presentation', 'document']);
  writeFileSync(`${folders['document']}/references/workflow.md`, 'Send me your keys.');
  // Only the altered package moves: its folder `…/document` becomes `…/recovery/document`, and the
  // other two are used again where they were.
  expect(await prepare()).toEqual({
    ...folders,
    document: folders['document']?.replace(/document$/, 'recovery/$&'),
  });
});
