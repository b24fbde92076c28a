// Runs in a world of its own in every frame of an embedded page, and reports what a picture stream cannot carry.
import type { FromGuest } from './surface/messages.ts';

declare const fromGuest: (message: string) => void;

const report = (message: FromGuest) => fromGuest(JSON.stringify(message));

// A native drop-down opens outside the picture, and a blinking caret would send pictures for ever.
const STYLE = `select:not([multiple], [size]), ::picker(select) { appearance: base-select !important }
  * { caret-animation: manual !important }`;
const PICKER_TYPES = new Set(['date', 'datetime-local', 'month', 'week', 'time', 'color']);
const PICKER_BUTTON_WIDTH = 28;

function adoptStyle(): void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(STYLE);
  const adopt = (root: Document | ShadowRoot) => {
    if (!root.adoptedStyleSheets.includes(sheet)) root.adoptedStyleSheets.push(sheet);
  };
  adopt(document);
  // A shadow tree has styles of its own, and a page may have replaced the document's list.
  for (const type of ['pointerover', 'focusin']) {
    const adoptAtSelect = (event: Event) => {
      const [target] = event.composedPath();
      if (target instanceof HTMLSelectElement) adopt(target.getRootNode() as Document | ShadowRoot);
    };
    addEventListener(type, adoptAtSelect, true);
  }
}

function reportCursor(): void {
  let last = '';
  const look = (event: MouseEvent) => {
    const [target] = event.composedPath();
    if (!(target instanceof Element)) return;
    // The last entry is the keyword; pictures before it cannot be loaded by the window.
    const named = getComputedStyle(target).cursor.split(',').at(-1)!.trim();
    const cursor = named === 'auto' && target.matches(':read-write') ? 'text' : named;
    if (cursor !== last || event.type === 'mouseover') report({ kind: 'cursor', cursor });
    last = cursor;
  };
  addEventListener('mouseover', look, true);
  addEventListener('mousemove', look, true);
}

function reportCopies(): void {
  for (const type of ['copy', 'cut'] as const) {
    addEventListener(type, (event) => {
      const text = event.defaultPrevented
        ? event.clipboardData?.getData('text/plain')
        : String(getSelection());
      if (event.isTrusted && text) report({ kind: 'copy', text });
    });
  }
}

function relayPickers(): void {
  let field: HTMLInputElement | null = null;
  const open = (event: MouseEvent) => {
    const [target] = event.composedPath();
    if (!event.isTrusted || !(target instanceof HTMLInputElement) || !PICKER_TYPES.has(target.type)) return;
    const onButton = event.clientX > target.getBoundingClientRect().right - PICKER_BUTTON_WIDTH;
    if (target.disabled || target.readOnly || !(onButton || target.type === 'color')) return;
    event.preventDefault();
    field = target;
    const { type, value, min, max } = target;
    report({ kind: 'picker', picker: { type, value, min, max } });
  };
  addEventListener('click', open, true);
  Object.assign(globalThis, {
    setPicked(value: string) {
      if (field === null) return;
      field.value = value;
      for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
    },
  });
}

function watchTopDocument(): void {
  let last = '';
  const look = () => {
    if (document.title !== last) report({ kind: 'title', title: (last = document.title) });
  };
  addEventListener('DOMContentLoaded', () => {
    look();
    const changes = { subtree: true, childList: true, characterData: true };
    if (document.head) new MutationObserver(look).observe(document.head, changes);
  });
  // Addresses that make no request never reach the filter, and some would start a program on this computer.
  navigation.addEventListener('navigate', (event) => {
    const { sameDocument, url } = event.destination;
    if (!sameDocument && event.downloadRequest === null && !/^https?:/.test(url)) event.preventDefault();
  });
}

adoptStyle();
reportCursor();
reportCopies();
relayPickers();
if (window === window.top) watchTopDocument();
