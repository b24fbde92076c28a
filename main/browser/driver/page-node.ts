/** One of the page's documents. */
export interface PageFrame {
  readonly id: string;
  /** The element that shows it in another document; null for the page itself. */
  readonly owner: PageNode | null;
  /** The frame whose process it is in, since other sites have processes of their own; null for the page's. */
  readonly process: string | null;
}

/** The browser counts nodes for each process. */
export interface PageNode {
  readonly frame: PageFrame;
  readonly backendNodeId: number;
}
