/*
 * Tests the parsers for dependency commands and reports with plain objects: well-formed ones come
 * back equal to what went in, and faulty ones throw a TypeError whose message names the fault. The
 * shared row still needs connecting, so the shared report is valid only with ready set to false.
 */
import { expect, test } from 'vitest';
import { parseDependencyCommand, parseDependencyReport } from './received-dependencies.ts';

const target = { kind: 'task', id: 't' };
const hash = 'a'.repeat(64);
const row = { kind: 'connector', id: 'mail', label: 'Mail', status: 'connect', tasks: ['Report'] };
const report = { target, hash, revision: 1, pending: true, ready: false, rows: [row] };

test('what a received item needs is checked, set up or located', () => {
  for (const command of [
    { target, action: 'check' },
    { target, action: 'install', expectedHash: hash },
    { target, action: 'locate', expectedHash: hash, workspaceId: 'w' },
  ]) {
    expect(parseDependencyCommand(command)).toEqual(command);
  }
  expect(parseDependencyReport(report)).toEqual(report);
});

// With no rows, every row counts as ready, so the report with an empty list is refused for saying
// that it is not.
test.each<[() => unknown, string]>([
  [() => parseDependencyCommand({ target, action: 'install' }), 'Invalid dependency action'],
  [() => parseDependencyCommand({ target, action: 'check', workspaceId: 'w' }), 'Invalid dependency action'],
  [() => parseDependencyCommand({ target, action: 'check', force: true }), 'Invalid dependency fields'],
  [() => parseDependencyReport({ ...report, ready: true }), 'Inconsistent dependency readiness'],
  [() => parseDependencyReport({ ...report, rows: [] }), 'Inconsistent dependency readiness'],
  [() => parseDependencyReport({ ...report, rows: [{ ...row, label: '' }] }), 'Invalid dependency text'],
])('a command or report is refused: %#', (read, message) => {
  expect(read).toThrow(new TypeError(message));
});
