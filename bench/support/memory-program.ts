// Opens a local copy, reads lists as a member does, and prints the memory in MB that this process then holds.
import { readFileSync } from 'node:fs';
import process from 'node:process';
import { sessionFixture } from '../../main/cloud/testing/session-fixture.ts';
import { productApplication } from '../../main/product/testing/application.ts';
import { TestLocalData } from '../../main/product/testing/local-data.ts';
import { openCopy } from './local-copy.ts';

const session = sessionFixture({ minutesLeft: 60 });
await session.controller.restore();
const localData = new TestLocalData();
localData.access = openCopy(process.argv[2] ?? '');
localData.publish('fresh');
const product = productApplication(session, localData);
const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } } as const;
for (let round = 0; round < 20; round += 1) {
  for (const status of ['assigned', 'open', 'completed', 'alerts'] as const) {
    const result = await product.listTasks({ status, search: '', cursor: null, limit: 50, filters });
    if (!result.ok) throw new Error(result.message);
  }
}
globalThis.gc?.();
// The pages of the database's own file are the system's to take back.
const own = /^RssAnon:\s+(\d+)/m.exec(readFileSync('/proc/self/status', 'utf8'))?.[1];
console.log(Number(own) / 1024);
process.exit();
