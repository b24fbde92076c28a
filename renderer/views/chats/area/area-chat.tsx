/*
 * Keeps a chat at the lower edge of a view, folded to a line with a box until there is a
 * conversation to show. A first message goes through a NewChat, whose session is then remembered
 * for this place; later messages go to the outbox of that session. The height is shared state, but
 * it counts only once a session exists. What the view shows is attached as a note to whichever of
 * the two takes the next message. For a shared project, the folder is looked for when the box gets
 * the focus, and the chat is placed without the project if the folder is missing.
 */
import { ChevronDown, ChevronUp, FolderLock, Maximize2, MessagesSquare, Minimize2, Plus } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import type { ProjectView } from '../../../../main/contracts/product-api/projects/views.ts';
import { useNavigation } from '../../../app/route.tsx';
import { Cell, useCell, useCellValue } from '../../../data/cell.ts';
import { useRuntime } from '../../../data/context.tsx';
import { useKept } from '../../../data/kept.tsx';
import { settle } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button, IconButton } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { reducedMotionQuery } from '../../../rules/motion.ts';
import chatsCss from '../chats.module.css';
import { Composer } from '../composer/composer.tsx';
import { Note } from '../composer/notes.tsx';
import { returnFocusToBox } from '../focus.ts';
import { OpenChat } from '../open-chat.tsx';
import { useChats, useOpenChat, useWaitsByChat } from '../state/context.tsx';
import { itemChatOf } from '../state/directory.ts';
import { refusalKey } from '../state/failures.ts';
import { NewChat } from '../state/new-chat.ts';
import { hasFiles, type ReadyPrompt } from '../state/prompts.ts';
import { chatTitle } from '../titles.ts';
import css from './area-chat.module.css';
import { resizeAreaChat, useAreaChatHeight, type AreaChatHeight } from './height.ts';
import { viewNote, type Resource } from './resources.ts';

/**
 * Milliseconds, and a curve that starts fast and settles slowly.
 */
const SLIDE = { duration: 220, easing: 'cubic-bezier(.2,.8,.2,1)' };

interface AreaChatProps {
  readonly resources: readonly Resource[];
  /** Without one, the chat works in the member's Private folder. */
  readonly project?: ProjectView;
  /** The open item, which has a chat of its own. */
  readonly item?: Required<Pick<HarnessSession, 'title' | 'workflowRunId'>>;
}

/** A line at the lower edge of a view that opens into a chat about what the view shows. */
export function AreaChat(props: AreaChatProps) {
  const { view } = useNavigation().route;
  // Names the place that the draft and the session are kept under: the open item if there is one,
  // otherwise the view with its project. The empty array disappears in flat, so a view "board"
  // without a project gives "new-chat-board". As the key, it makes React start afresh at another
  // place, so no draft, ref or pending state carries over.
  const place = ['new-chat', props.item?.workflowRunId ?? [view, props.project?.id ?? []]].flat(2).join('-');
  return <ChatOfPlace key={place} place={place} {...props} />;
}

/**
 * Switches between two faces. The box shows while there is no session or the height is "line", and
 * the open chat shows otherwise.
 */
function ChatOfPlace({ place, resources, project, item }: AreaChatProps & { readonly place: string }) {
  const { t } = useTexts();
  const { view } = useNavigation().route;
  const chats = useChats();
  const openChat = useOpenChat();
  const heights = useAreaChatHeight();
  // The draft has the same name as the place, which ties the text in the box to the view and not
  // to a single rendering.
  const newChat = useKept(place, () => new NewChat(chats, { draftId: place, ...(item && { item }) }));
  // Kept apart from the NewChat, because the button for a new chat empties this and leaves the
  // other as it is.
  const begun = useKept(`${place}:session`, () => new Cell<HarnessSessionId | null>(null));
  const begunId = useCell(begun);
  // A chat that was begun here goes before the one that the directory has for the item. Until one
  // of them is found, messages go to the NewChat.
  const session = useCellValue(
    chats.directory.state,
    (state) => state.sessions.get(begunId ?? '') ?? (item && itemChatOf(state, item.workflowRunId)),
  );
  const isWaiting = useWaitsByChat().has(session?.id as HarnessSessionId);
  const wanted = useCell(heights);
  // Without a session there is nothing to unfold, whatever height is wanted.
  const height = session ? wanted : 'line';
  const panel = useSlide(height);
  const input = useRef<HTMLTextAreaElement>(null);
  const [creating, setCreating] = useState(false);
  const failure = useCell(newChat.failure);
  // The folder matters only before a chat begins. With a session, or a project that is not shared,
  // this is null and no folder is looked for.
  const shared = !session && project?.kind === 'shared' ? project : null;
  const folder = useProjectFolder(shared);

  useEffect(() => {
    void newChat.record.load();
    // The height is shared between places, so leaving folds it and the next view does not open
    // with a tall panel.
    return () => heights.set('line');
  }, [newChat, heights]);
  // The id and not the item is what the effect depends on, so an equal item in a new object causes
  // no second reading.
  const itemId = item?.workflowRunId;
  useEffect(() => {
    if (itemId !== undefined) void chats.directory.readItemChat(itemId);
  }, [chats, itemId]);
  const projectId = project?.id;
  useEffect(() => {
    if (projectId === undefined) return;
    const boxes = chats.boxesByProject.get(projectId) ?? new Set();
    // A Set, so registering the same draft again when the effect repeats adds nothing.
    chats.boxesByProject.set(projectId, boxes.add(newChat.record));
  }, [chats, projectId, newChat]);
  // The chat that had the focus goes when its first message is refused.
  useEffect(() => {
    // The page body has the focus when the focused element was removed. If the member has
    // meanwhile gone to another control, the focus stays there.
    if (failure && document.activeElement === document.body) input.current?.focus();
  }, [failure]);
  // Taken apart into two strings, since effects compare by identity: the note is attached again
  // when its words change and not at each render.
  const { label, text } = viewNote(view, resources);
  const sessionId = session?.id;
  useEffect(
    () => (sessionId ? chats.outbox(sessionId) : newChat).attachNote({ label, text }),
    [chats, newChat, sessionId, label, text],
  );

  const resize = (next: AreaChatHeight) => resizeAreaChat(heights, next);
  // Decided at the moment of use and not when the view opens, because the folder is looked for
  // later, when the box gets the focus.
  const inProject = () => newChat.placeIn(null, folder.isMissing ? null : shared);
  // With a session the message joins it at once. Otherwise a chat is begun, and isPrivate leaves
  // the project out even if its folder was found.
  const send = async (prompt: ReadyPrompt, isPrivate = false) => {
    if (session) {
      heights.set('half');
      return chats.outbox(session.id).submit(prompt);
    }
    // Holds the box until the answer is there, so that a second message cannot begin a second
    // chat.
    setCreating(true);
    if (isPrivate) newChat.placeIn(null);
    else inProject();
    const created = await newChat.begin(prompt);
    setCreating(false);
    // Nothing is unfolded after a refusal: the box stays, and the failure of the NewChat shows in
    // it.
    if (!created.ok) return;
    begun.set(created.value.id);
    heights.set('half');
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An Escape that something inside has already used, such as an open menu, must not fold the
    // chat as well.
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    // A message's dialog lies elsewhere in the page, but its events pass through here.
    if (!event.currentTarget.contains(event.target as Node)) return;
    event.preventDefault();
    resize('line');
  };
  // The text in the box belongs to the session if there is one, so folding the chat to a line
  // keeps what was being written to it.
  const record = session ? chats.outbox(session.id).record : newChat.record;
  const labels = resources.map((resource) => resource.label);

  return (
    <section
      ref={panel}
      aria-label={t('chats.area.label')}
      className={css[height]}
      data-area-chat
      data-region
      tabIndex={-1}
    >
      {session && height !== 'line' ? (
        <>
          <header className={css.head} onKeyDown={onKeyDown}>
            <h2>{chatTitle(session, t)}</h2>
            {!item && (
              <IconButton
                small
                icon={Plus}
                label={t('chats.newChat')}
                onClick={() => {
                  // Forgets which chat was begun here, so the box returns to the NewChat; the chat
                  // itself is not deleted. With an item the directory would find its chat again,
                  // which is why the button is missing there.
                  begun.set(null);
                  resize('line');
                }}
              />
            )}
            <IconButton
              small
              icon={MessagesSquare}
              label={t('chats.area.open')}
              onClick={() => openChat(session.id)}
            />
            <IconButton
              small
              icon={height === 'half' ? Maximize2 : Minimize2}
              label={t(height === 'half' ? 'chats.area.enlarge' : 'chats.area.shrink')}
              onClick={() => heights.set(height === 'half' ? 'full' : 'half')}
            />
            <IconButton small icon={ChevronDown} label={t('common.close')} onClick={() => resize('line')} />
          </header>
          <div className={classes(chatsCss.chat, css.chat)} onFocus={returnFocusToBox} onKeyDown={onKeyDown}>
            <OpenChat key={session.id} session={session} resources={labels} />
          </div>
        </>
      ) : (
        <div className={classes(css.box, isWaiting && css.waiting)} data-dock onFocus={folder.check}>
          {folder.isMissing && <Note icon={FolderLock} text={t('chats.area.worksInPrivate')} />}
          <Composer
            line
            record={record}
            input={input}
            autoFocus={false}
            placeholder={
              isWaiting
                ? t('chats.dock.label')
                : item
                  ? t('chats.resources.about', { title: item.title })
                  : t('chats.area.ask')
            }
            failure={failure && t(refusalKey(failure.code, hasFiles(failure.prompt), shared !== null))}
            held={creating}
            resources={labels}
            resolveWorkspace={() => {
              // The place is set first, so that the NewChat resolves its workspace for the project
              // as it stands now.
              inProject();
              return session ? Promise.resolve(session.workspaceHandleId) : newChat.resolveWorkspace();
            }}
            onSend={(prompt) => void send(prompt)}
            trailing={
              session && (
                <IconButton
                  small
                  icon={ChevronUp}
                  label={t('chats.area.show')}
                  onClick={() => resize('half')}
                />
              )
            }
          >
            {failure?.code === 'project-folder-missing' && (
              // The folder has gone since it was looked for.
              <Button
                small
                working={creating}
                onClick={() =>
                  void send(
                    { ...failure.prompt, text: record.get().draft.text.trim() || failure.prompt.text },
                    true,
                  )
                }
              >
                {t('chats.area.inPrivate')}
              </Button>
            )}
          </Composer>
        </div>
      )}
    </section>
  );
}

/**
 * Questions about a board need none of the project's files, so a missing folder need not keep a chat from beginning. It is
 * looked for only when the member is about to write: looking may start the download of a cloud folder.
 */
function useProjectFolder(project: ProjectView | null) {
  const { desktop } = useRuntime();
  // The id and not a yes or no, so an answer about one project says nothing about the next.
  // Without a project, undefined is compared with null and nothing counts as missing.
  const [missingId, setMissingId] = useState<string | null>(null);
  const check = ({ currentTarget, relatedTarget }: FocusEvent) => {
    // Focus that moves between controls of the box is no new visit. Coming from outside the page,
    // relatedTarget is null, which no element contains, so the folder is looked for.
    if (!project || currentTarget.contains(relatedTarget)) return;
    void settle(desktop.product['projects.files']({ projectId: project.id, path: [] })).then((listing) => {
      // A request that fails says nothing about the folder, and the last known answer stands.
      if (listing.ok) setMissingId(listing.value.available ? null : project.id);
    });
  };
  return { isMissing: project?.id === missingId, check };
}

/** The line's height comes from its content, from which no transition can start. */
function useSlide(height: AreaChatHeight) {
  const panel = useRef<HTMLElement>(null);
  const before = useRef<number | null>(null);
  // Runs after the new class has taken effect but before the paint, so the height that is read is
  // already the new one. The animation then plays from the height at the last change, for example
  // from 48px to 400px, without a flash of the end state.
  useLayoutEffect(() => {
    const [from, to] = [before.current, panel.current?.offsetHeight ?? null];
    // Noted before the early return, so that a change without an animation still gives the next
    // one its start.
    before.current = to;
    // The first rendering has nothing to start from, and folding to the line happens at once.
    if (from === null || height === 'line' || reducedMotionQuery().matches) return;
    panel.current?.animate({ height: [`${from}px`, `${to}px`] }, SLIDE);
  }, [height]);
  return panel;
}
