/*
 * Compares each list of projects with the one before, and acts on every project that has dropped
 * out. Its typed text goes to the new chat first, since the result decides which sentences the
 * notice holds.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { useToast } from '../parts/toasts.tsx';
import type { ChatClient } from '../views/chats/state/chat-client.ts';
import { useCurrentProject, useOwnDepartures } from './current-project.ts';
import { useNavigation } from './route.tsx';

/** Tells of a project that goes away under the member, and moves what they were writing there to a new chat. */
export function useGoneProjects(chats: Pick<ChatClient, 'boxesByProject' | 'newChat' | 'select'>): void {
  const { t } = useTexts();
  const toast = useToast();
  const { go } = useNavigation();
  const departures = useOwnDepartures();
  const { projects, project } = useCurrentProject();
  const before = useRef({ projects, project });

  const tell = useEffectEvent((id: string, name: string, wasCurrent: boolean) => {
    const boxes = [...(chats.boxesByProject.get(id) ?? [])];
    // `filter` visits every box, where `some` would stop at the first that moved and leave the
    // text of the others behind.
    const hasMoved = boxes.filter((box) => chats.newChat.takeOver(box)).length > 0;
    // Deleting also uses up the mark of the member's own departure. After such a departure with
    // text moved, only the sentence about the text remains.
    const isNews = !departures.delete(id) && (wasCurrent || hasMoved);
    if (!isNews && !hasMoved) return;
    const sentences = [isNews && t('projects.gone', { name }), hasMoved && t('projects.typedMoved')];
    const show = () => {
      chats.select(null);
      go({ view: 'chat', conversation: true });
    };
    toast({
      tone: 'warning',
      text: sentences.filter(Boolean).join(' '),
      ...(hasMoved && { action: { label: t('chats.area.open'), run: show } }),
    });
  });
  useEffect(() => {
    // The list is empty only while it cannot be read.
    if (projects.length === 0) return;
    // The name of a gone project, and whether it was current, can be read only from the list
    // before.
    const last = before.current;
    before.current = { projects, project };
    for (const { id, name } of last.projects) {
      if (!projects.some((one) => one.id === id)) tell(id, name, id === last.project?.id);
    }
  }, [projects, project]);
}
