/*
 * Keeps room in the window for a page or PDF that the runtime draws, and steers that view through
 * the previews bridge. The outer component chooses between the live view, the fallback and a crash
 * message, while the inner one owns a single session from mount to unmount. Measured bounds lead
 * to a run, a successful run counts as a load, and loads and later changes of bounds, zoom or pan
 * send the view's state. Snapshots come back the other way and report crashes, issues and the zoom
 * in use.
 */
import { Hand, Minus, Plus } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import type { PreviewSnapshot } from '../../../../main/contracts/ipc/preview-snapshot.ts';
import type { HtmlPreviewView } from '../../../../main/contracts/ipc/previews.ts';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button, IconButton } from '../../../parts/button.tsx';
import { Spinner } from '../../../parts/spinner.tsx';
import { Failure } from '../../../parts/states.tsx';
import { useViewBounds } from '../../../parts/view-bounds.ts';
import { resultOf } from '../../chats/state/relay.ts';
import { Notice } from '../parts.tsx';
import css from '../previews.module.css';
import type { OpenFile } from '../use-file.ts';

/**
 * Must stay in rising order, since the next smaller and larger steps are found by searching from
 * either end.
 */
const ZOOM_STEPS = [0.1, 0.25, 0.5, 0.67, 0.8, 1, 1.25, 1.5, 2, 3, 4];

interface IsolatedProps {
  readonly file: OpenFile;
  /** Shown when the file cannot be. */
  readonly fallback: ReactNode;
  /** A PDF's viewer has controls of its own. */
  readonly zoomable?: boolean;
}

/** A page or a PDF, which the runtime draws over the room that is kept for it here. */
export default function IsolatedViewer({ file, fallback, zoomable = false }: IsolatedProps) {
  const { t } = useTexts();
  // The ending is stored with the look it belongs to, so a newer look makes it stale without an
  // effect to reset it.
  const [ended, setEnded] = useState<{ readonly how: 'failed' | 'crashed'; readonly look: number }>();
  // The next look at the file is another try.
  if (ended?.look !== file.look) {
    return <LiveView file={file} zoomable={zoomable} onEnd={(how) => setEnded({ how, look: file.look })} />;
  }
  if (ended.how === 'failed') return fallback;
  const retry = () => {
    // Focus moves before the failure message is removed, because a focused element that leaves the
    // page loses its focus to the body.
    document.activeElement?.closest('aside')?.focus();
    setEnded(undefined);
  };
  return <Failure title={t('previews.page.crashed')} onRetry={retry} />;
}

interface LiveViewProps {
  readonly file: OpenFile;
  readonly zoomable: boolean;
  readonly onEnd: (how: 'failed' | 'crashed') => void;
}

function LiveView({ file: { attachmentHandleId: previewId, look }, zoomable, onEnd }: LiveViewProps) {
  const { t, region } = useTexts();
  const { previews } = useRuntime().desktop;
  // Made once per mount. A retry after a crash mounts a new view and so gets a new id, which late
  // snapshots of the old session do not match.
  const [previewSessionId] = useState(() => crypto.randomUUID());
  // State instead of a ref, so that the button's arrival renders again and its bounds can be
  // measured.
  const [room, setRoom] = useState<HTMLElement | null>(null);
  const bounds = useViewBounds(room);
  const [snapshot, setSnapshot] = useState<PreviewSnapshot>();
  const [loads, setLoads] = useState(0);
  const [zoom, setZoom] = useState<HtmlPreviewView['zoom']>('fit');
  const [pan, setPan] = useState(false);
  const sequence = useRef(0);

  const end = useEffectEvent(onEnd);
  // As an effect event it reads the latest room and onEnd without a new subscription. The focus
  // return hands the keyboard back to the button that stands for the page.
  const hear = useEffectEvent((next: PreviewSnapshot) => {
    if (next.previewSessionId !== previewSessionId) return;
    setSnapshot(next);
    if (next.phase === 'crashed') onEnd('crashed');
    if (next.reasonCode === 'preview-focus-return') room?.focus();
  });
  // Declared before the effect that runs the page, so the listener is in place before the first
  // run is asked for. On the way out it stops listening before it closes the session.
  useEffect(() => {
    const unsubscribe = previews.onChanged((next) => hear(next));
    return () => {
      unsubscribe();
      void resultOf(previews.close(previewSessionId));
    };
  }, [previews, previewSessionId]);

  const run = useEffectEvent(
    async () => bounds && resultOf(previews.run({ previewId, bounds, previewSessionId })),
  );
  // The run depends on whether there are bounds, not on their values. Resizing therefore sends a
  // new view without loading the page again.
  const hasRoom = bounds !== null;
  useEffect(() => {
    let isLatest = true;
    void run().then((result) => {
      if (!isLatest || !result) return;
      // A count and not a flag: a second successful run changes it from 1 to 2, which makes the
      // effect below send the view again for the reloaded page.
      if (result.ok) setLoads((count) => count + 1);
      else end('failed');
    });
    return () => void (isLatest = false);
  }, [previewId, look, hasRoom]);

  // Does nothing until there are bounds and a finished load. The number rises with each view sent,
  // and focus is asked for by a click on the room, not by the automatic updates.
  const show = (focus: boolean) => {
    if (!bounds || loads === 0) return;
    const view = { sequence: ++sequence.current, visible: true, zoom, pan, resetScroll: false, focus };
    void resultOf(previews.setView({ previewSessionId, bounds, view }));
  };
  const showAgain = useEffectEvent(() => show(false));
  useEffect(() => showAgain(), [bounds, loads, zoom, pan]);

  // When fitted, the runtime reports the real factor; until it does, 1 stands in.
  const factor = zoom === 'fit' ? (snapshot?.zoomFactor ?? 1) : zoom;
  // The margin keeps a fitted factor close to a step from counting as beside it. At 0.673 the
  // smaller step is 0.5, not 0.67, and the larger is 0.8. At either end of the list the search
  // finds nothing and the button is off.
  const smaller = ZOOM_STEPS.findLast((step) => step < factor - 0.01);
  const larger = ZOOM_STEPS.find((step) => step > factor + 0.01);
  const issue = snapshot?.resourceIssue;
  return (
    <>
      {zoomable && (
        <div className={css.tools}>
          <IconButton
            small
            icon={Minus}
            label={t('previews.zoom.out')}
            off={!smaller}
            onClick={() => setZoom(smaller ?? zoom)}
          />
          <output aria-label={t('previews.zoom.level')} className={css.level}>
            {new Intl.NumberFormat(region, { style: 'percent' }).format(factor)}
          </output>
          <IconButton
            small
            icon={Plus}
            label={t('previews.zoom.in')}
            off={!larger}
            onClick={() => setZoom(larger ?? zoom)}
          />
          <Button small look="quiet" aria-pressed={zoom === 'fit'} onClick={() => setZoom('fit')}>
            {t('previews.zoom.fit')}
          </Button>
          <IconButton
            small
            icon={Hand}
            label={t('previews.zoom.pan')}
            aria-pressed={pan}
            onClick={() => setPan(!pan)}
          />
        </div>
      )}
      {snapshot?.phase === 'unresponsive' ? (
        <Notice>{t('previews.page.unresponsive')}</Notice>
      ) : (
        issue && (
          <Notice>
            {t(issue === 'preview-media-decode' ? 'previews.page.media' : 'previews.page.incomplete')}
          </Notice>
        )
      )}
      <div className={css.stage}>
        <button
          ref={setRoom}
          type="button"
          aria-label={t('previews.page.enter')}
          aria-busy={loads === 0}
          className={css.room}
          onClick={() => show(true)}
        >
          {loads === 0 && <Spinner />}
        </button>
      </div>
    </>
  );
}
