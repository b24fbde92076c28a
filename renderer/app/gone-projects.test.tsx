/*
 * Takes a project out of the list under a mounted page, and checks both the notice and the place
 * where typed text ends up. The cases cross who archived the project with whether something was
 * typed in it. The notice about the project is for a colleague's doing only, while the one about
 * moved text appears in either case.
 */
import { expect, test } from 'vitest';
import { click, showPage, value } from '../testing/page.tsx';
import { ChatClient } from '../views/chats/state/chat-client.ts';
import { editDraft } from '../views/chats/state/prompts.ts';
import { ORGANIZATION, TestRuntime } from '../views/chats/testing/runtime.ts';
import { useProjectCommand } from '../views/projects/commands.ts';
import { useCurrentProject } from './current-project.ts';
import { useGoneProjects } from './gone-projects.ts';
import { NavigationProvider, useNavigation } from './route.tsx';

const GONE = '“Autumn” was archived, or you are no longer in it.';
const MOVED = 'Your text is now in a new chat.';

function Page({ chats }: { readonly chats: ChatClient }) {
  useGoneProjects(chats);
  const { reload } = useCurrentProject();
  const run = useProjectCommand();
  const archive = () => run({ kind: 'archive', projectId: 'p1', expectedRevision: 1, templates: null });
  return (
    <>
      <button onClick={reload}>Look again</button>
      <button onClick={() => void archive()}>Archive</button>
      <output>{useNavigation().route.view}</output>
    </>
  );
}

test.each([
  ['a colleague archives', 'Look again', '', GONE],
  ['a colleague archives while the member writes', 'Look again', 'Which lots', `${GONE} ${MOVED}`],
  ['the member archives', 'Archive', '', undefined],
  ['the member archives with a question begun', 'Archive', 'Which lots', MOVED],
])('a project that %s is told of once, and nothing typed is lost', async (_case, button, typed, told) => {
  const runtime = new TestRuntime();
  const chats = new ChatClient(runtime.desktop, runtime.cloud, ORGANIZATION);
  // A box from a second client plays the one in the project, apart from the new chat that is to
  // take its text.
  const line = new ChatClient(runtime.desktop, runtime.cloud, ORGANIZATION).newChat.record;
  editDraft(line, (draft) => ({ ...draft, text: typed }));
  editDraft(chats.newChat.record, (draft) => ({ ...draft, text: 'Begun before' }));
  // Registered under the project, where `useGoneProjects` looks for boxes to move.
  chats.boxesByProject.set('p1', new Set([line]));
  let projects = [
    { id: 'p1', kind: 'shared', name: 'Autumn' },
    { id: 'p2', kind: 'shared', name: 'Winter' },
  ];
  await showPage(
    <NavigationProvider>
      <Page chats={chats} />
    </NavigationProvider>,
    {
      'projects.list': () => value(projects),
      'preferences.load': () => value({ currentProject: 'p1' }),
      'projects.execute': () => value(null),
    },
  );
  // The page has already seen both projects; from here on a reading of the list holds only `p2`.
  projects = projects.slice(1);
  await click(button);
  // With no notice there is no paragraph, which gives the `undefined` expected for the member's
  // own archiving.
  expect(document.querySelector('[role=region] p')?.textContent).toBe(told);
  if (typed === '') return;
  await click('Open in Chats');
  expect(document.querySelector('output')?.textContent).toBe('chat');
  // The box is emptied, and its text goes before what the new chat held, with a blank line
  // between.
  expect([line, chats.newChat.record].map((record) => record.get().draft.text)).toEqual([
    '',
    'Which lots\n\nBegun before',
  ]);
});
