/*
 * Lays out the chat page: the list, the selected conversation or the box for a new chat, and the
 * header that fits them. The selection comes from the navigation state and the session from the
 * directory, while the route says whether a narrow window is at the list or at the conversation.
 * Effects keep these in step: they close the side panel when the chat changes, read the local chat
 * data and mark the conversation in the route while the window is wide. The way back leads to a
 * subagent's parent, to the view the member came from, or to the list.
 */
import { ArrowLeft, Plus } from 'lucide-react';
import { useEffect } from 'react';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useCellValue } from '../../data/cell.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { useShownPanel, useSidePanel } from '../../parts/side-panel.tsx';
import { Empty, SkeletonRows } from '../../parts/states.tsx';
import { chatOriginChip } from '../../rules/chats.ts';
import { BrowserToggle } from '../browser/entrances.tsx';
import { ChatMenu } from './chat-menu.tsx';
import css from './chats.module.css';
import NewChatComposer from './composer/new-chat-composer.tsx';
import { returnFocusToBox } from './focus.ts';
import { ChatList } from './list/chat-list.tsx';
import { OpenChat } from './open-chat.tsx';
import { useChats, useOpenChat } from './state/context.tsx';
import { useChatTitle } from './titles.ts';

export default function Chats() {
  const { t } = useTexts();
  const { route, go } = useNavigation();
  const chats = useChats();
  const openChat = useOpenChat();
  const selectedId = useCellValue(chats.navigation, ({ selectedSessionId }) => selectedSessionId);
  // Undefined when nothing is selected and also when the selected id is not in the directory. The
  // render tells the cases apart: a selected id during loading shows skeleton rows, anything else
  // the box for a new chat.
  const session = useCellValue(chats.directory.state, ({ sessions }) => sessions.get(selectedId ?? ''));
  const title = useChatTitle(session);
  // Only a subagent's chat leads back to its parent. Another session that has a parentSessionId
  // gets no such button.
  const parentId = session?.isSubagent ? session.parentSessionId : null;
  const loading = useCellValue(chats.directory.state, ({ status }) => status === 'loading');
  // A narrow window shows the list and the conversation as two steps.
  const narrow = useNarrow();
  // Wide: both are true. Narrow without route.conversation: only the list. Narrow with it: only
  // the chat. So at least one of the two is shown.
  const showsList = !narrow || !route.conversation;
  const showsChat = !narrow || !showsList;
  // An open panel takes the list's place in the columns, but showsList stays as it is, so the
  // title and the button for a new chat do not change with the panel.
  const hasPanel = useShownPanel().entry !== undefined;
  // The effect below returns this function as its cleanup instead of calling it. The panel
  // therefore closes when the selection or showsChat changes and when the page goes, but not when
  // the page first appears.
  const closePanel = useSidePanel().close;
  // What the panel shows belongs to one chat.
  useEffect(() => closePanel, [closePanel, selectedId, showsChat]);
  // The void keeps the effect from returning a promise, which React would not accept as a cleanup.
  useEffect(() => void chats.readLocal(), [chats]);
  // The conversation that a wide window shows stays when the window narrows.
  useEffect(() => {
    // The check for a missing conversation flag also ends the cycle: go changes the route, the
    // effect runs again and finds nothing left to do.
    if (!narrow && route.view === 'chat' && !route.conversation) go({ ...route, conversation: true });
  }, [narrow, route, go]);

  const { origin } = route;
  // Where the origin has no chip, the empty array leaves chip undefined and the button is left
  // out. In a narrow window the back arrow leads to the origin even then.
  const [chip] = chatOriginChip(route.view, origin?.view ?? null) ?? [];
  return (
    <ViewFrame
      title={showsList ? t('chats.title') : title}
      {...(!showsList && {
        onBack: parentId ? () => openChat(parentId) : () => go(origin ?? { view: 'chat' }),
      })}
      beside={
        !narrow &&
        session && (
          <>
            <p className={css.crumb} title={title}>
              {title}
            </p>
            {parentId && (
              <Button small onClick={() => openChat(parentId)}>
                <ArrowLeft size={14} strokeWidth={1.75} aria-hidden="true" />
                {t('common.back')}
              </Button>
            )}
            {origin && chip && (
              <Button small onClick={() => go(origin)}>
                <chip.icon size={14} strokeWidth={1.75} aria-hidden="true" />
                {t(chip.label)}
              </Button>
            )}
          </>
        )
      }
      actions={
        <>
          {showsChat && session?.lifecycle === 'active' && <BrowserToggle sessionId={session.id} />}
          {showsChat && session && <ChatMenu key={session.id} session={session} />}
          {showsList && (
            <Button small onClick={() => openChat(null)}>
              <Plus size={14} strokeWidth={2} aria-hidden="true" />
              {t('chats.newChat')}
            </Button>
          )}
        </>
      }
      strip={<OfflineNotice />}
    >
      <div className={css.columns}>
        {showsList && !hasPanel && <ChatList selectedId={session && chats.rootOf(session.id)} />}
        {showsChat && (
          <div className={css.chat} data-region tabIndex={-1} onFocus={returnFocusToBox}>
            {session ? (
              <OpenChat key={session.id} session={session} />
            ) : selectedId && loading ? (
              <SkeletonRows count={6} />
            ) : (
              <>
                <div className={css.welcome}>
                  <Empty title={t('chats.composer.placeholder')} text={t('chats.welcome')} />
                </div>
                <div className={css.foot} data-dock>
                  <NewChatComposer autoFocus />
                </div>
              </>
            )}
          </div>
        )}
      </div>
    </ViewFrame>
  );
}
