import type { PageTarget } from '../chromium/page-targets.ts';
import type { ApplicationCommand } from '../page/messages.ts';

/** What the page notices of its window. */
export type WindowNotice = 'focus' | 'placed' | 'visible' | 'hidden';

/** The callbacks through which a page notifies its window. */
export interface PageOwner {
  /** The browser's window is there; the page has not started yet. */
  opened(target: PageTarget): void;
  /** Nobody waits for a page that is out of sight. */
  isPutAway(): boolean;
  closeAsked(): void;
  pictured(): void;
  changed(what: WindowNotice): void;
  commanded(command: ApplicationCommand): void;
  gone(): void;
}
