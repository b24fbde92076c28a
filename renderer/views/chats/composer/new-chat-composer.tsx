import { Folder } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { PRIVATE_PROJECT_FOLDER } from '../../../../main/contracts/harness/workspaces.ts';
import { useAccount } from '../../../app/account.tsx';
import { useProjects } from '../../../app/current-project.ts';
import { useNavigation } from '../../../app/route.tsx';
import { useCell, useCellValue } from '../../../data/cell.ts';
import { useIsShown } from '../../../data/shown.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Select } from '../../../parts/menu.tsx';
import { useWorkInFolder } from '../commands.ts';
import { useChats, useOpenChat } from '../state/context.tsx';
import { refusalKey } from '../state/failures.ts';
import { hasFiles, type ReadyPrompt } from '../state/prompts.ts';
import { Composer } from './composer.tsx';

const PRIVATE = 'private';
const OTHER_FOLDER = 'other-folder';

/** Begins a chat with its first message, on Home and among the chats. */
export default function NewChatComposer({ autoFocus = false }: { readonly autoFocus?: boolean }) {
  const { t } = useTexts();
  const { newChat, workspaces } = useChats();
  const openChat = useOpenChat();
  const isShown = useIsShown();
  const input = useRef<HTMLTextAreaElement>(null);
  const [creating, setCreating] = useState(false);
  const failure = useCell(newChat.failure);
  const project = useCell(newChat.project);
  const workspaceId = useCell(newChat.workspace);
  const folder = useCellValue(workspaces.state, (folders) => folders.find(({ id }) => id === workspaceId));
  useEffect(() => void newChat.record.load(), [newChat]);
  // Also when "New chat" is chosen while the box is there already.
  const { route } = useNavigation();
  useEffect(() => {
    if (autoFocus) input.current?.focus();
  }, [autoFocus, route]);

  const begin = async (prompt: ReadyPrompt) => {
    setCreating(true);
    const begun = await newChat.begin(prompt);
    setCreating(false);
    // A message that had to wait does not call the member back from another page.
    if (begun.ok && isShown()) openChat(begun.value.id);
  };
  const refusal = failure && refusalKey(failure.code, hasFiles(failure.prompt), project !== null);
  return (
    <Composer
      record={newChat.record}
      input={input}
      autoFocus={autoFocus}
      placeholder={t('chats.composer.placeholder')}
      failure={
        refusal === 'chats.failures.folderGone' && folder
          ? t('chats.failures.folderUnreachable', { folder: folder.displayName })
          : refusal && t(refusal)
      }
      held={creating}
      resolveWorkspace={() => newChat.resolveWorkspace()}
      onSend={(prompt) => void begin(prompt)}
    >
      <PlaceChoice />
    </Composer>
  );
}

/** The project or folder that the chat begins in. The project chosen in the navigation does not decide it. */
function PlaceChoice() {
  const { t } = useTexts();
  const { newChat, workspaces } = useChats();
  const { userId } = useAccount();
  const workInFolder = useWorkInFolder();
  const { value: projects = [] } = useProjects();
  const workspaceId = useCell(newChat.workspace);
  const folders = useCell(workspaces.state);
  const project = useCell(newChat.project);
  const shared = projects.filter(({ kind }) => kind === 'shared');
  const places = new Map([[PRIVATE, t('chats.composer.privateFolder')]]);
  for (const { id, name } of shared) places.set(id, name);
  // Their projects stand here already. A colleague's may be a folder that only has the same name.
  const ownProjectFolders = shared.flatMap(({ createdBy, workspace }) =>
    workspace && createdBy === userId ? [workspace.label] : [],
  );
  const hidden = new Set([PRIVATE_PROJECT_FOLDER, ...ownProjectFolders]);
  // What was chosen elsewhere may not be in the list.
  if (project) places.set(project.id, project.name);
  for (const { id, displayName, availability = 'ready' } of folders) {
    const isOffered = availability === 'ready' && !hidden.has(displayName);
    if (isOffered || id === workspaceId) places.set(id, displayName);
  }
  places.set(OTHER_FOLDER, t('chats.workspace.add'));
  const choose = (value: string) => {
    newChat.failure.set(null);
    if (value === OTHER_FOLDER) return void workInFolder();
    const folder = folders.find(({ id }) => id === value);
    newChat.placeIn(
      folder?.id ?? null,
      shared.find(({ id }) => id === value),
    );
  };
  return (
    <Select<string>
      label={t('chats.composer.folder')}
      look="quiet"
      icon={<Folder size={14} strokeWidth={1.75} aria-hidden="true" />}
      value={project?.id ?? workspaceId ?? PRIVATE}
      options={[...places].map(([value, label]) => ({ value, label }))}
      onChange={choose}
    />
  );
}
