/*
 * Decides what a preview, a Markdown image, another application or an editor may read, starting
 * from registry entries or a workspace folder. htmlPreviewSource sets a document's reach, either
 * one root folder or a map of named files, and documentImage holds images to that same reach.
 * Images from documents and from workspaces both end in resolveMarkdownImage, which checks type
 * and size last. assertCurrent is repeated after awaited steps, since the caller's situation can
 * change while they run.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { MARKDOWN_IMAGE_MIME_TYPES } from '../../contracts/ipc/markdown-media.ts';
import { isInside } from '../../support/contained-path.ts';
import {
  isOutput,
  privateAttachment,
  type AttachmentEntry,
  type AttachmentHandle,
  type AttachmentOrigin,
} from './attachment-handles.ts';
import { canonicalDirectory, canonicalFile, parseId } from './local-files.ts';
import { localMarkdownPath } from './markdown-targets.ts';
import { resolveNamedFile } from './output-files.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';
import type { AssertCurrent, ResourceSources } from './sources.ts';

const MARKDOWN_IMAGE_MAX_BYTES = 25 * 1024 * 1024;

/** A document, and what else its preview may read. */
export interface HtmlPreviewSource {
  readonly path: string;
  readonly origin: AttachmentOrigin;
  /** Everything inside this folder. */
  readonly root?: string;
  /** Only these files, by the name under which the document refers to them. */
  readonly files?: ReadonlyMap<string, string>;
  /**
   * Comes only with a retained attachment's previewSource; the other results of htmlPreviewSource
   * leave it out.
   */
  readonly entryPath?: string;
}

/**
 * The second half says what href is relative to: the document's own folder or the workspace
 * directory.
 */
export type MarkdownImageRequest = { readonly organizationId: string; readonly href: string } & (
  | { readonly attachmentHandleId: string }
  | { readonly workspaceDirectory: string }
);

const refusal = (code: HarnessResourceRegistryError['code']) => new HarnessResourceRegistryError(code);

export async function htmlPreviewSource(
  { handles, folders }: ResourceSources,
  entry: AttachmentEntry,
): Promise<HtmlPreviewSource> {
  const { canonicalPath, origin, organizationId } = entry;
  // A retained attachment brings its own source, so no workspace is consulted. origin follows the
  // spread so that previewSource cannot replace it.
  if (origin === 'retained-attachment') return { path: canonicalPath, ...entry.previewSource, origin };
  const roots = await folders.approvedRoots(organizationId);
  handles.assertAccount(entry);
  // Folders that contain the same file are nested, so the longest path is the innermost. For
  // /w/site/a.html, /w/site wins over /w and the preview reaches less.
  const [root] = roots
    .filter((folder) => isInside(folder, canonicalPath))
    .toSorted((left, right) => right.length - left.length);
  if (root !== undefined) return { path: canonicalPath, origin, root };
  // Outside the workspaces, only what the member chose from the same folder can be reached.
  const companions = handles
    .ownEntries(organizationId)
    .flatMap(({ selectedSourcePath: source, canonicalPath: place }) =>
      source && path.dirname(source) === path.dirname(canonicalPath)
        ? [[path.basename(source), place] as const]
        : [],
    );
  // If two chosen files share a base name, the later entry wins, because a Map keeps the last
  // value for a key.
  return { path: canonicalPath, origin, files: new Map(companions) };
}

/** Images load without a click, so they reach no further than their document may. */
export async function resolveMarkdownImage(
  sources: ResourceSources,
  request: MarkdownImageRequest,
  assertCurrent: AssertCurrent,
): Promise<AttachmentEntry> {
  assertCurrent();
  const organizationId = parseId(request.organizationId);
  const target = localMarkdownPath(request.href);
  if (target === null) throw refusal('permission_denied');
  const image =
    'workspaceDirectory' in request
      ? await workspaceImage(sources, organizationId, request.workspaceDirectory, target, assertCurrent)
      : await documentImage(sources, request, target, assertCurrent);
  assertCurrent();
  if (!image) throw refusal('not_found');
  const isShown = MARKDOWN_IMAGE_MIME_TYPES.some((type) => type === image.mimeType);
  // An empty file is refused, while one of exactly 26,214,400 bytes still passes.
  if (!isShown || image.byteSize < 1 || image.byteSize > MARKDOWN_IMAGE_MAX_BYTES) {
    throw refusal('invalid_resource');
  }
  return image;
}

async function workspaceImage(
  sources: ResourceSources,
  organizationId: string,
  directory: string,
  target: string,
  assertCurrent: AssertCurrent,
): Promise<AttachmentEntry | null> {
  const root = await canonicalDirectory(directory);
  // The directory must itself be an approved root; a folder inside one is not enough.
  if (!(await sources.folders.approvedRoots(organizationId)).includes(root))
    throw refusal('permission_denied');
  // path.resolve lets "../" climb out and an absolute target replace the root altogether, so
  // imageInside has to check the result.
  return imageInside(sources, organizationId, root, path.resolve(root, target), assertCurrent);
}

async function documentImage(
  sources: ResourceSources,
  handle: AttachmentHandle,
  target: string,
  assertCurrent: AssertCurrent,
): Promise<AttachmentEntry | null> {
  const { handles } = sources;
  const document = await handles.resolve(handle, 'files');
  if (!/\.(?:md|markdown)$/i.test(document.displayName) && document.mimeType !== 'text/markdown') {
    throw refusal('invalid_resource');
  }
  const { organizationId } = document;
  const { root, files } = await htmlPreviewSource(sources, document);
  assertCurrent();
  const place = path.resolve(path.dirname(document.canonicalPath), target);
  // With a root, the image may be any file inside it. Without one, only a listed name counts:
  // "./a.png" is looked up as "a.png", and an unlisted name ends as not_found.
  const image =
    root === undefined
      ? await companionImage(sources, organizationId, files?.get(target.replace(/^\.\//, '')))
      : await imageInside(sources, organizationId, root, place, assertCurrent);
  // The document must not have changed meanwhile.
  await handles.resolve(handle, 'files');
  return image;
}

async function imageInside(
  sources: ResourceSources,
  organizationId: string,
  root: string,
  place: string,
  assertCurrent: AssertCurrent,
): Promise<AttachmentEntry | null> {
  // Fails when a link has taken the root's place, since the real path then differs from the
  // approved one.
  if ((await canonicalDirectory(root)) !== root) throw refusal('permission_denied');
  const file = await canonicalFile(place);
  assertCurrent();
  // canonicalFile has followed the links, so a link inside the root is judged by where it leads.
  if (!isInside(root, file)) throw refusal('permission_denied');
  const uri = pathToFileURL(file).href;
  // The root is approved, but no agent need have worked in it since the start.
  const image = await resolveNamedFile(sources, { organizationId, uri }, 'local-file-link');
  // resolveNamedFile looks the path up anew, so its entry can differ from the file checked above.
  if (image && image.canonicalPath !== file) throw refusal('permission_denied');
  return image;
}

async function companionImage(
  { handles }: ResourceSources,
  organizationId: string,
  place: string | undefined,
): Promise<AttachmentEntry | null> {
  if (place === undefined) return null;
  if ((await canonicalFile(place)) !== place) throw refusal('permission_denied');
  // The same file may have been registered more than once; the latest entry is taken.
  const entry = handles.ownEntries(organizationId).findLast(({ canonicalPath }) => canonicalPath === place);
  return entry ? handles.resolve(entry, 'files') : null;
}

/** Another application gets a copy that it may change, never the durable one. */
export async function externalPath({ handles, store }: ResourceSources, handle: AttachmentHandle) {
  const entry = await handles.resolve(handle, 'files-and-folders');
  if (entry.origin !== 'retained-attachment') return entry.canonicalPath;
  const copy = await store.materializeExternalCopy(entry);
  // Copying takes time, so the handle is resolved again, and the copy is given out only if it
  // still leads to the same path.
  const after = await handles.resolve(handle, 'files-and-folders');
  if (after.canonicalPath !== entry.canonicalPath) throw refusal('invalid_resource');
  return copy;
}

/** Only a live file may be edited in place. */
export async function editablePath({ handles, store }: ResourceSources, handle: AttachmentHandle) {
  const entry = await handles.resolve(handle, 'files-and-folders');
  // A file that the member chose as input is no output, so it gives null here, as a folder does.
  if (!isOutput(entry) || entry.isFolder) return null;
  return (await store.ownsUri(privateAttachment(entry).uri)) ? null : entry.canonicalPath;
}
