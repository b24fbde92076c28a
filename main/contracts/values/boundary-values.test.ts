/*
 * Feeds single values to the schemas of several contracts and checks what they return or how they
 * refuse. Two tables drive the schema tests, one of accepted values and one of refused ones, and a
 * third covers time zone names. Add a case as a row; the test bodies need no change.
 */
import type { z } from 'zod';
import { expect, test } from 'vitest';
import { TaskIdSchema } from './identifiers.ts';
import { QuestionAnswerTextSchema } from '../chat/question-text.ts';
import { SkillIdSchema } from '../agents/skill-ids.ts';
import { absoluteUrl, StorageObjectKeySchema } from './text-forms.ts';
import { DateOnlySchema, isKnownTimeZone, UtcTimestampSchema } from './times.ts';
import { TemplateWorkspaceSchema } from '../workspaces/task-workspace.ts';

/**
 * The upper-case first group shows whether a schema changes the case of what it accepts.
 */
const uuid = '0190AAAA-bbbb-7ccc-8ddd-eeeeffff0001';
const workspace = { id: 'folder:1', label: ' Reports ', owner_id: uuid, device_id: uuid };

/**
 * The fourth entry is the expected output. Where it is left out, the default parameter below
 * expects the input back unchanged.
 */
const accepted: [string, z.ZodType, unknown, unknown?][] = [
  ['an upper-case UUID keeps its case', TaskIdSchema, uuid],
  ['29 February of a leap year', DateOnlySchema, '2028-02-29'],
  ['an answer keeps its outer spaces', QuestionAnswerTextSchema, ' yes '],
  ['a workspace label loses them', TemplateWorkspaceSchema, workspace, { ...workspace, label: 'Reports' }],
  ['a key of several segments', StorageObjectKeySchema, 'a/b..c/d.txt'],
  ['a skill of the Library', SkillIdSchema, `skill:${uuid}`],
  ['a skill of the product', SkillIdSchema, 'skill:spreadsheet'],
];
test.each(accepted)('accepted: %s', (_, schema, value, expected = value) => {
  expect(schema.parse(value)).toEqual(expected);
});

/**
 * The third entry is the exact message; without it any text will do. The name 'constructor' is one
 * that plain objects inherit, so a lookup that also sees inherited keys would wrongly find it.
 */
const refused: [z.ZodType, unknown, string?][] = [
  [TaskIdSchema, '00000000-0000-0000-0000-000000000000'],
  [TaskIdSchema, 'ffffffff-ffff-ffff-ffff-ffffffffffff'],
  [TaskIdSchema, `${uuid}\n`],
  [
    UtcTimestampSchema,
    '2026-01-02T03:04:05Z',
    'Expected a canonical UTC timestamp with millisecond precision.',
  ],
  [UtcTimestampSchema, '2026-13-02T03:04:05.000Z', 'Expected a valid canonical UTC timestamp.'],
  [UtcTimestampSchema, '2026-02-30T03:04:05.000Z', 'Expected a valid canonical UTC timestamp.'],
  [UtcTimestampSchema, '2026-01-02T24:00:00.000Z', 'Expected a valid canonical UTC timestamp.'],
  [DateOnlySchema, '2026-02-29', 'Expected a real calendar date.'],
  [QuestionAnswerTextSchema, '   ', 'A question answer must not be blank.'],
  [TemplateWorkspaceSchema, { ...workspace, label: '   ' }],
  [SkillIdSchema, 'skill:constructor'],
  [absoluteUrl(40), ' https://example.com'],
  [absoluteUrl(40), 'https://exam\nple.com'],
  [absoluteUrl(40), '/relative'],
  ...['/a', 'a//b', 'a/./b', '../a', 'a\\b', 'a/'].map((key): [z.ZodType, string, string] => [
    StorageObjectKeySchema,
    key,
    'Expected a normalized relative Storage object key.',
  ]),
];
test.each(refused)('refused: %#', (schema, value, message) => {
  const messages = schema.safeParse(value).error?.issues.map((issue) => issue.message);
  // The list must hold exactly one message, so a value refused for two reasons at once fails the
  // test.
  expect(messages).toEqual(message === undefined ? [expect.any(String)] : [message]);
});

// An empty name must give false, as must one that has the usual form but names no zone.
test.each([
  ['Europe/Lisbon', true],
  ['UTC', true],
  ['', false],
  ['Mars/Base', false],
])('time zone %j is known: %s', (name, known) => {
  expect(isKnownTimeZone(name)).toBe(known);
});
