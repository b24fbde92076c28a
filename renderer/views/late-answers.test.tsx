/*
 * Checks that a dialog closes itself once its work is done, but leaves onClose alone if it was
 * taken away before the answer came. Every dialog in the table runs through the same steps twice,
 * staying the first time and leaving the second. One promise, resolved by hand, holds the answer
 * back so that the test decides which happens first.
 */
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { NameDialog } from '../parts/name-dialog.tsx';
import { after, click, showPage, value } from '../testing/page.tsx';
import { Review } from './automations/review.tsx';
import { LinkFolderDialog } from './folders/link-dialog.tsx';
import { HandOver } from './people/handover.tsx';
import { ArchiveProject } from './projects/archive.tsx';
import { EditMap } from './projects/edit-map.tsx';
import DependencyDialog from './tasks/agent/dependency-dialog.tsx';
import { LoadTemplate } from './tasks/templates.tsx';

interface Answering {
  readonly onClose: () => void;
  /** The answer to what the dialog was asked to do. */
  readonly answer: () => Promise<null>;
}

const HASH = 'f'.repeat(64);
/**
 * The fixtures carry just a few fields and are cast to never, which fits any parameter type. A
 * dialog that starts to read another field gets undefined here, with no type error.
 */
const PROJECT = {
  id: 'p1',
  revision: 1,
  kind: 'shared',
  name: 'Autumn',
  members: [],
  counts: { openTasks: 0 },
} as never;
const LEAVING = { member: { id: 'jo', name: 'Jo' }, role: null } as never;
const MAP = { projectId: 'p1', projectRevision: 1, savedFamilyIds: [], workflows: [] } as never;
const AUTOMATION = {
  id: 'a1',
  title: 'Stock check',
  schedule: { kind: 'after_meeting' },
  nextRunAt: null,
  approval: { state: 'pending', fingerprint: HASH },
} as never;
const FOLDER = { label: 'Autumn files', sharedId: 'f1' };
/**
 * The id equals the sharedId of FOLDER, so the search finds the very folder that is to be linked.
 */
const FOUND = { status: 'ok', reason: null, workspaces: [{ id: 'f1', workspaceHandleId: null }] };
const NEEDS = { hash: HASH, rows: [], pending: false };

// Each row gives a name for the test title, the label of the button to click and a function that
// builds the dialog. Loading a template and giving a name get the pending answer through their
// props; the others reach it through the stubbed runtime calls.
test.each<[name: string, action: string, dialog: (props: Answering) => ReactNode]>([
  [
    'handing over',
    'Remove Jo',
    ({ onClose }) => <HandOver project={PROJECT} leaving={LEAVING} onClose={onClose} />,
  ],
  [
    'archiving a project',
    'Archive the project',
    ({ onClose }) => <ArchiveProject project={PROJECT} onDone={() => undefined} onClose={onClose} />,
  ],
  [
    'approving an automation',
    'Approve',
    ({ onClose }) => <Review automation={AUTOMATION} onClose={onClose} />,
  ],
  ['editing the map', 'Save', ({ onClose }) => <EditMap map={MAP} onClose={onClose} />],
  [
    'loading a template',
    'Load a template',
    ({ answer, onClose }) => (
      <LoadTemplate task={{} as never} steps={{ run: answer } as never} onClose={onClose} />
    ),
  ],
  [
    'setting up what a task needs',
    'Set up',
    ({ onClose }) => <DependencyDialog target={{ kind: 'workflow', id: 'w1' }} onClose={onClose} />,
  ],
  [
    'linking a folder',
    'Use this folder',
    ({ onClose }) => (
      <LinkFolderDialog folder={FOLDER} isCopied={false} onLinked={() => undefined} onClose={onClose} />
    ),
  ],
  [
    'giving something a name',
    'Save',
    ({ answer, onClose }) => (
      <NameDialog title="" label="Name" name="Lot" maxLength={9} onSave={answer} onClose={onClose} />
    ),
  ],
])('the dialog for %s closes when that is done, and no other one', async (_name, action, dialog) => {
  for (const hasLeft of [false, true]) {
    // Made anew in each round, since a promise that has been resolved cannot be held back again.
    const late = Promise.withResolvers<null>();
    const answer = () => late.promise;
    const onClose = vi.fn();
    // What a dialog reads before its button can be used is answered at once. Only the call that
    // the click sets off waits: 'install' among the dependency actions, and whatever is not
    // 'search' among the folder commands.
    const { show } = await showPage(dialog({ answer, onClose }), {
      'projects.handoverPreview': () => value({ tasks: [], automations: [] }),
      'projects.archivePreview': () => value({ templates: [] }),
      'automations.review': () => value({}),
      'tasks.templates': () => value([{ branchId: 't1', title: 'Letter' }]),
      'projects.execute': () => late.promise.then(value),
      'projects.buildList.set': () => late.promise.then(value),
      'automations.decide': () => late.promise.then(value),
      'dependencies.execute': ({ action }: { action: string }) =>
        action === 'install'
          ? late.promise.then(() => value({ ...NEEDS, ready: true }))
          : value({ ...NEEDS, ready: false }),
      'sharedWorkspaces.execute': ({ kind }: { kind: string }) =>
        kind === 'search' ? value(FOUND) : late.promise.then(() => value(FOUND)),
    });
    // The order matters: the click starts the work, the page is emptied while it is pending, and
    // only then does the answer arrive. Leaving before the click would leave nothing to answer.
    await click(action);
    if (hasLeft) await show(null);
    await after(() => late.resolve(null));
    // An onClose after leaving could close another dialog that the parent has opened since.
    expect(onClose).toHaveBeenCalledTimes(hasLeft ? 0 : 1);
    // Clears the page so that the next round finds a single dialog.
    await show(null);
  }
});
