/*
 * Opens a template by its title as mara, cuts the network and then keeps one edit after another on
 * the device. Folder, title and backend, the last as JSON, come from the command line.
 */
import { exit, argv } from 'node:process';
import type { Backend } from '../../../standins/backend/main.ts';
import { signedInDesktop } from './desktop.ts';

// A desktop whose member has lost the network and keeps editing a template, until somebody ends the process.

const [, , folder = '', title = '', backend = '{}'] = argv;
const desktop = await signedInDesktop(JSON.parse(backend) as Backend, folder, 'mara');
const { items } = (await desktop.ask('library.list', { page: { cursor: null, limit: 50 } })).value;
const { id: branchId } = items.find((item: { title: string }) => item.title === title);
const base = (await desktop.ask('library.workflowTemplate.load', { branchId })).value;
const expectedScope = `${JSON.parse(backend).members[0].id}:${desktop.organizationId}`;
// Cut only now, because signing in and loading the template need the backend.
desktop.network.fetch = async () => {
  throw new TypeError('fetch failed');
};
for (let recoveryRevision = 0; ; recoveryRevision += 1) {
  // Each draft builds on the count before it, so count 0 keeps "Edit 1" and prints 1.
  const draft = { ...base, description: `Edit ${recoveryRevision + 1}` };
  const state = { base, draft, recoveryRevision };
  const kept = await desktop.ask('library.workflowTemplate.localSave', { state, expectedScope });
  if (!kept.ok) exit(1);
  // Printed after the draft was accepted, so a reader of the output knows which edit is kept.
  console.log(recoveryRevision + 1);
}
