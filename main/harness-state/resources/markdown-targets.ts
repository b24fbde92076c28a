const MAX_TARGET_LENGTH = 4096;
const CONTROL = /\p{Cc}/u;
const SCHEME = /^[a-z][a-z\d+.-]*:/i;
const DRIVE_PATH = /^[a-z]:[\\/]/i;
const SLASH_BEFORE_DRIVE = /^\/(?=[a-z]:\/)/i;
const LINE_SUFFIX = /:\d+(?::\d+)?$/;

/** The local path, absolute or relative, that a link or image of a chat's Markdown names. Never a network path. */
export function localMarkdownPath(target: string): string | null {
  if (target.length > MAX_TARGET_LENGTH || target !== target.trim() || CONTROL.test(target)) return null;
  const place = percentDecoded(encodedPath(target))?.replace(LINE_SUFFIX, '');
  if (!place || CONTROL.test(place) || /^[\\/]{2}/.test(place)) return null;
  return SCHEME.test(place) && !DRIVE_PATH.test(place) ? null : place;
}

export function relativeMarkdownPath(target: string): string | null {
  const place = SCHEME.test(target) ? null : localMarkdownPath(target);
  return place === null || /^(?:[\\/]|[a-z]:)/i.test(place) ? null : place;
}

function encodedPath(target: string): string | null {
  if (/^file:/i.test(target)) {
    const url = URL.parse(target);
    return url?.host === '' && url.search === '' ? url.pathname.replace(SLASH_BEFORE_DRIVE, '') : null;
  }
  // Models that are used to a sandbox of their own write its prefix before local paths.
  const sandboxed = /^sandbox:(.*)$/i.exec(target)?.[1];
  if (sandboxed !== undefined && !/^\/(?![\\/])[^?]*$/.test(sandboxed)) return null;
  const plain = sandboxed?.replace(SLASH_BEFORE_DRIVE, '') ?? target;
  return plain.startsWith('?') ? null : (plain.split('#', 1)[0] ?? null);
}

function percentDecoded(text: string | null): string | null {
  try {
    return text && decodeURIComponent(text);
  } catch {
    return null;
  }
}
