import type { ApiPagination } from '../../../contracts/connectors/definition-shape.ts';

/** One answer of the service. */
export interface ServicePage {
  readonly rows: readonly unknown[];
  readonly nextLink: string | undefined;
}

/** What both ways of paging are given. */
export interface PagedRead {
  readonly url: URL;
  readonly pagination: ApiPagination;
  /** The most items to return. */
  readonly limit: number;
  readonly token: string | undefined;
  readonly first: (url: URL) => Promise<ServicePage>;
  /** Null when paging was stopped meanwhile. */
  readonly follow: (url: URL) => Promise<ServicePage | null>;
  readonly isStopped: () => boolean;
}

export interface ItemPage {
  readonly items: readonly unknown[];
  readonly hasMore: boolean;
  readonly nextPageToken?: string;
  readonly nextPageTokenNote?: string;
}
