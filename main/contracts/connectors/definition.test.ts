/*
 * Each case changes a small valid definition in one or two places and compares the issues found
 * with a list of codes. The helper issues() builds the definition, parses it and reduces what
 * comes back to short words; the table gives the changes for the top level, the tool and the
 * operation. Since the codes are compared as one text, their order and number count too.
 */
import { expect, test } from 'vitest';
import { parseApiConnectorDefinition } from './definition.ts';

const origin = 'https://erp.example';
const text = { type: 'string', required: true };
const paging = { kind: 'next_link', nextLinkPointer: '/next', maxPages: 5 };

/**
 * Later spreads win. Operation changes are merged into the default operation, tool changes replace
 * whole tool fields, and top changes can replace even the list of tools.
 */
function issues(top: object, tool: object = {}, operation: object = {}): string[] {
  const tools = [
    {
      name: 'read',
      description: 'Reads.',
      parameters: {},
      readOnly: true,
      risk: 'low',
      operation: { kind: 'http_json', origin, method: 'GET', path: '/items', ...operation },
      ...tool,
    },
  ];
  const definition = { formatVersion: 1, origins: [origin], authentication: { kind: 'none' }, tools, ...top };
  const found = parseApiConnectorDefinition(definition).error?.issues ?? [];
  // Issues raised by the definition's own rules have the code "custom" and keep their message.
  // What Zod's built-in checks find becomes "structure", so the cases do not depend on Zod's
  // wording.
  return found.map(({ code, message }) => (code === 'custom' ? message : 'structure'));
}

/**
 * Keeps the first origin, because the default operation uses it and would otherwise fail as
 * undeclared.
 */
const also = (other: string) => ({ origins: [origin, other] });
const basic = { authentication: { kind: 'basic' } };
/**
 * "pagination" overrides single paging fields, and "more" adds other fields of the tool beside the
 * response.
 */
const paged = (pagination: object, more = {}) => ({
  response: { select: '/value', pagination: { ...paging, ...pagination } },
  ...more,
});
/**
 * Names two arguments that the tool does not declare, so the last case gets an issue for each of
 * them, besides those for "$top" and the absent page token.
 */
const keyOrder = { entitySetArgument: 'set', filterArgument: 'f', literals: 'value', pageSize: 5, keys: {} };

test.for<[string, object, object?, object?]>([
  ['', { headers: { 'X-Tenant': 'a' }, ...also('http://10.0.0.8') }],
  ['structure', { extra: 1 }],
  ['structure', { tools: [null] }],
  ['structure', {}, { description: '  ' }],
  ['invalid characters', { headers: { 'X-Tenant': 'a\r\nHost: b' } }],
  ['origin_not_canonical', also('https://erp.example/')],
  ['origin_not_allowed', also('https://127.0.0.1')],
  ['duplicate_origin', also(origin)],
  ['basic_requires_https', { ...basic, ...also('http://10.0.0.8') }],
  ['insecure_origin basic_requires_https', { ...basic, ...also('http://8.8.8.8') }],
  ['header_not_allowed header_not_allowed', { headers: { Accept: 'a', 'X-Api-Key': 'a' } }],
  ['header_not_allowed', { authentication: { kind: 'api_key', headerName: 'x-t' }, headers: { 'X-T': 'a' } }],
  ['origin_not_declared read_only_requires_get', {}, {}, { origin: 'https://other.example', method: 'POST' }],
  ['invalid_path invalid_path', {}, {}, { path: '//a/%2E./b' }],
  ['invalid_path_placeholder', {}, {}, { path: '/{a_b}' }],
  ['path_argument_must_be_required_string', {}, {}, { path: '/{constructor}' }],
  ['', {}, { parameters: { sessionId: text } }, { query: ['sessionId'] }],
  ['secret_like_name', {}, {}, { fixedQuery: { sessionId: 'a' } }],
  ['secret_like_name parameter_unused', {}, { parameters: { field_value: text } }],
  ['duplicate_query_name', {}, { parameters: { a: text } }, { query: ['a'], fixedQuery: { a: 'b' } }],
  ['query_argument_must_be_scalar', {}, { parameters: { a: { type: 'json' } } }, { query: ['a'] }],
  ['body_requires_post_put_or_patch body_argument_not_declared', {}, {}, { bodyArgument: 'a' }],
  ['invalid_range', {}, { parameters: { a: { type: 'integer', minimum: 2, maximum: 1 } } }, { query: ['a'] }],
  [
    'odata_metadata_invalid',
    {},
    { parameters: { a: text }, response: { odataMetadata: { entitySetArgument: 'a' } } },
  ],
  ['pagination_too_long', {}, paged({ maxPages: 11 })],
  ['', {}, paged({ maxPages: 11 }, { output: { kind: 'csv_file', maxRows: 5 } })],
  ['csv_output_requires_paged_read', {}, { output: { kind: 'csv_file', maxRows: 5 } }],
  [
    'page_token_not_string',
    {},
    paged({ pageTokenArgument: 'a' }, { parameters: { a: text } }),
    { query: ['a'] },
  ],
  [
    'key_order_entity_set_invalid key_order_filter_invalid key_order_query_conflict key_order_requires_page_token',
    {},
    paged({ keyOrder }),
    { fixedQuery: { $top: '1' } },
  ],
])('case %#: %s', ([expected, top, tool, operation]) => {
  expect(issues(top, tool, operation).join(' ')).toBe(expected);
});
