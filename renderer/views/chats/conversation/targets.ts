import { useMemo } from 'react';
import type { DesktopApi } from '../../../../bridge/desktop-api.ts';
import type {
  HarnessSessionId,
  OpaqueAttachmentHandleId,
} from '../../../../main/contracts/harness/identifiers.ts';
import { MAX_ARTIFACT_PREVIEW_CHUNK_BYTES } from '../../../../main/contracts/ipc/limits.ts';
import { MAX_MARKDOWN_IMAGE_BYTES } from '../../../../main/contracts/ipc/markdown-media.ts';
import { useNavigation } from '../../../app/route.tsx';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { webAddress, type MarkdownTargets } from '../../../parts/markdown/links.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import { useChats } from '../state/context.tsx';
import { resultOf } from '../state/relay.ts';

const TASK_LINK = /^ostrel:task\/([\w-]{1,128})$/;

/** Where the links and pictures in a chat's messages lead. Away from its chat, a message shows no pictures. */
export function useChatTargets(sessionId: HarnessSessionId | null): MarkdownTargets {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { organizationId } = useChats().relay;
  const { go } = useNavigation();
  const toast = useToast();
  return useMemo(
    () => ({
      opener(href) {
        const taskId = TASK_LINK.exec(href)?.[1];
        if (taskId) return () => go({ view: 'tasks', taskId });
        const url = webAddress(href);
        if (!url) return null;
        return () =>
          void resultOf(desktop.files.openUrl({ url })).then(({ ok }) => {
            if (!ok) toast({ tone: 'warning', text: t('chats.linkFailed') });
          });
      },
      async loadImage(href) {
        if (sessionId === null) return null;
        const source = { kind: 'session', sessionId } as const;
        const found = await resultOf(desktop.files.resolveMarkdownImage({ organizationId, source, href }));
        const file = found.ok ? found.value[0] : undefined;
        return file ? readImage(desktop.artifacts, file.attachmentHandleId) : null;
      },
    }),
    [desktop, organizationId, sessionId, go, toast, t],
  );
}

async function readImage(
  artifacts: DesktopApi['artifacts'],
  handle: OpaqueAttachmentHandleId,
): Promise<Blob | null> {
  const prepared = await resultOf(artifacts.prepare(handle));
  if (!prepared.ok) return null;
  const { previewHandleId, content, byteSize, mimeType } = prepared.value;
  try {
    if (content.kind !== 'binary' || content.media !== 'image' || byteSize > MAX_MARKDOWN_IMAGE_BYTES)
      return null;
    const chunks: BlobPart[] = [];
    for (let offset = 0; offset < byteSize; offset += MAX_ARTIFACT_PREVIEW_CHUNK_BYTES) {
      const length = Math.min(MAX_ARTIFACT_PREVIEW_CHUNK_BYTES, byteSize - offset);
      const chunk = await resultOf(artifacts.read({ previewHandleId, offset, length }));
      if (!chunk.ok) return null;
      chunks.push(chunk.value.bytes);
    }
    return new Blob(chunks, { type: mimeType });
  } finally {
    void resultOf(artifacts.close(previewHandleId));
  }
}
