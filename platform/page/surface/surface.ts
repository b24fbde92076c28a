/*
 * Shows one view's pictures on a canvas and sends the member's input back through `#send`.
 * `receive` carries out the orders that come in, and `typed` takes the keyboard events caught at
 * the window and gives them to a pending copy, the open dialog or the view, in that order. An
 * unseen text field holds the focus for the canvas. Placing the surface reports the screen's
 * scale, and each picture handled is answered with `drawn`.
 */
import { GlowLayer } from './glow.ts';
import { forwardPointer, forwardTyping } from './input.ts';
import { labels } from './labels.ts';
import type { FromSurface, PickerRequest, SiteDialog, ToSurface } from './messages.ts';
import { drawSiteDialog, type OpenDialog } from './site-dialog.ts';
import { element, SURFACE_STYLE } from './style.ts';

// Standard in the browser, not yet in the compiler's library.
const Bytes = Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> };

/** Where one view shows in the window. It lies in a closed shadow tree, so the page cannot read its pictures. */
export class Surface {
  readonly host = element('div');
  readonly #root = this.host.attachShadow({ mode: 'closed' });
  readonly #canvas = element('canvas', { ariaHidden: 'true' });
  readonly #keys = element('textarea', { className: 'keys', ariaLabel: labels().page, spellcheck: false });
  readonly #picker = element('input', { className: 'picker', tabIndex: -1, ariaHidden: 'true' });
  readonly #glow = new GlowLayer();
  readonly #send: (message: FromSurface) => void;
  #dialog: OpenDialog | null = null;
  #drawing: Promise<void> = Promise.resolve();
  /**
   * No screen has the ratio 0, so the first `reportScale` sends `ready`.
   */
  #scale = 0;
  #copied: string | null = null;
  #focusedBefore: HTMLElement | null = null;

  constructor(send: (message: FromSurface) => void) {
    this.#send = send;
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(SURFACE_STYLE);
    this.#root.adoptedStyleSheets = [sheet];
    const ring = element('div', { className: 'ring' });
    // The ring must come after the text field, because the `~` in its style rule reaches only
    // later siblings.
    this.#root.append(this.#canvas, this.#keys, this.#picker, ring, this.#glow.element);
    forwardPointer(this.#canvas, send);
    this.#canvas.addEventListener('mousedown', ({ offsetX, offsetY }) => {
      // An input method's candidates and a picker open where these fields are.
      for (const { style } of [this.#keys, this.#picker]) style.inset = `${offsetY}px auto auto ${offsetX}px`;
      // Set before the focus moves, so the ring does not show after a click; `blur` takes the
      // class off again.
      this.#keys.classList.add('by-pointer');
      this.#keys.focus({ preventScroll: true });
    });
    this.#keys.style.inset = '0';
    this.#keys.addEventListener('focus', ({ relatedTarget }) => {
      // Moves between the surface's own fields are left out, so this stays the page's element that
      // had the focus before.
      if (relatedTarget instanceof HTMLElement && !this.#root.contains(relatedTarget)) {
        this.#focusedBefore = relatedTarget;
      }
    });
    this.#keys.addEventListener('blur', () => this.#keys.classList.remove('by-pointer'));
    this.#picker.addEventListener('change', () => send({ kind: 'picked', value: this.#picker.value }));
    document.body.append(this.host);
  }

  receive(message: ToSurface): void {
    switch (message.kind) {
      case 'place':
        return this.#place(message);
      case 'remove':
        // Must come before the removal: once the host has left the document it is no longer the
        // active element, and `#giveFocusBack` would do nothing.
        this.#giveFocusBack();
        return this.host.remove();
      case 'focus':
        return this.#keys.focus({ preventScroll: true });
      case 'blur':
        return this.#giveFocusBack();
      case 'picture':
        // Decoding is asynchronous, so each picture waits for the one before it; otherwise a small
        // late picture could be overtaken by a large early one.
        this.#drawing = this.#drawing.then(() => this.#draw(message.base64));
        return;
      case 'cursor':
        this.#canvas.style.cursor = message.cursor;
        return;
      case 'copy':
        return this.#copy(message.text);
      case 'picker':
        return this.#showPicker(message.picker);
      case 'dialog':
        return this.#showDialog(message.dialog);
      case 'glow':
        void this.#glow
          .update(message.glow)
          .then(() => this.#send({ kind: 'glow-settled', update: message.update }));
    }
  }

  /** A typing event that was meant for this surface and has been kept from the page. */
  typed(event: Event): void {
    // `#copied` is set only while `#copy` runs its command, which fires the copy event before it
    // returns. Asking for it first lets that copy work while a dialog is open, too.
    if (event instanceof ClipboardEvent && this.#copied !== null) {
      event.preventDefault();
      event.clipboardData?.setData('text/plain', this.#copied);
    } else if (this.#dialog) {
      if (event.type === 'keydown')
        this.#dialog.keyDown((event as KeyboardEvent).key, this.#root.activeElement);
    } else if (this.#root.activeElement === this.#keys) forwardTyping(event, this.#keys, this.#send);
  }

  reportScale(): void {
    if (this.#scale === devicePixelRatio) return;
    this.#scale = devicePixelRatio;
    this.#send({ kind: 'ready', scale: this.#scale });
  }

  #place({ bounds, bottomRadius }: Extract<ToSurface, { kind: 'place' }>): void {
    const size = { width: `${bounds.width}px`, height: `${bounds.height}px` };
    Object.assign(this.#canvas.style, size);
    Object.assign(this.host.style, size, {
      left: `${bounds.x}px`,
      top: `${bounds.y}px`,
      borderRadius: `0 0 ${bottomRadius}px ${bottomRadius}px`,
    });
    this.reportScale();
  }

  async #draw(base64: string): Promise<void> {
    // A picture that cannot be decoded is skipped; the next one replaces it anyway.
    const bitmap = await createImageBitmap(new Blob([Bytes.fromBase64(base64)])).catch(() => null);
    if (bitmap) {
      const { width, height } = bitmap;
      // Setting a canvas's width or height clears it even if the value stays the same, so this is
      // done only on a real change.
      if (this.#canvas.width !== width || this.#canvas.height !== height) {
        Object.assign(this.#canvas, { width, height });
      }
      this.#canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap);
    }
    this.#send({ kind: 'drawn' });
  }

  #giveFocusBack(): void {
    // Focus inside the shadow tree shows as the host from outside. If the focus is elsewhere by
    // now, it is left there.
    if (document.activeElement !== this.host) return;
    this.#keys.blur();
    this.#focusedBefore?.focus();
  }

  #copy(text: string): void {
    if (document.activeElement !== this.host) return;
    this.#copied = text;
    // The window's session denies the asynchronous clipboard.
    document.execCommand('copy');
    this.#copied = null;
  }

  #showPicker(request: PickerRequest): void {
    Object.assign(this.#picker, request);
    // `showPicker` throws without a recent action of the user, so then the field is only filled
    // in.
    if (navigator.userActivation.isActive) this.#picker.showPicker();
  }

  #showDialog(dialog: SiteDialog | null): void {
    // A page must not pull the keyboard away from what the member is writing elsewhere.
    const hasFocus = document.activeElement === this.host;
    this.#dialog?.element.remove();
    const answer = (accept: boolean, text: string) => {
      // Closing comes first, so the focus is back on the text field before the answer leaves.
      this.#showDialog(null);
      this.#send({ kind: 'dialog-closed', accept, text });
    };
    this.#dialog = dialog && drawSiteDialog(dialog, answer);
    if (this.#dialog) this.#root.append(this.#dialog.element);
    if (hasFocus) (this.#dialog?.firstControl ?? this.#keys).focus({ preventScroll: true });
  }
}
