/*
 * Opens an attachment in steps: it fixes the signed-in member, resolves the handle, and passes
 * PDFs and pages to their own copiers. One check, which covers both the caller's signal and the
 * member, goes along into the copying and later into the document. Failures after the member is
 * known reach the caller as PreviewUnavailableError with the cause attached.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { signedInScope, type MemberSession } from '../../cloud/session.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { PreviewUnavailableError } from '../../contracts/ipc/previews.ts';
import type { HarnessOpaqueResourceRegistry } from '../../harness-state/resources.ts';
import { guardScope } from '../../local-data/member-guard.ts';
import { artifactKind } from '../artifacts/kinds.ts';
import { HtmlSnapshotDiagnostics } from './attempt-record.ts';
import { createLocalPreviewBundle, MAX_ENTRY_BYTES } from './bundle.ts';
import type { PreviewDocument } from './document.ts';
import { createPdfPreviewDocument } from './pdf-copy.ts';
import type { BrowserPreviewStorage } from './storage.ts';

interface ProviderOptions {
  readonly resources: HarnessOpaqueResourceRegistry;
  readonly session: Pick<MemberSession, 'snapshot'>;
  readonly storage: BrowserPreviewStorage;
  readonly record: RecordDiagnostic;
}

/** Turns an attachment handle into a snapshot that serves only the member who opened it. */
export class OpaqueHtmlPreviewResourceProvider {
  readonly #options: ProviderOptions;
  /** Lets the log tell attempts on one file apart from others without naming it. */
  readonly #diagnosticKey = randomBytes(32);

  constructor(options: ProviderOptions) {
    this.#options = options;
  }

  async open(attachmentHandleId: string, signal: AbortSignal): Promise<PreviewDocument> {
    const { resources, session, storage, record } = this.#options;
    const scope = signedInScope(session.snapshot);
    // No diagnostics exist yet, so an attempt without a signed-in member leaves no record.
    if (!scope) throw new PreviewUnavailableError();
    const { accountId, organizationId } = scope;
    // A preview stays open when the local data are repaired.
    const member = guardScope(
      scope,
      () => signedInScope(session.snapshot),
      () => new PreviewUnavailableError(),
    );
    // The document keeps this check and asks it on later reads, so aborting the signal given to
    // open() also ends a preview that is already open.
    const assertCurrent = () => {
      signal.throwIfAborted();
      member.check();
    };
    // The random key makes the id comparable within one provider and not between two. The same
    // handle under another account or organization gives another id.
    const sourceId = createHmac('sha256', this.#diagnosticKey)
      .update(JSON.stringify([accountId, organizationId, attachmentHandleId]))
      .digest('hex');
    const diagnostics = new HtmlSnapshotDiagnostics(sourceId.slice(0, 24), record);
    try {
      const handle = { organizationId, attachmentHandleId };
      const { uri, byteSize, ...name } = await resources.resolveInputAttachment(handle);
      const snapshotDirectory = await storage.directory();
      // The member may have changed while the handle and the folder were awaited.
      assertCurrent();
      const kind = artifactKind(name);
      // The await keeps a failed copy inside this try, so that it is recorded and wrapped like the
      // others.
      if (kind === 'pdf')
        return await createPdfPreviewDocument(fileURLToPath(uri), snapshotDirectory, assertCurrent);
      // An early refusal by the registered size; the copier measures the file itself again.
      if (kind !== 'html' || byteSize < 1 || byteSize > MAX_ENTRY_BYTES) throw new PreviewUnavailableError();

      diagnostics.stage('resolve-source');
      const source = await resources.resolveHtmlPreviewSource(handle);
      diagnostics.origin(source.origin);
      diagnostics.stage('prepare-bundle');
      const bundle = await createLocalPreviewBundle(source, {
        snapshotDirectory,
        assertCurrent,
        diagnostics,
      });
      diagnostics.finish('ready');
      return bundle;
    } catch (cause) {
      diagnostics.finish(signal.aborted ? 'cancelled' : 'failed');
      throw new PreviewUnavailableError({ cause });
    }
  }
}
