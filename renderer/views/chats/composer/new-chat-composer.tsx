import { Folder } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { IpcErrorCode } from '../../../../main/contracts/ipc/envelope.ts';
import { useNavigation } from '../../../app/route.tsx';
import { useCell } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Select } from '../../../parts/menu.tsx';
import { useChats, useOpenChat } from '../state/context.tsx';
import { failureKey } from '../state/failures.ts';
import type { ReadyPrompt } from '../state/prompts.ts';
import { Composer } from './composer.tsx';

const PRIVATE = 'private';
const CHOSEN = 'chosen';

/** Begins a chat with its first message, on Home and among the chats. */
export default function NewChatComposer({ autoFocus = false }: { readonly autoFocus?: boolean }) {
  const { t } = useTexts();
  const { newChat, workspaces } = useChats();
  const openChat = useOpenChat();
  const input = useRef<HTMLTextAreaElement>(null);
  const [creating, setCreating] = useState(false);
  const [failure, setFailure] = useState<IpcErrorCode | null>(null);
  const workspaceId = useCell(newChat.workspace);
  const workspace = useCell(workspaces.state).find(({ id }) => id === workspaceId);
  const place = useCell(newChat.project)?.name ?? workspace?.displayName;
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
    setFailure(begun.ok ? null : begun.code);
    if (begun.ok) openChat(begun.value.id);
  };
  return (
    <Composer
      record={newChat.record}
      input={input}
      autoFocus={autoFocus}
      placeholder={t('chats.composer.placeholder')}
      failure={failure && t(failureKey(failure))}
      held={creating}
      resolveWorkspace={() => newChat.resolveWorkspace()}
      onSend={(prompt) => void begin(prompt)}
    >
      {place !== undefined && (
        <Select<string>
          label={t('chats.composer.folder')}
          look="quiet"
          icon={<Folder size={14} strokeWidth={1.75} aria-hidden="true" />}
          value={CHOSEN}
          options={[
            { value: CHOSEN, label: place },
            { value: PRIVATE, label: t('chats.composer.privateFolder') },
          ]}
          onChange={(value) => value === PRIVATE && newChat.placeIn(null)}
        />
      )}
    </Composer>
  );
}
