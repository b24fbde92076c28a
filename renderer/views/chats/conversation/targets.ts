/*
 * Builds the handlers that tell rendered Markdown what a link opens and which picture to load. A
 * link is tried as a place in the product, a settings section, a file of the chat and a file of
 * the commented task, and whatever matches none goes to the web opener.
 */
import { use, useMemo } from 'react';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import { useNavigation } from '../../../app/route.tsx';
import { SettingsDialogContext } from '../../../app/settings.tsx';
import { useRuntime } from '../../../data/context.tsx';
import type { MarkdownTargets } from '../../../parts/markdown/links.tsx';
import { productRoute, settingsSection } from '../../../rules/product-links.ts';
import { loadMarkdownImage } from '../../previews/images.ts';
import { useOpenPreview } from '../../previews/open.tsx';
import { isFileLink, isRelativeFileLink } from '../../previews/source.ts';
import { useWebOpener } from '../../previews/web-opener.ts';
import { useChats } from '../state/context.tsx';

/**
 * Where the links and pictures in a chat's messages lead. Away from its chat, as a comment on a task, a message shows
 * no pictures and reaches only the files of the task's folder.
 */
export function useChatTargets(
  sessionId: HarnessSessionId | null,
  commentedTaskId?: string,
): MarkdownTargets {
  const { desktop } = useRuntime();
  const { organizationId } = useChats().relay;
  const { go } = useNavigation();
  const { show: showSettings } = use(SettingsDialogContext);
  const webOpener = useWebOpener();
  const preview = useOpenPreview();
  // Keeps the same object between renders until one of the listed dependencies changes.
  return useMemo(
    () => ({
      // Returns the action instead of running it, so asking for a link's opener navigates nowhere.
      // The first match wins: with both ids given, a file link opens from the chat, not from the
      // task.
      opener(href) {
        const route = productRoute(href);
        if (route) return () => go(route);
        const section = settingsSection(href);
        if (section) return () => showSettings(section);
        if (sessionId !== null && isFileLink(href)) return () => preview({ kind: 'chat', sessionId, href });
        if (commentedTaskId !== undefined && isRelativeFileLink(href)) {
          return () => preview({ kind: 'task', taskId: commentedTaskId, href });
        }
        return webOpener(href);
      },
      // Without a chat there is no source to load from, and null stands for no picture.
      async loadImage(href) {
        if (sessionId === null) return null;
        return loadMarkdownImage(desktop, { organizationId, source: { kind: 'session', sessionId }, href });
      },
    }),
    [desktop, organizationId, sessionId, commentedTaskId, go, showSettings, preview, webOpener],
  );
}
