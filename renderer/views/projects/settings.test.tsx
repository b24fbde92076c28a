/*
 * Drives the settings page with handlers that answer its requests in place of the runtime. Where
 * timing matters, 'projects.execute' waits for a promise the test resolves itself, so that typing
 * or leaving can happen between a command and its answer.
 */
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { NavigationProvider, useNavigation } from '../../app/route.tsx';
import { after, click, control, showPage, type, value } from '../../testing/page.tsx';
import ProjectSettings from './settings.tsx';

/**
 * The role of manager makes the fields editable and brings up the buttons for saving and
 * archiving; the kind shared brings up the form itself.
 */
const PROJECT = {
  id: 'p1',
  kind: 'shared',
  role: 'manager',
  revision: 1,
  name: 'Autumn',
  icon: 'rocket',
  brief: 'Old',
  memoryEnabled: true,
  members: [],
} as unknown as ProjectView;

const text = (label: string) => control<HTMLInputElement>(label).value;

test('saving keeps what is typed meanwhile, and takes over what a colleague wrote in another field', async () => {
  let project = PROJECT;
  // Keeps the save open until the test has typed on.
  const saving = Promise.withResolvers<void>();
  await showPage(<ProjectSettings />, {
    'projects.list': () => value([project]),
    'preferences.load': () => value({ currentProject: project.id }),
    'itemNotes.load': () => value({}),
    'itemNotes.save': () => value(null),
    async 'projects.execute'({ command }: { readonly command: Pick<ProjectView, 'name'> }) {
      await saving.promise;
      // The revision goes from 1 to 3, as if a colleague's change of the brief had come in
      // between.
      project = { ...project, name: command.name, brief: 'Theirs', revision: 3 };
      return value(project);
    },
  });
  await type('Name', 'Winter');
  await click('Save');
  await type('Name', 'Winter sale');
  await after(saving.resolve);
  // The draft that was saved held 'Winter' and the current one holds 'Winter sale', so the name
  // stays in the draft. The brief was never in it and comes from the project.
  expect([text('Name'), text('What the project is for')]).toEqual(['Winter sale', 'Theirs']);
});

test('a second change builds on the first before the list of projects knows of that', async () => {
  // The list answers with revision 1 every time, so the 2 expected for the second save can only
  // come from the answer to the first.
  const seen: number[] = [];
  await showPage(<ProjectSettings />, {
    'projects.list': () => value([PROJECT]),
    'preferences.load': () => value({ currentProject: PROJECT.id }),
    'itemNotes.load': () => value({}),
    'itemNotes.save': () => value(null),
    'projects.execute'({ command }: { readonly command: { name: string; expectedRevision: number } }) {
      const { name, expectedRevision } = command;
      seen.push(expectedRevision);
      return value({ ...PROJECT, name, revision: expectedRevision + 1 });
    },
  });
  for (const name of ['Winter', 'Winter sale']) {
    await type('Name', name);
    await click('Save');
  }
  expect(seen).toEqual([1, 2]);
});

/**
 * Puts the view of the route into the page, where the test of archiving reads it.
 */
const CurrentView = () => <output>{useNavigation().route.view}</output>;

// The last column is the view expected in the end; 'home' is where the provider starts, so it
// means that nothing navigated.
test.each([
  ['leads from its settings to the others', true, 'projects'],
  ['leads nobody away who is elsewhere by then', false, 'home'],
])('a project that was archived %s', async (_case, stays, expected) => {
  const others = [{ ...PROJECT, id: 'p2' }];
  let projects = [{ ...PROJECT, counts: { openTasks: 0 } }, ...others];
  const archiving = Promise.withResolvers<void>();
  const page = (view: ReactNode) => (
    <NavigationProvider>
      {view}
      <CurrentView />
    </NavigationProvider>
  );
  const { show } = await showPage(page(<ProjectSettings />), {
    'projects.list': () => value(projects),
    'projects.archivePreview': () => value({ templates: [] }),
    'preferences.load': () => value({ currentProject: PROJECT.id }),
    async 'projects.execute'() {
      await archiving.promise;
      projects = others;
      return value(null);
    },
  });
  await click('Archive');
  await click('Archive the project');
  // Takes the settings off the page while the command is still waiting. The provider and
  // CurrentView stay, so a late move to the projects would show.
  if (!stays) await show(page(null));
  await after(archiving.resolve);
  expect(document.querySelector('output')?.textContent).toBe(expected);
});
