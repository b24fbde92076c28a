/*
 * Checks the edges of several agent contracts: which tools a set of loaded toolsets shows, and
 * which usage events, memory names, browser operations and approval cards are accepted. Most cases
 * sit just inside or just outside a limit. The tables start from a small valid object and change a
 * field or two, so a failure points to that change.
 */
import { expect, test } from 'vitest';
import { ApprovalDisplaySchema, ApprovalPresentationSchema } from './approval-card.ts';
import { BrowserOperationSchema } from './browser.ts';
import { LibraryUsageEventSchema } from './library-usage.ts';
import { isMemoryFactName, isMemoryProjectId } from './memory-facts.ts';
import { LocalToolNameSchema } from './tool-names.ts';
import { toolsetOfTool, toolsetsShowTool, type ProductCapabilityId } from './toolsets.ts';

// Reading VBA needs the advanced toolset, while a pivot table is shown with either one. Invented
// names stay hidden even when their apparent toolset is loaded, and bash needs none.
test.each<[string, ProductCapabilityId[], boolean]>([
  ['xlsx_read_vba', ['ostrel.excel'], false],
  ['xlsx_read_vba', ['ostrel.excel-advanced'], true],
  ['xlsx_create_pivot_table', ['ostrel.excel'], true],
  ['xlsx_create_pivot_table', ['ostrel.excel-advanced'], true],
  ['xlsx_format_disk', ['ostrel.excel', 'ostrel.excel-advanced'], false],
  ['computer_click', ['ostrel.computer'], true],
  ['computer_click', [], false],
  ['computer_explode', ['ostrel.computer'], false],
  ['ostrel_people_search', ['ostrel.automations'], false],
  ['ostrel_people_search', ['ostrel.projects'], true],
  ['bash', [], true],
])('%s with %j loaded: %s', (name, loaded, shown) => {
  expect(toolsetsShowTool(name, new Set(loaded))).toBe(shown);
});

test('a tool belongs to one toolset, and every local tool has one name', () => {
  expect(['ostrel_templates_get', 'ostrel_automations_runs', 'xlsx_read_range'].map(toolsetOfTool)).toEqual([
    'ostrel.templates',
    'ostrel.automations',
    undefined,
  ]);
  const names = LocalToolNameSchema.options;
  expect(new Set(names).size).toBe(names.length);
  // The total is 125; a tool added or removed must be reflected in one of the summands.
  expect(names).toHaveLength(25 + 26 + 39 + 35);
});

const uuid = '10000000-0000-4000-8000-000000000000';
/**
 * Valid as it stands, which the first row below proves by changing nothing.
 */
const usage = {
  schemaVersion: 1,
  eventKind: 'library.usage',
  runtimeEventId: 'event-1',
  organizationId: uuid,
  userId: uuid,
  componentType: 'skill',
  eventType: 'activated',
  libraryBranchId: uuid,
  lineageRootId: uuid,
  branchRevision: 1,
  contentHash: 'a'.repeat(64),
  taskId: null,
  workflowId: null,
  containerNodeId: null,
  executionMode: null,
  managedConfigurationRevision: 1,
  effectivePolicyGroupIds: [],
  occurredAt: '2026-03-01T10:00:00.000Z',
};

// Each row overrides fields of usage; undefined as the second value means that no issue may arise.
test.each([
  [{}, undefined],
  [{ projectId: null }, undefined],
  [{ eventType: 'started' }, { path: ['eventType'], message: 'Skills emit only activated usage facts.' }],
  [{ runtimeEventId: `sk-${'a1b2'.repeat(5)}` }, { message: 'Usage event rejected credential_like_value.' }],
  [{ effectivePolicyGroupIds: Array(129).fill(uuid) }, { path: ['effectivePolicyGroupIds'] }],
])('a usage event with %j', (fields, issue) => {
  const issues = LibraryUsageEventSchema.safeParse({ ...usage, ...fields }).error?.issues ?? [];
  // Array lengths must agree in toMatchObject, so this also fails when a second, unexpected issue
  // appears.
  expect(issues).toMatchObject(issue ? [issue] : []);
});

test('names of facts and projects are names of files and folders', () => {
  expect(['a', 'a-b', 'a'.repeat(64)].every(isMemoryFactName)).toBe(true);
  // some with false means that not one of these names may pass, including the one of 65 characters
  // and the one with a line break at its end.
  expect(['A', 'a--b', '-a', 'a'.repeat(65), '../a', 'a\n'].some(isMemoryFactName)).toBe(false);
  // Project ids are looser than fact names: capitals and repeated hyphens pass, up to 64
  // characters in total.
  expect(isMemoryProjectId(`A${'-'.repeat(63)}`)).toBe(true);
  expect(['-a', 'a'.repeat(65), 'a/b', ''].some(isMemoryProjectId)).toBe(false);
});

const tab = { tabId: 'tab', ref: 'e1' };
// A download takes a URL or a reference but not both, and a select takes a value or a label but
// not both. The kind “constructor” is a property name that plain objects inherit, so it must not
// be mistaken for a known operation.
test.each([
  [{ kind: 'download', tabId: 'tab', url: 'https://example.com' }, undefined],
  [{ kind: 'download', ...tab, url: 'https://example.com' }, 'Choose a URL or a link reference.'],
  [{ kind: 'select', ...tab, value: '' }, undefined],
  [{ kind: 'select', ...tab, value: '', label: '' }, 'Choose an exact option value or label.'],
  [{ kind: 'upload', ...tab, attachmentHandleId: `attachment_${'a'.repeat(32)}` }, undefined],
  [{ kind: 'upload', ...tab, attachmentHandleId: `attachment_${'A'.repeat(32)}` }, ''],
  [{ kind: 'tabs', tabId: 'tab' }, ''],
  [{ kind: 'constructor' }, ''],
])('browser operation %j', (operation, message) => {
  const { error } = BrowserOperationSchema.safeParse(operation);
  if (message === undefined) expect(error).toBeUndefined();
  else expect(error?.issues[0]?.message).toContain(message);
});

test('an approval card is bounded after trimming', () => {
  // The title has 161 characters with its final space, so it fits the limit of 160 only if
  // trimming comes before the length check.
  const table = (columns: string[], row: string[]) => ({
    type: 'structured',
    title: `${'a'.repeat(160)} `,
    details: [{ type: 'table', group: null, label: 'Rows', columns, rows: [row] }],
    truncated: false,
  });
  const accepts = (value: unknown) => ApprovalPresentationSchema.safeParse(value).success;
  // Eight cells under a single column pass: row length is limited by itself and not compared with
  // the number of columns. Nine cells, or no column at all, fail below.
  expect(accepts(table(['a'], Array(8).fill('')))).toBe(true);
  expect([table([], []), table(['a'], Array(9).fill(''))].some(accepts)).toBe(false);
  expect(accepts({ type: 'shell', items: [], truncated: false })).toBe(false);
  const display = { category: 'connector', toolName: 'send' };
  // The dot is outside the characters allowed in a connector id.
  expect(ApprovalDisplaySchema.safeParse({ ...display, connectorId: 'a.b' }).success).toBe(false);
});
