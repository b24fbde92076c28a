/*
 * Shows one native file dialog at a time over the product window and turns its failures into a
 * single error type with a code. Opening and saving share one path, which claims the active slot,
 * brings the window forward and waits for the dialog or for a cancel. Dispose, a closed window and
 * a failed restore all cancel through the same abort signal. The slot is freed in one place, when
 * the wait ends.
 */
import type { WindowErrorName } from '../contracts/ipc/error-names.ts';
import type {
  AppWindow,
  DialogsPort,
  OpenDialogOptions,
  OpenDialogResult,
  SaveDialogOptions,
  SaveDialogResult,
} from '../../platform/ports.ts';
import type { DiagnosticAttributes, RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { FileDialogTexts } from '../contracts/desktop/file-dialog-texts.ts';
import { emitOperationDiagnostic } from '../support/request-diagnostics.ts';
import { raceSignal } from '../support/wait.ts';

export class DesktopNativeDialogError extends Error {
  override readonly name = 'DesktopNativeDialogError' satisfies WindowErrorName;
  /**
   * The message is the same for all failures, so callers tell them apart by this code.
   */
  readonly code: 'disposed' | 'dialog_active' | 'owner_unavailable' | 'native_failure';

  constructor(code: DesktopNativeDialogError['code'], options?: ErrorOptions) {
    super('The native file dialog is unavailable.', options);
    this.code = code;
  }
}

/** What the shell gives for showing them. */
export interface FileDialogs {
  readonly dialog: Pick<DialogsPort, 'open' | 'save'>;
  readonly getWindow: () => AppWindow | null;
  /** In the member's present language. */
  readonly text: () => FileDialogTexts;
}

type DialogControllerOptions = FileDialogs & { readonly record: RecordDiagnostic };

interface ActiveDialog {
  readonly kind: 'open' | 'save';
  readonly owner: AppWindow;
  readonly cancel: (code: DesktopNativeDialogError['code']) => void;
}

/** Shows the system's file dialogs over the product window, one at a time. */
export class DesktopNativeDialogController {
  readonly #options: DialogControllerOptions;
  #active: ActiveDialog | null = null;
  #isDisposed = false;

  constructor(options: DialogControllerOptions) {
    this.#options = options;
  }

  text(): FileDialogTexts {
    return this.#options.text();
  }

  showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogResult> {
    return this.#show('open', (owner, signal) => this.#options.dialog.open(owner, options, signal));
  }

  showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogResult> {
    return this.#show('save', (owner, signal) => this.#options.dialog.save(owner, options, signal));
  }

  /** A sheet can stay hidden with its window after the computer wakes. Returns whether one was brought back. */
  restoreActiveDialog(trigger: string): boolean {
    if (this.#active === null) return false;
    const { kind, owner, cancel } = this.#active;
    try {
      // A destroyed window cannot show the dialog again, so this branch falls through to the
      // cancel below, as a throw from `presentOwner` does.
      if (owner.destroyed) this.#report('warning', 'owner-unavailable', { kind, trigger });
      else {
        presentOwner(owner);
        this.#report('info', 'restored', { kind, trigger });
        return true;
      }
    } catch {
      this.#report('warning', 'restore-failed', { kind, trigger });
    }
    // Ends the pending call with an error, which frees the slot. Otherwise a dialog that nobody
    // can see would block every later one.
    cancel('owner_unavailable');
    return false;
  }

  dispose(): void {
    this.#isDisposed = true;
    // The slot is not cleared here: the pending call rejects and does that in its own `finally`.
    this.#active?.cancel('disposed');
  }

  async #show<Result extends { readonly canceled: boolean }>(
    kind: ActiveDialog['kind'],
    show: (owner: AppWindow, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    if (this.#isDisposed) throw new DesktopNativeDialogError('disposed');
    // A second dialog is refused, not queued. Nothing is awaited between this check and the claim
    // of the slot below, so two calls cannot both pass.
    if (this.#active) throw new DesktopNativeDialogError('dialog_active');
    const owner = this.#options.getWindow();
    if (!owner || owner.destroyed) throw new DesktopNativeDialogError('owner_unavailable');
    const givenUp = new AbortController();
    const cancel: ActiveDialog['cancel'] = (code) => givenUp.abort(new DesktopNativeDialogError(code));
    // Covers a window that closes while its dialog is open. The check above only speaks for the
    // moment before.
    const stopWatching = owner.onClosed(() => cancel('owner_unavailable'));
    this.#active = { kind, owner, cancel };
    this.#report('info', 'opened', { kind });
    try {
      presentOwner(owner);
      // The signal goes to the dialog, and the wait itself also races against it, so a cancel does
      // not depend on the dialog's settling.
      const result = await raceSignal(show(owner, givenUp.signal), givenUp.signal);
      this.#report('info', 'settled', { canceled: result.canceled, kind });
      return result;
    } catch (cause) {
      this.#report('warning', 'failed', { kind });
      // A cancel arrives as this error type and keeps its code. Anything else becomes
      // `native_failure`, with the original as its cause.
      throw cause instanceof DesktopNativeDialogError
        ? cause
        : new DesktopNativeDialogError('native_failure', { cause });
    } finally {
      // Runs after success, failure and cancel alike, so no listener stays on the window and the
      // next dialog can open.
      stopWatching();
      this.#active = null;
    }
  }

  #report(level: 'info' | 'warning', code: string, attributes: DiagnosticAttributes): void {
    emitOperationDiagnostic(this.#options.record, { level, component: 'native-dialog', code, attributes });
  }
}

function presentOwner(owner: AppWindow): void {
  // Used both before a dialog opens and when one is brought back, so it has to cope with a window
  // that is minimized, hidden or already in front.
  if (owner.minimized) owner.restore();
  owner.show();
  owner.focus();
}
