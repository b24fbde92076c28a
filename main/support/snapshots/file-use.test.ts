/*
 * Checks how a shell command is judged to use one file: written, read, or unknown when a script it
 * runs could do either.
 */
import { expect, test } from 'vitest';
import { fileUse } from './file-use.ts';

test.for([
  ['written', 'echo a >> notes.md; npm test'],
  ['written', 'npm test 2>&1 | tee "docs/notes.md"'],
  ['written', 'cat notes.md && sed -Ei s/a/b/ notes.md'],
  ['written', 'cp draft.md ./notes.md'],
  ['written', 'make &> notes.md'],
  ['read', 'cat notes.md > copy.md; sleep 2'],
  ['read', 'cd docs && sed -n 1,9p notes.md | wc -l'],
  ['read', 'cp notes.md copy.md'],
  ['read', "grep '>' notes.md"],
  ['read', 'echo a > notes.md.bak'],
  ['unknown', 'cat notes.md; node format.js notes.md'],
  ['unknown', 'sh run.sh'],
] as const)('a file is %s by: %s', ([use, command]) => {
  expect(fileUse(command, 'notes.md')).toBe(use);
  // Repeats each case with a quoted name that holds a space, as in `cat "my notes" > copy.md`.
  expect(fileUse(command.replaceAll('notes.md', '"my notes"'), 'my notes')).toBe(use);
});
