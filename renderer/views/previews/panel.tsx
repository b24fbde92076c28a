/*
 * Shows one file in the side panel, under a toolbar for reloading it, handing it to another
 * program and finding it in its folder. The useFile hook turns the source into an open file or a
 * fault, and the content's kind then picks a viewer. File and fault can be set together: the last
 * good content stays on screen with a notice above it. Viewers get the reload and open-outside
 * callbacks where they need them, and links in a document go back up through onOpen.
 */
import { ClipboardCopy, ExternalLink, FolderOpen, RefreshCw } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { SidePanelControls } from '../../parts/side-panel.tsx';
import { Empty, Failure } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { isWordOrPowerPointFile } from '../../rules/files.ts';
import { resultOf } from '../chats/state/relay.ts';
import { useFileCommands } from '../files/commands.ts';
import { MissingTaskFile } from './missing-file.tsx';
import { Loading, Notice } from './parts.tsx';
import css from './previews.module.css';
import { sourceName, type FileSource } from './source.ts';
import { useFile, type OpenFile } from './use-file.ts';

/**
 * Each viewer is loaded when it is first rendered, so a text file does not pull in the spreadsheet
 * code. The Suspense boundary around Viewer shows the empty paper meanwhile.
 */
const CodeViewer = lazy(() => import('./viewers/code.tsx'));
const ImageViewer = lazy(() => import('./viewers/image.tsx'));
const IsolatedViewer = lazy(() => import('./viewers/isolated.tsx'));
const MarkdownViewer = lazy(() => import('./viewers/markdown.tsx'));
const SpreadsheetViewer = lazy(() => import('./viewers/spreadsheet.tsx'));

interface FilePreviewProps {
  readonly source: FileSource;
  /** A link in the file leads to another. */
  readonly onOpen: (source: FileSource) => void;
}

export default function FilePreview({ source, onOpen }: FilePreviewProps) {
  const { t } = useTexts();
  const { artifacts } = useRuntime().desktop;
  const toast = useToast();
  const { file, fault, reload } = useFile(source);
  const isOpen = file !== null;
  // Until the file is open its name is derived from the source, so the heading is filled during
  // loading and after a failure too.
  const name = isOpen ? file.displayName : sourceName(source);
  // The action is also the name of the method called on artifacts. The preview handle exists only
  // while a file is open, hence the early return, which success shares: a toast appears just for a
  // refusal.
  const handOver = async (action: 'openExternally' | 'revealInFolder') => {
    if (!isOpen || (await resultOf(artifacts[action](file.previewHandleId))).ok) return;
    const text = t(action === 'openExternally' ? 'previews.notOpened' : 'files.refusals.notShown');
    toast({ tone: 'critical', text });
  };
  // The fault's name is part of the text keys, so a new kind of fault needs its own title and text
  // under previews.
  const failure = fault && (
    <Failure title={t(`previews.${fault}.title`)} text={t(`previews.${fault}.text`)} onRetry={reload} />
  );
  const openOutside = () => void handOver('openExternally');
  // An open file wins over any fault, which then shrinks to the stale notice. Without a file, no
  // fault means that the first look is still under way. A missing task file goes through
  // MissingTaskFile, which shows the usual failure unless the whole folder is absent here.
  return (
    <>
      <div className={css.toolbar}>
        <h2 title={name}>{name}</h2>
        <IconButton small icon={RefreshCw} label={t('previews.reload')} onClick={reload} />
        <IconButton
          small
          icon={ExternalLink}
          label={t('files.openOutside')}
          off={!isOpen}
          onClick={openOutside}
        />
        <IconButton
          small
          icon={FolderOpen}
          label={t('files.reveal')}
          off={!isOpen}
          onClick={() => void handOver('revealInFolder')}
        />
        {source.kind === 'project' && <CopyPath {...source} />}
        <SidePanelControls />
      </div>
      {isOpen && fault && <Notice>{t('previews.stale', { reason: t(`previews.${fault}.title`) })}</Notice>}
      {isOpen ? (
        <Suspense fallback={<Loading />}>
          <Viewer file={file} source={source} onOpen={onOpen} reload={reload} openOutside={openOutside} />
        </Suspense>
      ) : fault === null ? (
        <Loading />
      ) : fault === 'missing' && source.kind === 'task' ? (
        <MissingTaskFile taskId={source.taskId} onChanged={reload}>
          {failure}
        </MissingTaskFile>
      ) : (
        failure
      )}
    </>
  );
}

/**
 * A component of its own because the commands hook needs a project id, which other sources lack,
 * and a hook cannot be called conditionally.
 */
function CopyPath({ projectId, path }: Extract<FileSource, { kind: 'project' }>) {
  const { t } = useTexts();
  const { copyPath } = useFileCommands(projectId);
  return <IconButton small icon={ClipboardCopy} label={t('files.copyPath')} onClick={() => copyPath(path)} />;
}

interface ViewerProps extends FilePreviewProps {
  readonly file: OpenFile;
  readonly reload: () => void;
  readonly openOutside: () => void;
}

function Viewer({ file, source, onOpen, reload, openOutside }: ViewerProps) {
  const { t } = useTexts();
  const { content } = file;
  const noPreview = (text: string) => (
    <Empty
      small
      title={t('previews.none.title')}
      text={text}
      action={<Button onClick={openOutside}>{t('files.openOutside')}</Button>}
    />
  );
  // Built before the kind is known, since it serves as the fallback of two viewers and as the
  // answer to invalid content.
  const unreadable = noPreview(t('previews.none.unreadable'));
  if (content.kind === 'spreadsheet') return <SpreadsheetViewer content={content} />;
  if (content.kind === 'text') {
    if (content.language !== 'markdown') return <CodeViewer name={file.displayName} content={content} />;
    return <MarkdownViewer file={file} content={content} source={source} onOpen={onOpen} reload={reload} />;
  }
  if (content.kind === 'binary') {
    if (content.media === 'image') return <ImageViewer file={file} fallback={unreadable} />;
    return <IsolatedViewer file={file} fallback={unreadable} />;
  }
  // For a kind other than unsupported the expression is false, which matches no case and ends in
  // the default.
  switch (content.kind === 'unsupported' && content.reasonCode) {
    // Reported as unsupported, yet still shown, in the isolated viewer; the text is what remains
    // if that viewer falls back.
    case 'html-requires-isolation':
      return <IsolatedViewer file={file} fallback={noPreview(t('previews.none.page'))} zoomable />;
    case 'invalid-content':
      return unreadable;
    case 'preview-too-large':
      return noPreview(t('previews.none.tooLarge'));
    default:
      return noPreview(t(isWordOrPowerPointFile(file) ? 'previews.none.office' : 'previews.none.otherKind'));
  }
}
