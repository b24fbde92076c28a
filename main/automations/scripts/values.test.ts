/*
 * Checks what a script receives from a connector's answer: the tool's own data, with attachments
 * from separate text blocks merged in. The first test sends a file answer through
 * `withTemporaryDownloadNote` and expects the note to be gone; the table builds answers from texts
 * and optional structured data and compares the merged value.
 */
import { expect, test } from 'vitest';
import { withTemporaryDownloadNote } from '../../cloud-client/transfers.ts';
import { connectorScriptValue } from './values.ts';

test('a script gets a downloaded file as data, without the note that an agent gets with it', () => {
  const files = { files: [{ path: '/tmp/a.pdf', storage: 'session_temporary' }] };
  const answer = withTemporaryDownloadNote({ content: [{ type: 'text', text: JSON.stringify(files) }] });
  // Proves that the note was added as a second block; without it the next expectation would hold
  // trivially.
  expect(answer.content).toHaveLength(2);
  expect(connectorScriptValue(answer)).toEqual(files);
});

const PDF = { path: '/tmp/a.pdf' };
const CSV = { path: '/tmp/b.csv' };

test.each([
  { says: [{ count: 1 }, { attachments: [PDF] }], gives: { count: 1, attachments: [PDF] } },
  {
    says: ['Two pages.', { attachments: PDF }, { attachments: [CSV] }],
    gives: { text: 'Two pages.', attachments: [PDF, CSV] },
  },
  {
    says: [{ id: 7, attachments: ['a.pdf'] }, { attachments: PDF }],
    gives: { id: 7, attachments: ['a.pdf', PDF] },
  },
  { says: [{ attachments: PDF }], gives: { attachments: PDF } },
  {
    says: [{ count: 1 }, { attachments: PDF }],
    structured: { count: 1 },
    gives: { count: 1, attachments: [PDF] },
  },
  {
    says: [{ attachments: ['a.pdf'] }],
    structured: { attachments: ['a.pdf'] },
    gives: { attachments: ['a.pdf'] },
  },
  { says: ['{"id":1}', '{"id":2}'], gives: '{"id":1}\n{"id":2}' },
])('a tool that says $says gives a script $gives', ({ says, structured, gives }) => {
  // Strings go in as they are, so the row with `{"id":1}` and `{"id":2}` tests texts that are JSON
  // one by one but not once joined.
  const texts = says.map((said) => (typeof said === 'string' ? said : JSON.stringify(said)));
  const content = texts.map((text) => ({ type: 'text', text }));
  expect(connectorScriptValue({ content, ...(structured && { structuredContent: structured }) })).toEqual(
    gives,
  );
});
