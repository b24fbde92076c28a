/*
 * Limits what the renderer may ask of its session and where its page may go. Permission questions
 * are enriched with whether their addresses belong to the renderer target, then pass two narrow
 * allowances or are refused and recorded. Display capture has a rule of its own, downloads are
 * refused, and navigation is held to the target. Both installers return a function that undoes
 * them.
 */
import type { DiagnosticAttributes, DiagnosticLevel } from '../../contracts/diagnostics/events.ts';
import { isAllowedRendererNavigation, type RendererTarget } from '../../ipc/renderer-target.ts';
import type { Page, PermissionQuestion, WebSession } from '../../../platform/ports.ts';

export interface WindowDiagnostics {
  record(code: string, attributes?: DiagnosticAttributes, level?: DiagnosticLevel): void;
}

/**
 * Names outside this list are recorded as 'unknown', so diagnostics carry a fixed set of values.
 */
const DIAGNOSTIC_PERMISSIONS: ReadonlySet<string> = new Set([
  'clipboard-read',
  'clipboard-sanitized-write',
  'display-capture',
  'fullscreen',
  'geolocation',
  'hid',
  'idle-detection',
  'media',
  'mediaKeySystem',
  'midi',
  'midiSysex',
  'notifications',
  'pointerLock',
  'keyboardLock',
  'openExternal',
  'speaker-selection',
  'storage-access',
  'top-level-storage-access',
  'usb',
  'serial',
  'deprecated-sync-clipboard-read',
  'fileSystem',
  'window-management',
  'unknown',
]);

/** The page may capture the microphone and, for meetings, the call's audio. Everything else a page can ask for is refused. */
export function installRendererSessionGuards(
  session: WebSession,
  target: RendererTarget,
  diagnostics: WindowDiagnostics,
  allowDisplayCaptureWithoutGesture: () => boolean,
): () => void {
  // Checks and requests share this rule and so cannot disagree. A grant returns early and leaves
  // no record.
  const decide = (operation: 'check' | 'request', question: PermissionQuestion): boolean => {
    const facts = describe(question, target);
    if (isTrustedRendererAudioPermission(facts) || isDisplayCaptureMediaPermission(facts)) return true;
    // A check with both addresses blank is still refused, but recorded at 'info' under its own
    // reason. A request gets the usual reason even when blank.
    const blank = operation === 'check' && isBlank(facts.requestingAddress) && isBlank(facts.documentAddress);
    const attributes = {
      permission: DIAGNOSTIC_PERMISSIONS.has(facts.permission) ? facts.permission : 'unknown',
      operation,
      decision: 'denied-by-policy',
      reason: blank ? 'blank-document' : denialReason(facts),
      isMainFrame: facts.mainFrame,
      trustedRequest: facts.trustedRequest,
      trustedDocument: facts.trustedDocument,
      audioRequested: facts.mediaTypes.includes('audio'),
      videoRequested: facts.mediaTypes.includes('video'),
    };
    diagnostics.record('renderer-permission-denied', attributes, blank ? 'info' : undefined);
    return false;
  };

  session.decide({
    check: (question) => decide('check', question),
    request: (question) => decide('request', question),
    // Device questions are refused without a record.
    device: () => false,
    displayMedia: ({ audioRequested, frame, userGesture }) => {
      // All four must hold: the top frame asks, there is a gesture or the callback waives it,
      // audio is wanted, and the frame shows the renderer target.
      const granted =
        frame?.main === true &&
        (userGesture || allowDisplayCaptureWithoutGesture()) &&
        audioRequested &&
        isAllowedRendererNavigation(frame.address, target);
      // The video offered is the asking frame itself, not a screen; the system's sound is what
      // comes from outside the page.
      if (granted) return { video: frame, audio: 'system' };
      diagnostics.record('renderer-display-capture-denied');
      return null;
    },
  });
  const endDownloads = session.onDownload((download) => {
    download.refuse();
    diagnostics.record('renderer-download-denied');
  });
  return () => {
    session.decide(null);
    endDownloads();
  };
}

/** The window shows its own page and nothing else. */
export function installRendererContentGuards(
  page: Page,
  target: RendererTarget,
  diagnostics: WindowDiagnostics,
): () => void {
  // Takes the diagnostic code first and the address later, so one rule serves both the page and
  // its frames.
  const stay = (code: string) => (address: string) => {
    const allowed = isAllowedRendererNavigation(address, target);
    if (!allowed) diagnostics.record(code);
    return allowed;
  };
  const refuse = (code: string) => () => {
    diagnostics.record(code);
    return false;
  };
  return page.guard({
    openWindow: refuse('renderer-window-open-denied'),
    navigate: stay('renderer-navigation-denied'),
    navigateFrame: stay('renderer-frame-navigation-denied'),
    embed: refuse('renderer-webview-denied'),
  });
}

/**
 * Derived from describe, so a fact added there is known to the functions below.
 */
type PermissionFacts = ReturnType<typeof describe>;

function describe(question: PermissionQuestion, target: RendererTarget) {
  // A question without a page gets an empty address, which isBlank counts as blank.
  const documentAddress = question.page?.address ?? '';
  return {
    ...question,
    documentAddress,
    trustedRequest: isAllowedRendererNavigation(question.requestingAddress, target),
    trustedDocument: isAllowedRendererNavigation(documentAddress, target),
  };
}

function isTrustedRendererAudioPermission(facts: PermissionFacts): boolean {
  // Display capture passes here whatever its media types; 'media' passes only as exactly
  // ['audio'], so ['audio', 'video'] does not.
  const audio =
    facts.permission === 'display-capture' || (facts.permission === 'media' && isAudioOnly(facts.mediaTypes));
  return audio && facts.mainFrame && facts.trustedRequest && facts.trustedDocument;
}

function isDisplayCaptureMediaPermission(facts: PermissionFacts): boolean {
  // A media question that names no type passes under the same conditions on frame and addresses.
  // With ['video'] the list is not empty, so this allowance does not apply.
  const undecided = facts.permission === 'media' && facts.mediaTypes.length === 0;
  return undecided && facts.mainFrame && facts.trustedRequest && facts.trustedDocument;
}

/**
 * The first failed condition gives the reason: a subframe at a foreign address is recorded as
 * 'not-main-frame'.
 */
function denialReason(facts: PermissionFacts): string {
  if (!facts.mainFrame) return 'not-main-frame';
  if (!facts.trustedRequest) return 'untrusted-request';
  if (!facts.trustedDocument) return 'untrusted-document';
  // A media question with no types, in the main frame and with both addresses matching, was
  // granted before this point, so what arrives here named some type.
  if (facts.permission === 'media' && !isAudioOnly(facts.mediaTypes)) return 'media-not-audio-only';
  return 'permission-not-allowed';
}

function isAudioOnly(mediaTypes: readonly string[]): boolean {
  return mediaTypes.length === 1 && mediaTypes[0] === 'audio';
}

function isBlank(address: string): boolean {
  return address === '' || address === 'about:blank';
}
