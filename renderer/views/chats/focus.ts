import type { FocusEvent } from 'react';

/**
 * For `onFocus`. Many of a chat's buttons disappear once they are pressed; the focus then goes to the message box, not to
 * the top of the page.
 */
export function returnFocusToBox({ target, currentTarget: area }: FocusEvent<HTMLElement>): void {
  if (!target.matches('button') || !area.contains(target)) return;
  const observer = new MutationObserver(() => {
    if (document.activeElement === target) return;
    observer.disconnect();
    if (target.isConnected || document.activeElement !== document.body) return;
    (area.querySelector<HTMLElement>('[data-message-box]') ?? area).focus({ preventScroll: true });
  });
  observer.observe(area, { childList: true, subtree: true });
}
