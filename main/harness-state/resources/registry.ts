/*
 * Gives one front to the handle table, the workspace folders and the durable attachment store, so
 * that callers hold opaque ids while local paths stay behind them. The constructor builds the
 * first two and bundles all three as shared sources, which the helpers for named files, previews
 * and Markdown images receive on each call. Lookups end in either a private or a public view of
 * the entry found. The longest path is keeping a file for a prompt: resolve the handle, bundle the
 * page if it is one, retain the copy, point the handle at it, then notify the stager.
 */
import type { OpaqueWorkspaceHandleId } from '../../contracts/harness/identifiers.ts';
import type {
  PrivateAttachment,
  PrivateLocation,
  PublicAttachment,
} from '../../contracts/harness/private-records.ts';
import type { PreviewBundle } from '../durable/copies.ts';
import type { DurableChatAttachmentStore } from '../durable/store.ts';
import {
  AttachmentHandles,
  privateAttachment,
  publicAttachment,
  type AttachmentEntry,
  type AttachmentHandle,
  type AttachmentRelease,
  type InputAttachmentFile,
} from './attachment-handles.ts';
import type { DeviceStateHarnessWorkspaceCatalogue } from './catalogue.ts';
import { parseId } from './local-files.ts';
import { resolveNamedFile, type NamedFile } from './output-files.ts';
import {
  editablePath,
  externalPath,
  htmlPreviewSource,
  resolveMarkdownImage,
  type HtmlPreviewSource,
  type MarkdownImageRequest,
} from './previews.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';
import type { AssertCurrent, ResourceSources } from './sources.ts';
import {
  WorkspaceFolders,
  type GeneralWorkspaceRequest,
  type WorkspaceRegistration,
  type WorkspaceRequest,
} from './workspace-folders.ts';

/**
 * Whoever calls this owns the returned bundle and has to close it. Here that is
 * persistInputForPrompt, once the store has finished with it.
 */
export type CreatePreviewBundle = (
  source: HtmlPreviewSource,
  assertCurrent: AssertCurrent,
) => Promise<PreviewBundle & { close(): Promise<void> }>;

interface ResourceRegistryOptions {
  readonly defaultWorkspaceRoot: string;
  readonly workspaceCatalogue: DeviceStateHarnessWorkspaceCatalogue;
  readonly attachmentStore: DurableChatAttachmentStore;
  /** Awaited once a handle stands for a durable copy, so that whoever staged its bytes can drop them. */
  readonly onInputPersisted: (attachmentHandleId: string) => Promise<void>;
  /** Snapshots a page with what it refers to. */
  readonly createPreviewBundle: CreatePreviewBundle;
  /**
   * Passed on to the handle table as it is, undefined included.
   */
  readonly capacity?: number;
}

/**
 * The session id is optional in the type, yet persistInputForPrompt refuses an input without one.
 */
interface PromptInput extends AttachmentHandle {
  readonly sessionId?: string | undefined;
  readonly assertCurrent?: AssertCurrent;
  readonly skipPreviewBundle?: boolean;
}

/** The one map from opaque handles to local folders and files. A path never leaves this process. */
export class HarnessOpaqueResourceRegistry {
  readonly attachmentStore: DurableChatAttachmentStore;
  readonly #options: ResourceRegistryOptions;
  readonly #handles: AttachmentHandles;
  readonly #folders: WorkspaceFolders;
  readonly #sources: ResourceSources;

  constructor(options: ResourceRegistryOptions) {
    this.attachmentStore = options.attachmentStore;
    this.#options = options;
    this.#handles = new AttachmentHandles(options.attachmentStore, options.capacity);
    this.#folders = new WorkspaceFolders(options.defaultWorkspaceRoot, options.workspaceCatalogue);
    // Holds the very instances created above, so a folder approved through the workspace methods
    // is at once visible to the helpers that get these sources.
    this.#sources = { handles: this.#handles, folders: this.#folders, store: options.attachmentStore };
  }

  registerWorkspace(request: WorkspaceRegistration): Promise<OpaqueWorkspaceHandleId> {
    return this.#folders.register(request);
  }

  resolveWorkspace(request: WorkspaceRequest): Promise<PrivateLocation> {
    return this.#folders.resolve(request);
  }

  resolveGeneralWorkspace(request: GeneralWorkspaceRequest): Promise<PrivateLocation> {
    return this.#folders.resolveGeneral(request);
  }

  hasGeneralWorkspace(request: GeneralWorkspaceRequest): Promise<boolean> {
    return this.#folders.hasGeneral(request);
  }

  /** The folders that the next engine process may work in. */
  approvedWorkspaceRoots(organizationId: string): Promise<readonly string[]> {
    return this.#folders.approvedRoots(organizationId);
  }

  registerInputAttachments(files: readonly InputAttachmentFile[]): Promise<readonly PublicAttachment[]> {
    return this.#handles.registerInputs(files);
  }

  releaseInputAttachments(request: AttachmentRelease): readonly string[] {
    return this.#handles.releaseInputs(request);
  }

  async resolveInputAttachment(handle: AttachmentHandle): Promise<PrivateAttachment> {
    return privateAttachment(await this.#handles.resolve(handle, 'files'));
  }

  /**
   * Differs from resolveInputAttachment only in the scope it passes, which admits folders as well
   * as files.
   */
  async resolvePreviewAttachment(handle: AttachmentHandle): Promise<PrivateAttachment> {
    return privateAttachment(await this.#handles.resolve(handle, 'files-and-folders'));
  }

  async resolveOutputAttachment(file: NamedFile): Promise<PublicAttachment | null> {
    // A null from the lookup goes through to the caller as a regular answer; an entry is reduced
    // to its public view first. The last argument tells the lookup that the agent, not the member,
    // named the file.
    const entry = await resolveNamedFile(this.#sources, file, 'agent-file-reference');
    return entry && publicAttachment(entry);
  }

  async resolveUserLinkedAttachment(file: NamedFile, check: AssertCurrent): Promise<PublicAttachment | null> {
    const entry = await resolveNamedFile(this.#sources, file, 'local-file-link', check);
    return entry && publicAttachment(entry);
  }

  async resolveHtmlPreviewSource(handle: AttachmentHandle): Promise<HtmlPreviewSource> {
    return htmlPreviewSource(this.#sources, await this.#handles.resolve(handle, 'files'));
  }

  /**
   * Unlike the named-file lookups, this has no null result, so a caller has to expect a rejection
   * when no image can be given.
   */
  async resolveMarkdownImage(request: MarkdownImageRequest, check: AssertCurrent): Promise<PublicAttachment> {
    return publicAttachment(await resolveMarkdownImage(this.#sources, request, check));
  }

  resolveExternalAttachmentPath(handle: AttachmentHandle): Promise<string> {
    return externalPath(this.#sources, handle);
  }

  resolveEditableAttachmentPath(handle: AttachmentHandle): Promise<string | null> {
    return editablePath(this.#sources, handle);
  }

  /** Copies a file for a chat. From then on the handle stands for the copy, across restarts too. */
  async persistInputForPrompt(input: PromptInput): Promise<PrivateAttachment> {
    const entry = await this.#handles.resolve(input, 'files');
    const { sessionId } = input;
    // Checked after the handle is resolved, so a handle that fails to resolve is reported with
    // that error first.
    if (sessionId === undefined) throw new HarnessResourceRegistryError('invalid_resource');
    const { organizationId } = entry;
    // Bundling and copying take time, in which the handle may be released or the account may
    // change. Both steps get this closure so that they can check again while they work; the
    // caller's own check runs first, then the two on the entry.
    const assertCurrent = () => {
      input.assertCurrent?.();
      this.#handles.registered(entry);
      this.#handles.assertAccount(entry);
    };
    // Comes before the copy because the store takes the bundle along with the attachment. If
    // bundling fails, nothing has been retained yet.
    const previewBundle = input.skipPreviewBundle ? undefined : await this.#bundle(entry, assertCurrent);
    // The bundle is closed whether retaining succeeds or fails. An error from closing is
    // swallowed, so it neither hides the store's error nor spoils a copy that was made.
    const durable = await this.attachmentStore
      .retain({ attachment: entry, organizationId, sessionId, assertCurrent, previewBundle })
      .finally(() => previewBundle?.close().catch(() => undefined));
    // The handle has to stand for the copy before the callback runs, because the callback may drop
    // the staged bytes that the handle stood for until now.
    const copy = this.#handles.restore(organizationId, durable);
    await this.#options.onInputPersisted(copy.attachmentHandleId);
    return privateAttachment(copy);
  }

  async deleteSessionAttachments(chat: { organizationId: string; sessionId: string }): Promise<void> {
    // Handles are forgotten only after the store has deleted the session. If the store rejects,
    // they all stay registered.
    for (const handle of await this.attachmentStore.deleteSession(chat)) this.#handles.forget(handle);
  }

  clearOrganization(organization: string): void {
    // Parsed once and used for both, since the folder sets are keyed by the parsed id.
    const organizationId = parseId(organization);
    this.#handles.clear(organizationId);
    this.#folders.clear(organizationId);
  }

  async #bundle(entry: AttachmentEntry, assertCurrent: AssertCurrent) {
    // Either sign is enough: "Report.HTM" counts even when typed as text/plain. The pattern is
    // anchored at the end, so "page.html.txt" with that type does not.
    const isPage =
      ['text/html', 'application/xhtml+xml'].includes(entry.mimeType) ||
      /\.(?:html?|xhtml)$/i.test(entry.displayName);
    // A file that is already a retained copy gets no new bundle, even when it is a page.
    if (!isPage || entry.origin === 'retained-attachment') return undefined;
    return this.#options.createPreviewBundle(await htmlPreviewSource(this.#sources, entry), assertCurrent);
  }
}
