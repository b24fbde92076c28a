/*
 * Builds a dialog from a `SiteDialog` and passes the choice to `answer`; the caller puts the
 * element on screen, focuses `firstControl` and takes it away again. The text field is made for
 * each type but shown for a prompt only, so an alert or confirm answers with `defaultText`.
 */
import { labels } from './labels.ts';
import type { SiteDialog } from './messages.ts';
import { element } from './style.ts';

export interface OpenDialog {
  readonly element: HTMLElement;
  readonly firstControl: HTMLElement;
  /** Key events are stopped at the window, so they are handed in. */
  keyDown(key: string, focused: Element | null): void;
}

/** A page's alert, confirm or prompt: the browser's own box would open unseen. */
export function drawSiteDialog(
  { type, host, message, defaultText }: SiteDialog,
  answer: (accept: boolean, text: string) => void,
): OpenDialog {
  const field = element('input', { value: defaultText, ariaLabel: message });
  const close = (accept: boolean) => answer(accept, field.value);
  // A click made by script is not trusted and does not answer.
  const button = (textContent: string, accept: boolean) =>
    element('button', { textContent, onclick: (event) => event.isTrusted && close(accept) });
  const ok = button(labels().ok, true);
  const footer = element('footer');
  footer.append(...(type === 'alert' ? [] : [button(labels().cancel, false)]), ok);
  const box = element('div', { className: 'dialog', role: 'alertdialog', ariaLabel: host });
  box.append(
    element('strong', { textContent: host }),
    element('p', { textContent: message }),
    ...(type === 'prompt' ? [field] : []),
    footer,
  );
  const scrim = element('div', { className: 'scrim' });
  scrim.append(box);
  return {
    element: scrim,
    firstControl: type === 'prompt' ? field : ok,
    // Enter on a focused button needs no case here, as the browser turns it into a trusted click.
    // Escape answers false, for an alert too.
    keyDown(key, focused) {
      if (key === 'Escape') close(false);
      else if (key === 'Enter' && focused === field) close(true);
    },
  };
}
