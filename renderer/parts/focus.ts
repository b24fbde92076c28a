const MAX_FRAMES = 30;

let wanted: object | null = null;

/** The open panel, or else the view. */
export function viewFocusTarget(): HTMLElement | null {
  return document.querySelector<HTMLElement>('[data-panel]') ?? document.getElementById('content');
}

/** For a step that leads to another view, and takes the focused control away. */
export function focusView(): void {
  // After the closing dialog has given the focus back.
  requestAnimationFrame(() => focusSoon(viewFocusTarget));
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
