import { foldedName } from './copy-names.ts';

export const MAX_LISTING_PAGES = 200;
export const MAX_LOOKUP_PAGES = 50;

export interface CloudFolderEntry {
  readonly id: string;
  readonly name: string;
  readonly folder: boolean;
  readonly size: number;
  /** Changes with the content. */
  readonly version: string;
  /** What the provider checks before a replace. */
  readonly precondition: string;
}

/** One cloud folder and everything below it, reached through a connector's tools. */
export interface CloudFolderRemote {
  readonly service: 'sharepoint' | 'google-drive';
  readonly rootId: string;
  children(folderId: string, signal?: AbortSignal): Promise<CloudFolderEntry[]>;
  download(entry: CloudFolderEntry, destination: string, signal?: AbortSignal): Promise<void>;
  /** Fails with `CloudFolderChangedError` when the entry's precondition no longer holds. */
  replace(entry: CloudFolderEntry, source: string, signal?: AbortSignal): Promise<CloudFolderEntry>;
  create(parentId: string, source: string, name: string, signal?: AbortSignal): Promise<CloudFolderEntry>;
  createFolder(parentId: string, name: string, signal?: AbortSignal): Promise<CloudFolderEntry>;
}

export function requireEntry(entry: CloudFolderEntry | null): CloudFolderEntry {
  if (entry === null) throw new Error('The cloud folder service answered without the file');
  return entry;
}

export function sameName(left: unknown, right: string): boolean {
  return typeof left === 'string' && foldedName(left) === foldedName(right);
}
