/*
 * Checks that a chat store recovers when pages of its SQLite file are overwritten. A helper fills
 * a file through one store and closes it; the tests then damage the file on disk and open it with
 * a new store, so recovery runs on opening or at the first read. Expected messages are built by
 * the same function that wrote them, so it must give equal results for equal arguments.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import type { EngineMessage } from '../../main/contracts/engine/parts.ts';
import { SqliteConnection } from '../../main/local-data/sqlite.ts';
import { findCostlyPages, overwritePage } from '../../main/local-data/testing/damage.ts';
import { testFolder } from '../../main/support/testing/folder.ts';
import { Store } from './store.ts';

const SESSIONS = ['parent', 'child', ...Array.from({ length: 20 }, (_, index) => `chat ${index}`)];

function message(sessionID: string, created: number): EngineMessage {
  const id = `${sessionID} message ${created}`;
  const ids = { id: `${id} part`, sessionID, messageID: id };
  // The third message gets 1,500 times 6, so 9,000 characters, which do not fit into one page of
  // 4,096 bytes. The others stay near 200 characters.
  const text = `${id} ${'words '.repeat(created === 3 ? 1_500 : 30)}`;
  const state = {
    status: 'completed' as const,
    input: {},
    title: '',
    output: text,
    metadata: { sessionID: 'child' },
    time: { start: 1, end: 2 },
  };
  // Names the child in the metadata of a tool call. Once the sessions table is lost, the link
  // between the two chats can still be found here.
  const opensChild = sessionID === 'parent' && created === 2;
  return {
    info: {
      id,
      sessionID,
      role: 'user',
      time: { created },
      agent: 'build',
      model: { providerID: 'provider', modelID: 'model' },
    },
    parts: [
      opensChild
        ? { ...ids, type: 'tool', callID: 'call', tool: 'subagent', state }
        : { ...ids, type: 'text', text },
    ],
  };
}

/** A file with chats in it, which nobody has open. */
function filled(): string {
  const file = path.join(testFolder(), 'engine.db');
  const store = new Store(file, '/home');
  for (const [index, id] of SESSIONS.entries()) {
    const parentID = id === 'child' ? 'parent' : undefined;
    store.saveSession({
      id,
      directory: '/work',
      parentID,
      title: id,
      time: { created: index, updated: index },
    });
    for (const created of [1, 2, 3]) {
      const { info, parts } = message(id, created);
      store.saveMessage(info);
      for (const part of parts) store.savePart(part);
    }
  }
  store.close();
  return file;
}

async function overwriteRootOf(table: string, file: string): Promise<void> {
  const connection = SqliteConnection.open(file);
  const root = connection.get('SELECT rootpage FROM sqlite_schema WHERE name = @table', { table })?.[
    'rootpage'
  ];
  // Closed first, so that the page is overwritten while nobody has the file open.
  connection.close();
  await overwritePage(file, Number(root), 4096);
}

test('with any page of its file overwritten, the chats open and have what the other pages hold', async () => {
  const file = filled();
  const openAndRead = async () => {
    const store = new Store(file, '/home');
    // Opening does not check the parts, so the messages of every chat have to be read to meet
    // damage there.
    for (const id of SESSIONS) store.messages(id);
    return store;
  };
  expect(await findCostlyPages(file, ['sessions', 'messages', 'parts'], openAndRead)).toEqual([]);
});

test('a chat whose own record is lost keeps its messages, and a subagent its parent', async () => {
  const file = filled();
  await overwriteRootOf('sessions', file);
  const store = new Store(file, '/home');
  expect(
    store
      .sessionPage('asc', 100)
      .map(({ id }) => id)
      .toSorted(),
  ).toEqual(SESSIONS.toSorted());
  // The chat was saved with `/work`. Finding `/home` shows that its record was built anew, while
  // the parent was found again.
  expect(store.session('child')).toMatchObject({ parentID: 'parent', directory: '/home' });
  expect(store.messages('chat 7')).toEqual([1, 2, 3].map((created) => message('chat 7', created)));
  store.close();
});

test('damage that shows only when a chat is read costs no call', async () => {
  const file = filled();
  await overwriteRootOf('parts', file);
  const store = new Store(file, '/home');
  expect(store.messages('chat 7')).toEqual([1, 2, 3].map((created) => message('chat 7', created)));
  store.close();
});
