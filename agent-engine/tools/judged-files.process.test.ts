/*
 * Checks that the file tools do not follow a link that was turned to another folder after the call
 * was judged. Each case runs twice in a fresh folder, with the link turned before the call or
 * during a permission question. The outside file must keep its text both times.
 */
import { readFileSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { ToolContext, ToolDefinition } from '../../main/contracts/engine/tool.ts';
import { SerialQueue } from '../../main/support/serial-queue.ts';
import { testFolder } from '../../main/support/testing/folder.ts';
import { KnownTexts } from './known-texts.ts';
import { ToolOutputs } from './output.ts';
import { readTool } from './read.ts';
import { writingTools } from './write.ts';

const filePath = 'door/a.txt';
const patch = (...lines: string[]) => ({
  patchText: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n'),
});

// The edit's 'e' occurs once in either file and '-theirs' matches the outside one, so a tool that
// followed the turned link would find its text there.
test.for([
  ['read', { filePath }],
  ['write', { filePath, content: 'x' }],
  ['edit', { filePath, oldString: 'e', newString: 'x' }],
  ['apply_patch', patch(`*** Update File: ${filePath}`, '@@', '-theirs', '+x')],
  ['apply_patch', patch(`*** Delete File: ${filePath}`)],
] as const)('%s reaches no file that a link leads to since the call was judged: %j', async ([name, args]) => {
  for (const moment of ['before', 'while asking']) {
    const directory = testFolder({ 'inside/a.txt': 'mine\n', 'outside/a.txt': 'theirs\n' });
    const at = (place: string) => path.join(directory, place);
    const turn = async () => {
      // Removes the link itself, not the folder that it leads to.
      rmSync(at('door'), { force: true });
      symlinkSync('outside', at('door'));
    };
    symlinkSync('inside', at('door'));
    if (moment === 'before') await turn();
    // Only the inside file counts as judged, and a permission question turns the link.
    const context = {
      directory,
      abort: new AbortController().signal,
      files: [at('inside/a.txt')],
      ask: turn,
    } as Partial<ToolContext> as ToolContext;
    const outputs = new ToolOutputs(directory, { max_bytes: 1_000, max_lines: 10 });
    const known = new KnownTexts();
    const tool: ToolDefinition =
      name === 'read' ? readTool(outputs, new Set(), known) : writingTools(new SerialQueue(), known)[name]!;
    const answer = await tool.execute(args, context).catch((error: unknown) => String(error));
    // A read during which the link turns must still answer, with the inside text; the other cases
    // must be refused.
    expect(JSON.stringify(answer)).toMatch(
      name === 'read' && moment !== 'before' ? /mine/ : /somewhere else/,
    );
    expect(readFileSync(at('outside/a.txt'), 'utf8')).toBe('theirs\n');
  }
});
