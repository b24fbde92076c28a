// Fixed texts that run in a preview's page. All but the application state run where the page's code cannot see them.
import { MAX_MEASURE } from '../../contracts/ipc/previews.ts';

/**
 * Counts UTF-16 units and holds for the DOM state and the application state separately. A longer
 * state is dropped whole, since JSON cut short would not parse. One control may save 4096
 * characters, so sixteen full ones reach 65,536 with their values alone, and the keys around them
 * push the state over the limit.
 */
const MAX_STATE_CHARS = 65_536;

/** Installs `__ostrelPreview`: measures, panning, and pausing of media. */
export const INSTALL_PREVIEW_PAGE_CONTROLS = `(() => {
  if (Object.hasOwn(globalThis, '__ostrelPreview')) return;
  const root = document.documentElement;
  const wrapper = () => document.getElementById('__artifact_size');
  const media = () => [...document.querySelectorAll('video, audio')];
  const pause = () => media().forEach((player) => player.pause());
  let pan = false, drag = null, dirty = true, wake = null;
  const changed = () => { dirty = true; wake?.(); };
  const hear = (type, listener) => document.addEventListener(type, listener, true);
  const withhold = (event) => { event.preventDefault(); event.stopImmediatePropagation(); };

  hear('pointerdown', (event) => {
    if (!pan || event.button !== 0) return;
    withhold(event);
    drag = event;
    root.setPointerCapture(event.pointerId);
  });
  hear('pointermove', (event) => {
    if (!drag) return;
    withhold(event);
    scrollBy({ left: drag.clientX - event.clientX, top: drag.clientY - event.clientY, behavior: 'instant' });
    drag = event;
  });
  hear('pointerup', (event) => { if (drag) withhold(event); drag = null; });
  hear('pointercancel', () => (drag = null));
  hear('click', (event) => pan && withhold(event));
  hear('visibilitychange', () => document.hidden && pause());

  for (const type of ['scroll', 'load', 'loadedmetadata', 'error']) hear(type, changed);
  addEventListener('resize', changed);
  document.fonts.addEventListener('loadingdone', changed);
  const sizes = new ResizeObserver(changed);
  for (const element of [root, document.body, wrapper()]) if (element) sizes.observe(element);
  new MutationObserver(changed).observe(root, { subtree: true, childList: true, characterData: true, attributes: true });
  // Refused by the page's policy, so no request was made. A font may have come in another form.
  let lacksParts = false, lacksFonts = false;
  new ReportingObserver((reports) => {
    for (const { body: { blockedURL, effectiveDirective: directive } } of reports) {
      if (!/^(?:http|ws)s?:/.test(blockedURL) || !directive.includes('-src')) continue;
      if (directive === 'font-src') lacksFonts = true;
      else lacksParts = true;
    }
    changed();
  }, { types: ['csp-violation'], buffered: true }).observe();
  const isIncomplete = () => lacksParts || (lacksFonts && [...document.fonts].some(({ status }) => status === 'error'));
  const style = document.createElement('style');
  style.textContent = '[data-ostrel-pan="true"], [data-ostrel-pan="true"] * { cursor: grab !important }';
  document.head?.append(style);

  const declaresPixels = (element, side) => {
    const styles = [element.style];
    for (const sheet of document.styleSheets) {
      try {
        for (const rule of sheet.cssRules) {
          if (rule.selectorText?.split(',').some((part) => part.trim() === '#__artifact_size')) styles.push(rule.style);
        }
      } catch {}
    }
    return styles.some((declared) => declared[side].endsWith('px'));
  };
  const clamp = (value) => (Number.isFinite(value) ? Math.max(0, Math.min(${MAX_MEASURE}, value)) : 0);
  const read = () => {
    const sized = wrapper();
    const box = sized?.getBoundingClientRect();
    const width = clamp(Math.max(root.scrollWidth, document.body?.scrollWidth ?? 0, box ? box.right + scrollX : 0));
    const hasWidth = width > 0 && sized && declaresPixels(sized, 'width');
    return {
      width,
      gutter: clamp(innerWidth - root.clientWidth),
      height: clamp(box?.height),
      left: clamp(scrollX),
      top: clamp(scrollY),
      mode: !hasWidth ? 'regular' : declaresPixels(sized, 'height') ? 'fixed' : 'long',
      ...(isIncomplete() && { incomplete: true }),
      ...(media().some(({ error }) => error?.code === 3) && { mediaIssue: 'preview-media-decode' }),
    };
  };
  globalThis.__ostrelPreview = {
    read,
    async next() {
      if (!dirty) await new Promise((resolve) => (wake = resolve));
      dirty = false;
      return read();
    },
    apply(view) {
      pan = view.pan;
      if (root.dataset.ostrelPan !== String(pan)) root.dataset.ostrelPan = pan;
      if (!view.visible) pause();
      if (view.resetScroll) scrollTo({ left: 0, top: 0, behavior: 'instant' });
    },
  };
})()`;

/**
 * Both the capture and the restore script begin with these helpers, so the two sides agree on what
 * they select, skip and compare. If one side cut text at another length than 256, an anchor with
 * longer text would no longer be found. The counts given to `first` bound the work on a very large
 * page. `isSecret` is applied on both sides: such a control is neither saved nor filled in.
 */
const STATE_TOOLS = `
  const first = (selector, count) => Array.prototype.slice.call(document.querySelectorAll(selector), 0, count);
  const isSecret = ({ type }) => ['password', 'file', 'hidden'].includes(type);
  const textOf = (element) => element.textContent.slice(0, 256);`;

/** Scroll positions and what the member changed in forms, as JSON. */
export const CAPTURE_PREVIEW_STATE = `(() => {${STATE_TOOLS}
  const isChanged = (control) => {
    if (control.tagName === 'DETAILS') return true;
    if (control.options) return [...control.options].some((option) => option.selected !== option.defaultSelected);
    return control.value !== control.defaultValue || control.checked !== control.defaultChecked;
  };
  const anchor = first('[id], h1, h2, h3, p, li', 2000).find((element) => {
    const { top, bottom } = element.getBoundingClientRect();
    // What stays in place while the page scrolls says nothing about the position.
    return bottom > 0 && top >= -100 && !isPinned(element);
  });
  function isPinned(element) {
    return element !== null && (/fixed|sticky/.test(getComputedStyle(element).position) || isPinned(element.parentElement));
  }
  return JSON.stringify({
    left: scrollX,
    top: scrollY,
    nested: first('[id]', 2000)
      .filter(({ scrollTop, scrollLeft }) => scrollTop !== 0 || scrollLeft !== 0)
      .slice(0, 128)
      .map(({ id, scrollTop: top, scrollLeft: left }) => ({ id, top, left })),
    controls: first(':is(details, input, textarea, select)[id]', 128)
      .filter((control) => !isSecret(control) && isChanged(control))
      .map(({ id, tagName: tag, type, value, checked, open }) => ({ id, tag, type, value: value?.slice(0, 4096), checked, open })),
    anchor: anchor && scrollY > 0
      ? { id: anchor.id, tag: anchor.tagName, text: textOf(anchor), offset: anchor.getBoundingClientRect().top }
      : null,
  });
})()`;

/**
 * Builds the script that puts back what CAPTURE_PREVIEW_STATE saved. Controls come first, because
 * an opened DETAILS changes the height of the page; then nested scrollers, and the window last. An
 * anchor keeps its distance from the top of the viewport: saved at offset 40 and now found at 1500
 * with scrollY 0, it gives 0 + 1500 - 40 = 1460. Without an anchor, or when it is not found, the
 * saved top is used. `restoreControls` is false when the page has restored a state of its own,
 * which would otherwise be overwritten.
 */
export function restorePreviewState(json: string, restoreControls: boolean): string {
  // The state is stringified a second time to become a quoted literal in the script, so quotes and
  // backslashes in it cannot end that literal. A control is set only if the element with its id
  // still has the same tag and type. Properties that a control lacks were undefined at capture and
  // vanished from the JSON, so Object.assign does not touch them. An anchor whose id is gone is
  // looked for by tag and the first 256 characters of its text, and the first match wins.
  return `(() => {${STATE_TOOLS}
  const { left, top, nested, controls, anchor } = JSON.parse(${JSON.stringify(json)});
  for (const { id, tag, type, ...saved } of ${restoreControls} ? controls : []) {
    const control = document.getElementById(id);
    if (control?.tagName === tag && control.type === type && !isSecret(control)) Object.assign(control, saved);
  }
  for (const { id, ...offsets } of nested) document.getElementById(id)?.scrollTo({ ...offsets, behavior: 'instant' });
  const found = anchor && (document.getElementById(anchor.id) ??
    first('h1, h2, h3, p, li', 2000).find((element) => element.tagName === anchor.tag && textOf(element) === anchor.text));
  scrollTo({ left, top: found ? scrollY + found.getBoundingClientRect().top - anchor.offset : top, behavior: 'instant' });
})()`;
}

/** Tells the page's own handlers, and throws when one of them fails. */
function dispatchToPage(event: string, stateJson: string): string {
  // Handlers and script share the one `detail` object: a capture handler puts its state there, a
  // restore handler reads it. dispatchEvent returns after every listener has run, so only a state
  // set synchronously is seen. It does not rethrow what a listener throws; the browser reports
  // that as an error event on the window, which is why a listener is added just for the dispatch.
  // The event name goes into the script unescaped, so callers must pass a fixed name without
  // quotes.
  return `(() => {
  const detail = { version: 1, state: JSON.parse(${JSON.stringify(stateJson)}), error: false };
  const failed = (report) => { detail.error = true; report.preventDefault(); };
  addEventListener('error', failed);
  document.dispatchEvent(new CustomEvent('${event}', { detail }));
  removeEventListener('error', failed);
  if (detail.error) throw new Error('A handler of the page failed.');
  return detail.state === null ? null : JSON.stringify(detail.state);
})()`;
}

/**
 * The state starts as null. A page with no handler leaves it so, the script returns null, and the
 * later restore then sets the controls from the DOM state instead. This must be evaluated in the
 * page's own world, where its handlers and the objects they set can be reached.
 */
export const CAPTURE_PREVIEW_APP_STATE = dispatchToPage('ostrel:preview-capture', 'null');

export function restorePreviewAppState(json: string): string {
  // `void` drops the state that the script would otherwise send back. A failing handler still
  // throws, which makes the host load the page again with its default view.
  return `void ${dispatchToPage('ostrel:preview-restore', json)}`;
}

/**
 * Checks what a page returned before it is kept. Null means that this half of the state is not
 * restored; the other half still can be.
 */
export function boundedPreviewState(value: unknown): string | null {
  // The length is tested before parsing, so an oversized text costs no parse. The null of a page
  // without application state also ends here.
  if (typeof value !== 'string' || value.length > MAX_STATE_CHARS) return null;
  try {
    // Parsing only proves the syntax. The text itself is returned, because the restore scripts
    // embed it and parse it again.
    JSON.parse(value);
    return value;
  } catch {
    return null;
  }
}
