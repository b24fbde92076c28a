import { expect, test } from 'vitest';
import { withTemporaryDownloadNote } from '../../cloud-client/transfers.ts';
import { connectorScriptValue } from './values.ts';

test('a script gets a downloaded file as data, without the note that an agent gets with it', () => {
  const files = { files: [{ path: '/tmp/a.pdf', storage: 'session_temporary' }] };
  const answer = withTemporaryDownloadNote({ content: [{ type: 'text', text: JSON.stringify(files) }] });
  expect(answer.content).toHaveLength(2);
  expect(connectorScriptValue(answer)).toEqual(files);
});
