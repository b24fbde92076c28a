import { expect, test } from 'vitest';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { after, click, control, showPage, type, value } from '../../testing/page.tsx';
import ProjectSettings from './settings.tsx';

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
  const saving = Promise.withResolvers<void>();
  await showPage(<ProjectSettings />, {
    'projects.list': () => value([project]),
    'preferences.load': () => value({ currentProject: project.id }),
    'itemNotes.load': () => value({}),
    'itemNotes.save': () => value(null),
    async 'projects.execute'({ command }: { readonly command: Pick<ProjectView, 'name'> }) {
      await saving.promise;
      project = { ...project, name: command.name, brief: 'Theirs', revision: 3 };
      return value(project);
    },
  });
  await type('Name', 'Winter');
  await click('Save');
  await type('Name', 'Winter sale');
  await after(saving.resolve);
  expect([text('Name'), text('What the project is for')]).toEqual(['Winter sale', 'Theirs']);
});
