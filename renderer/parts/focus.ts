const MAX_FRAMES = 30;

let wanted: object | null = null;

/** The open panel, or else the view. */
export function viewFocusTarget(): HTMLElement | null {
  return document.querySelector<HTMLElement>('[data-panel]') ?? document.getElementById('content');
}

/** Gives the focus to the view when the control that had it has gone. */
export function catchFocus(): void {
  if (document.activeElement === document.body) viewFocusTarget()?.focus();
}

/** For a step that leads to another view, and takes the focused control away. */
export function focusView(): void {
  // After the closing dialog has given the focus back.
  requestAnimationFrame(() => focusSoon(viewFocusTarget));
}

/** For an answer that took its time: whoever works elsewhere by then keeps the focus. */
export function focusIfLost(find: () => HTMLElement | null | undefined): void {
  // The control that has it may go only some frames later.
  const attempt = (frame: number) => {
    if (document.activeElement === document.body) focusSoon(find);
    else if (frame < MAX_FRAMES) requestAnimationFrame(() => attempt(frame + 1));
  };
  requestAnimationFrame(() => attempt(1));
}

/** Focuses something that is still being rendered, such as a row that has just been scrolled to. The last call wins. */
export function focusSoon(find: () => HTMLElement | null | undefined): void {
  const wish = {};
  wanted = wish;
  const attempt = (frame: number) => {
    if (wanted !== wish) return;
    const element = find();
    element?.focus({ preventScroll: true });
    if ((element && document.activeElement === element) || frame === MAX_FRAMES) return;
    requestAnimationFrame(() => attempt(frame + 1));
  };
  attempt(0);
}
