/*
 * Shows the HTML of one message inside a shadow tree and loads its pictures through the runtime. A
 * layout effect builds the content whenever the HTML changes; after that, pictures from the mail
 * itself are fetched unasked, remote ones only on a click. Pictures that still wait are found by
 * their hidden attribute in the tree, not in React state, which holds just the progress of the
 * remote ones. Clicks on links are caught at the host and passed on.
 */
import { ImageOff } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type MouseEvent } from 'react';
import { INLINE_IMAGE_IDS } from '../../../../main/contracts/mail/images.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { LinkButton } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { useCall } from '../../mail-calendar/calls.ts';
import { useWebOpener } from '../../previews/web-opener.ts';
import { buildMail, exposeLinks } from '../html.ts';
import { keepReadable } from '../readable.ts';
import css from './reading.module.css';

/**
 * Room for four full batches per click, as one call takes at most INLINE_IMAGE_IDS addresses.
 */
const MAX_REMOTE_PICTURES = 4 * INLINE_IMAGE_IDS;
/** Colours that were chosen for a white page may be unreadable on any other. */
const HAS_COLORS = /<[^<>]*(?:color[:=]|bgcolor=)/;

/**
 * One sheet for all bodies, adopted by each shadow root. The rule for hidden needs !important,
 * since a display in a mail's inline style would otherwise reveal pictures that have no source
 * yet.
 */
const MAIL_STYLE = new CSSStyleSheet();
MAIL_STYLE.replaceSync(`
  [hidden] { display: none !important; }
  :host > :first-child { margin-top: 0; }
  p { margin: 0 0 10px; }
  a[href] { color: var(--accent); }
  img { max-width: 100%; object-fit: contain; }
  pre { white-space: pre-wrap; }
  blockquote { margin: 0 0 10px; padding-left: 12px; border-left: 2px solid var(--border); }
`);

interface HtmlBodyProps {
  readonly accountId: string;
  readonly messageId: string;
  readonly html: string;
  readonly onMailTo: (address: URL) => void;
}

/** In a shadow tree whose host clips it, a mail can neither restyle the page nor lie over it. */
export function HtmlBody({ accountId, messageId, html, onMailTo }: HtmlBodyProps) {
  const { t } = useTexts();
  const call = useCall();
  const webOpener = useWebOpener();
  const host = useRef<HTMLDivElement>(null);
  const [remote, setRemote] = useState<'none' | 'hidden' | 'loading' | 'failed'>('none');

  // An image leaves this list as soon as show unhides it, so a retry asks only for what is left.
  const waiting = (attribute: string) => [
    ...(host.current?.shadowRoot?.querySelectorAll<HTMLImageElement>(`img[${attribute}][hidden]`) ?? []),
  ];
  // A picture used several times in a mail is requested once; show then fills all its places.
  const sources = (attribute: string) => [
    ...new Set(waiting(attribute).map((image) => image.getAttribute(attribute))),
  ];
  const show = (attribute: string, source: string, dataUrl: string) => {
    // Compared in code and not in the selector, so quotes or brackets in a source need no
    // escaping.
    for (const image of waiting(attribute).filter((each) => each.getAttribute(attribute) === source))
      Object.assign(image, { src: dataUrl, hidden: false });
  };

  useLayoutEffect(() => {
    // An element accepts a shadow root only once, so a later HTML reuses the existing one and
    // replaces its children.
    const root = host.current?.shadowRoot ?? host.current?.attachShadow({ mode: 'open' });
    if (!root) return;
    const content = buildMail(html);
    exposeLinks(content);
    setRemote(content.querySelector('[data-remote-src]') ? 'hidden' : 'none');
    root.adoptedStyleSheets = [MAIL_STYLE];
    root.replaceChildren(content);
    // Has to come after the content and the sheet are in the root: computed colours exist only for
    // connected elements, and link colours come from the sheet.
    if (HAS_COLORS.test(html)) keepReadable(root);
  }, [html]);

  const loadInline = useEffectEvent(async () => {
    const contentIds = sources('data-cid').slice(0, INLINE_IMAGE_IDS);
    if (contentIds.length === 0) return;
    const outcome = await call('inlineImages', { accountId, messageId, contentIds });
    for (const { contentId, dataUrl } of outcome.ok ? outcome.value : [])
      show('data-cid', contentId, dataUrl);
  });
  // Runs after the layout effect, so the images it looks for are already in the tree.
  useEffect(() => void loadInline(), [html]);

  const loadRemote = async () => {
    if (remote === 'loading') return;
    setRemote('loading');
    const all = sources('data-remote-src').slice(0, MAX_REMOTE_PICTURES);
    // Batches go one after another, and a failed one does not stop the next. Whatever is still
    // waiting at the end decides between done and failed.
    for (let start = 0; start < all.length; start += INLINE_IMAGE_IDS) {
      const outcome = await call('remoteImages', { urls: all.slice(start, start + INLINE_IMAGE_IDS) });
      for (const { url, dataUrl } of outcome.ok ? outcome.value : []) show('data-remote-src', url, dataUrl);
    }
    const isComplete = waiting('data-remote-src').length === 0;
    // The line with the button disappears on success, so the focus moves to the mail instead of
    // getting lost, without scrolling.
    if (isComplete) host.current?.focus({ preventScroll: true });
    setRemote(isComplete ? 'none' : 'failed');
  };

  const follow = (event: MouseEvent) => {
    // Seen from outside, an event in a shadow tree has the host as its target. The composed path
    // still contains the link that was hit.
    const link = event.nativeEvent.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href) return;
    event.preventDefault();
    // Left and middle button follow the link; for others the default is prevented and nothing more
    // happens.
    if (event.button > 1) return;
    if (link.protocol === 'mailto:') onMailTo(new URL(link.href));
    else webOpener(link.href)?.();
  };

  return (
    <>
      <div
        ref={host}
        dir="auto"
        data-mail-body
        tabIndex={0}
        className={classes(css.body, css.html, HAS_COLORS.test(html) && css.paper)}
        onClick={follow}
        onAuxClick={follow}
      />
      {remote !== 'none' && (
        <p className={css.pictures}>
          <ImageOff size={14} strokeWidth={1.75} aria-hidden="true" />
          <span role="status">{t(remote === 'loading' ? 'common.loading' : `mail.pictures.${remote}`)}</span>
          <LinkButton onClick={() => void loadRemote()}>
            {t(remote === 'failed' ? 'common.retry' : 'mail.pictures.show')}
          </LinkButton>
        </p>
      )}
    </>
  );
}
