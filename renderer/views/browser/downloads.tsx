/*
 * Lists the downloads of the browser, with a state icon, name and size for each. `Downloads` sets
 * the order and the empty text; `DownloadRow` decides from the status and the attachment handle
 * what can be done with one.
 */
import { CircleAlert, CircleCheck, CircleX, Download, Hand } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { useShownPanel, useSidePanel } from '../../parts/side-panel.tsx';
import { fileSizeText } from '../../rules/files.ts';
import { useOpenPreview } from '../previews/open.tsx';
import css from './browser.module.css';
import type { BrowserDownload } from './state.ts';

/**
 * The keys are the status values, and `DownloadRow` looks its icon up without a fallback, so a new
 * status needs an entry here.
 */
const ICONS = {
  awaiting_approval: Hand,
  downloading: Download,
  completed: CircleCheck,
  failed: CircleAlert,
  cancelled: CircleX,
} as const;

/**
 * The entry that was added last comes first. `toReversed` makes a copy, so the list in the props
 * keeps its order. The section takes the focus itself, which lets the keyboard scroll it even when
 * no row has a button.
 */
export function Downloads({ downloads }: { readonly downloads: readonly BrowserDownload[] }) {
  const { t } = useTexts();
  return (
    <section aria-label={t('browser.downloads.title')} tabIndex={0} className={css.downloads}>
      {downloads.length === 0 ? (
        <p>{t('browser.downloads.none')}</p>
      ) : (
        <ul>
          {downloads.toReversed().map((download) => (
            <DownloadRow key={download.id} download={download} />
          ))}
        </ul>
      )}
    </section>
  );
}

function DownloadRow({ download }: { readonly download: BrowserDownload }) {
  const { t, region } = useTexts();
  const { close } = useSidePanel();
  // The button in a row that awaits approval only closes the panel, and it appears only while
  // `covers` is set. It does not approve anything by itself.
  const { covers } = useShownPanel();
  const preview = useOpenPreview('push');
  // Without a handle there is nothing to open, so the name stays plain text; with one it becomes a
  // link to the attachment preview.
  const { filename, status, receivedBytes, totalBytes, attachmentHandleId: handle } = download;
  const Icon = ICONS[status];
  // A running download shows what has arrived, every other status the full size. With 3 of 10 MB
  // received it shows 3 MB, and 10 MB once completed. A size of zero is left out.
  const bytes = status === 'downloading' ? receivedBytes : totalBytes;
  return (
    <li>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <strong title={filename}>
        {handle === undefined ? (
          filename
        ) : (
          <LinkButton onClick={() => preview({ kind: 'attachment', handle, name: filename })}>
            {filename}
          </LinkButton>
        )}
      </strong>
      <small>
        {t(`browser.downloads.status.${status}`)}
        {bytes > 0 && ` · ${fileSizeText(bytes, region)}`}
      </small>
      {status === 'awaiting_approval' && covers && (
        <Button small onClick={close}>
          {t('browser.downloads.answer')}
        </Button>
      )}
    </li>
  );
}
