import type { Page } from '../../../platform/ports.ts';

/** Calls when the document that the page shows now is replaced or gone, with whatever it had asked for. */
export function onDocumentEnd(page: Page, listener: () => void): () => void {
  const removals = [
    page.on('destroyed', listener),
    page.on('renderer-gone', listener),
    page.on('navigation-started', ({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) listener();
    }),
  ];
  return () => {
    for (const remove of removals) remove();
  };
}

/** Watches every page that asked for something, each once. */
export class FollowedPages {
  readonly #onDocumentEnd: (page: Page) => void;
  readonly #pages = new Map<Page, () => void>();

  constructor(listener: (page: Page) => void) {
    this.#onDocumentEnd = listener;
  }

  follow(page: Page): void {
    if (this.#pages.has(page)) return;
    const unfollow = onDocumentEnd(page, () => {
      this.#onDocumentEnd(page);
      if (!page.destroyed) return;
      unfollow();
      this.#pages.delete(page);
    });
    this.#pages.set(page, unfollow);
  }

  /** Returns the pages that were watched. */
  close(): readonly Page[] {
    const pages = [...this.#pages.keys()];
    for (const unfollow of this.#pages.values()) unfollow();
    this.#pages.clear();
    return pages;
  }
}
