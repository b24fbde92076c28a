/*
 * Shows a Markdown file as a page and swaps it for the editor while editing or while a draft
 * exists. Drafts are kept by the file's source, so unfinished changes open the editor again by
 * themselves. Front matter is cut from the text and folded away above the page. Links, pictures
 * and embedded tables are resolved by a targets object, which reaches the rendered Markdown
 * through context.
 */
import { Pencil } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { ArtifactPreviewContent } from '../../../../main/contracts/ipc/artifact-preview.ts';
import {
  EMBEDDED_MEDIA_SCHEME,
  type EmbeddedMarkdownMedia,
} from '../../../../main/contracts/ipc/markdown-media.ts';
import { revealBidi } from '../../../../main/contracts/values/text.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { focusSoon } from '../../../parts/focus.ts';
import { Fold } from '../../../parts/fold.tsx';
import { MarkdownTargetsContext, type MarkdownTargets } from '../../../parts/markdown/links.tsx';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { useChats } from '../../chats/state/context.tsx';
import { DraftSchema } from '../draft.ts';
import { loadMarkdownImage, readImage } from '../images.ts';
import { Notice, Scroller } from '../parts.tsx';
import css from '../previews.module.css';
import { linkedSource, type FileSource } from '../source.ts';
import type { OpenFile } from '../use-file.ts';
import { useWebOpener } from '../web-opener.ts';
import { MarkdownEditor } from './markdown-editor.tsx';

/** Read as Markdown, it would be a rule and a large heading. */
const FRONT_MATTER = /^---\r?\n([\w-]+:[^]*?)\r?\n---(?:\r?\n|$)/;

interface MarkdownProps {
  readonly file: OpenFile;
  readonly content: Extract<ArtifactPreviewContent, { kind: 'text' }>;
  readonly source: FileSource;
  readonly onOpen: (source: FileSource) => void;
  readonly reload: () => void;
}

export default function MarkdownViewer(props: MarkdownProps) {
  const { t } = useTexts();
  const { file, content, source, reload } = props;
  const { text, revision, truncated } = content;
  // Called before the editor's early return, since React needs the same hooks in the same order on
  // every render.
  const targets = useDocumentTargets(props);
  // Keyed by where the file was met, since its handle does not outlive a restart.
  const key = `markdown:${JSON.stringify(source)}`;
  const { draft, setDraft, clearDraft, draftWarning } = useDraft(key, DraftSchema.nullable(), () => null);
  // Needed beside the draft, which is null until the first change: this opens the editor, and a
  // stored draft opens it after a remount, when this is false again.
  const [isEditing, setEditing] = useState(false);
  const editButton = useRef<HTMLButtonElement>(null);
  if (isEditing || draft) {
    // Both the draft and the flag have to go, or the editor would stay open. The reload fetches
    // the text as saved, and the button is looked up late because it is not mounted until the page
    // is back.
    const finish = () => {
      clearDraft();
      setEditing(false);
      reload();
      focusSoon(() => editButton.current);
    };
    return (
      <>
        <MarkdownEditor
          file={file}
          stored={content}
          draft={draft}
          onChange={setDraft}
          onStale={reload}
          onDone={finish}
        />
        {draftWarning && <div className={css.fault}>{draftWarning}</div>}
      </>
    );
  }
  // Without a match the head is empty and the whole text is rendered. For "---\ntitle: A\n---\nHi"
  // the head is 17 characters long, the folded part is "title: A" and the page shows "Hi". An
  // opening rule without a "key:" line right after it is left in the page.
  const [head = '', frontMatter] = FRONT_MATTER.exec(text) ?? [];
  return (
    <>
      {revision !== undefined && (
        <div className={css.tools}>
          <Button ref={editButton} small look="quiet" onClick={() => setEditing(true)}>
            <Pencil size={14} strokeWidth={1.75} aria-hidden="true" />
            {t('previews.edit.start')}
          </Button>
        </div>
      )}
      {truncated && <Notice>{t('previews.truncated')}</Notice>}
      <Scroller className={css.desk}>
        <div className={css.paper}>
          {frontMatter && (
            <div className={css.frontMatter}>
              <Fold folded label={t('previews.frontMatter')}>
                <pre>{revealBidi(frontMatter)}</pre>
              </Fold>
            </div>
          )}
          <MarkdownTargetsContext value={targets}>
            <Markdown text={text.trim() === '' ? t('previews.empty') : text.slice(head.length)} />
          </MarkdownTargetsContext>
        </div>
      </Scroller>
    </>
  );
}

/**
 * Builds the three answers the Markdown renderer asks for: what a link does, where a picture comes
 * from, and what stands in for embedded media. Their identity changes only with the values in the
 * dependency list.
 */
function useDocumentTargets({ file, content, source, onOpen }: MarkdownProps): MarkdownTargets {
  const { desktop } = useRuntime();
  const { organizationId } = useChats().relay;
  const webOpener = useWebOpener();
  const { attachmentHandleId } = file;
  // Each look at an unchanged file brings an equal list, which must not load its pictures again.
  const mediaJson = JSON.stringify(content.embeddedMedia ?? []);
  // The list is parsed from its JSON here, so the memo depends on a string, which compares by
  // content, and not on an array that is new at each look.
  return useMemo(() => {
    const media = JSON.parse(mediaJson) as readonly EmbeddedMarkdownMedia[];
    // The whole address must equal the scheme followed by the id; an address with anything added
    // finds nothing.
    const itemAt = (href: string) => media.find(({ id }) => href === EMBEDDED_MEDIA_SCHEME + id);
    return {
      opener(href) {
        // A link that leads to another file opens in the preview. Any other goes to the web
        // opener, which gives null when it is no web address.
        const linked = linkedSource(source, href);
        return linked ? () => onOpen(linked) : webOpener(href);
      },
      loadImage(href) {
        const item = itemAt(href);
        // A listed image is read by its own id. Other addresses are resolved with this document as
        // their source, by its attachment handle.
        if (item?.kind === 'image') return readImage(desktop.artifacts, item.id, item.mimeType);
        const from = { kind: 'document', attachmentHandleId } as const;
        return loadMarkdownImage(desktop, { organizationId, source: from, href });
      },
      embedded(href) {
        const item = itemAt(href);
        // Listed images are left to loadImage. A table is drawn, and any other address with the
        // scheme, including one whose id is not in the list, gets the note that it was left out.
        // Addresses without the scheme give null.
        const isShownHere = href.startsWith(EMBEDDED_MEDIA_SCHEME) && item?.kind !== 'image';
        return isShownHere ? <Embedded table={item?.kind === 'csv' ? item : undefined} /> : null;
      },
    };
  }, [desktop, organizationId, attachmentHandleId, mediaJson, source, onOpen, webOpener]);
}

/** Of spans, since it stands within a paragraph. */
function Embedded({
  table,
}: {
  readonly table: Extract<EmbeddedMarkdownMedia, { kind: 'csv' }> | undefined;
}) {
  const { t } = useTexts();
  if (!table) return <span className={css.omitted}>{t('previews.embeddedOmitted')}</span>;
  return (
    <>
      <span role="table" className={css.embedded}>
        {table.rows.map((cells, row) => (
          <span key={row} role="row">
            {cells.map((cell, column) => (
              <span key={column} role="cell">
                {cell}
              </span>
            ))}
          </span>
        ))}
      </span>
      {table.truncated && <span className={css.omitted}>{t('previews.embeddedTruncated')}</span>}
    </>
  );
}
