/*
 * Opens the system dialog for a folder or for files and exchanges the chosen paths for registry
 * handles. Both flows read the member's scope before the dialog opens and compare it again once it
 * closes, because the session can change while the dialog waits. A folder is registered together
 * with a check that can be run again later, while files pass count, duplicate and size checks and
 * leave a timing record whatever the outcome.
 */
import type { WindowErrorName } from '../../contracts/ipc/error-names.ts';
import path from 'node:path';
import { signedInScope, type MemberSession } from '../../cloud/session.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { elapsedMilliseconds } from '../../contracts/diagnostics/performance.ts';
import type { PublicAttachment } from '../../contracts/harness/private-records.ts';
import { oversizedChatAttachment } from '../../contracts/ipc/attachments.ts';
import type { NativeWorkspaceSelection } from '../../contracts/ipc/workspace-selection.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { monotonicClock } from '../../support/clock.ts';
import type { DesktopNativeDialogController } from '../dialogs.ts';
import { MAX_SELECTED_ATTACHMENTS } from '../resources/attachment-handles.ts';
import { folderLabel } from '../resources/catalogue-entries.ts';
import { pickedMimeType } from '../resources/media-types.ts';
import type { HarnessOpaqueResourceRegistry } from '../resources/registry.ts';
import { recordSelection } from './timing.ts';

export class DesktopNativeResourcePickerError extends Error {
  override readonly name = 'DesktopNativeResourcePickerError' satisfies WindowErrorName;
  readonly code: 'not_authenticated' | 'selection_invalid';

  /**
   * The message is the same for both codes, so a caller has to tell the cases apart by `code`.
   */
  constructor(code: DesktopNativeResourcePickerError['code']) {
    super('The native resource selection is unavailable.');
    this.code = code;
  }
}

interface ResourcePickerOptions {
  readonly dialog: Pick<DesktopNativeDialogController, 'text' | 'showOpenDialog'>;
  readonly resources: HarnessOpaqueResourceRegistry;
  /**
   * Only the snapshot is needed, and it is read afresh at each check rather than kept.
   */
  readonly session: Pick<MemberSession, 'snapshot'>;
  readonly record: RecordDiagnostic;
}

/** Lets the member choose in the system's own dialog; the window gets handles, never paths. */
export class DesktopNativeResourcePicker {
  readonly #options: ResourcePickerOptions;

  constructor(options: ResourcePickerOptions) {
    this.#options = options;
  }

  /** The folder becomes a workspace only once the window saves it. */
  async selectWorkspace(): Promise<NativeWorkspaceSelection | null> {
    const { dialog, resources } = this.#options;
    const scope = this.#scope();
    const { workspaceTitle: title, workspaceButton: buttonLabel } = dialog.text();
    const properties = ['openDirectory', 'createDirectory', 'dontAddToRecent'] as const;
    const { canceled, filePaths } = await dialog.showOpenDialog({ title, buttonLabel, properties });
    if (canceled) return null;
    const [directory = '', ...others] = filePaths;
    const displayName = folderLabel(path.basename(directory));
    // The check is on the label, not on the path, so a folder whose label comes out empty is
    // refused, and so is a result with more than one path.
    if (displayName === '' || others.length > 0)
      throw new DesktopNativeResourcePickerError('selection_invalid');
    // Throws once the signed-in scope differs from the one at the start. It runs here before
    // anything is registered and goes along in the request, so that `registerWorkspace` can repeat
    // it during its own asynchronous work.
    const assertCurrent = () => void this.#scope(scope);
    assertCurrent();
    const request = { organizationId: scope.organizationId, directory, deferSave: true, assertCurrent };
    return Object.freeze({ workspaceHandleId: await resources.registerWorkspace(request), displayName });
  }

  /**
   * A canceled dialog gives an empty list here, where `selectWorkspace` gives null.
   */
  async selectAttachments(): Promise<readonly PublicAttachment[]> {
    const { dialog, record } = this.#options;
    const scope = this.#scope();
    const { attachTitle, attachButton, allFiles } = dialog.text();
    const startedAt = monotonicClock();
    let chosenAt: number | undefined;
    // Stays 'failed' unless the try block reaches its end, so an error from the dialog, the scope
    // check or the registration is recorded as such, with no files.
    let reason = 'failed';
    let attachments: readonly PublicAttachment[] = [];
    try {
      const { canceled, filePaths } = await dialog.showOpenDialog({
        title: attachTitle,
        buttonLabel: attachButton,
        filters: [{ name: allFiles, extensions: ['*'] }],
        properties: ['openFile', 'multiSelections', 'dontAddToRecent'],
      });
      if (!canceled) {
        chosenAt = monotonicClock();
        // The scope argument is evaluated first, so a member who changed during the dialog is
        // refused before any path is registered.
        attachments = await this.#register(this.#scope(scope), filePaths);
      }
      reason = canceled ? 'canceled' : 'selected';
      return attachments;
    } finally {
      // Without a choice, `endedAt` stands in for `chosenAt`. Started at 1000, chosen at 4000 and
      // ended at 4250 gives 3000 ms of dialog and 250 ms of registration; canceled at 4000 gives
      // 3000 and 0.
      const endedAt = monotonicClock();
      recordSelection(record, attachments, {
        operation: 'picker',
        reason,
        dialogms: elapsedMilliseconds(startedAt, chosenAt ?? endedAt),
        registerms: elapsedMilliseconds(chosenAt ?? endedAt, endedAt),
      });
    }
  }

  async #register({ organizationId }: LocalDataScope, paths: readonly string[]) {
    const { resources } = this.#options;
    if (paths.length < 1 || paths.length > MAX_SELECTED_ATTACHMENTS || hasDuplicates(paths)) {
      throw new DesktopNativeResourcePickerError('selection_invalid');
    }
    const attachments = await resources.registerInputAttachments(
      paths.map((place) => ({ organizationId, path: place, mimeType: pickedMimeType(place) })),
    );
    // Sizes are known only after registration. One file that is too large refuses the whole
    // selection, with the refusal of the first such file.
    const tooLarge = attachments.map(oversizedChatAttachment).find((refusal) => refusal !== null);
    if (!tooLarge) return attachments;
    const attachmentHandleIds = attachments.map(({ attachmentHandleId }) => attachmentHandleId);
    // The caller gets an error instead of the ids and could not release them, so the handles of
    // the acceptable files are given back here too.
    resources.releaseInputAttachments({ organizationId, attachmentHandleIds });
    throw tooLarge;
  }

  /** Who is signed in, who must still be the `expected` member when one is given. */
  #scope(expected?: LocalDataScope): LocalDataScope {
    const scope = signedInScope(this.#options.session.snapshot);
    // Without `expected` the scope is compared with itself, so being signed in is enough. Signed
    // out and changed member end in the same error.
    if (scope && scopesEqual(scope, expected ?? scope)) return scope;
    throw new DesktopNativeResourcePickerError('not_authenticated');
  }
}
