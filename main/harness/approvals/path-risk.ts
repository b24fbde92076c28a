import type { HarnessApprovalRequest } from '../../contracts/harness/approvals.ts';

type Risk = HarnessApprovalRequest['risk'];

const CRITICAL_NAME =
  /^(?:\.(?:ssh|gnupg|aws|azure|kube|codex|opencode|npmrc|pypirc|netrc|git-credentials)|opencode\.jsonc?|\.env(?!\.example$)(?:\..*)?)$/;

// These read a path in lower case, with forward slashes and without dot segments.
const MAC_LIBRARY = '(?:~|/users/[^/]+)/library';
const APP_DATA = '[a-z]:/users/[^/]+/appdata';

/** Critical with all that lies below them. */
const CRITICAL_TREES = [
  '/(?:system|etc|s?bin|usr|boot|dev|proc|sys|root)',
  '/private/etc',
  '(?:/private)?/var/(?:db|root)',
  '/library/privilegedhelpertools',
  `(?:/library|${MAC_LIBRARY})/(?:keychains|launchagents|launchdaemons)`,
  '(?:.*/)?\\.(?:config/gcloud|local/share/keyrings)',
  '[a-z]:/(?:windows|program files(?: \\(x86\\))?|programdata)',
  `${APP_DATA}/(?:roaming/microsoft/(?:credentials|protect)|local/microsoft/credentials)`,
];

/** Critical themselves, for they hold so much. */
const BROAD_FOLDERS = [
  '/|~|[a-z]:',
  '/(?:library|private|var|private/var)',
  '(?:/home|(?:[a-z]:)?/users)(?:/[^/]+)?',
  '(?:.*/)?\\.config',
  MAC_LIBRARY,
  `${APP_DATA}(?:/roaming|/local)?(?:/microsoft)?`,
];

const CRITICAL_PATH = new RegExp(
  `^(?:(?:${CRITICAL_TREES.join('|')})(?:/.*)?|${BROAD_FOLDERS.join('|')})$`,
  's',
);

export function filesystemApprovalRisk(locations: readonly string[]): Risk {
  const risks = new Set(locations.map(pathRisk));
  if (risks.has('high')) return 'high';
  return risks.size === 0 || risks.has('medium') ? 'medium' : 'low';
}

function pathRisk(location: string): Risk {
  const path = localPath(location.trim())
    ?.replaceAll('\\', '/')
    .toLowerCase()
    .replace(/^\/\/\?\/(unc\/)?/, (_, share?: string) => (share ? '//' : ''));
  if (!path) return 'medium';
  const isAbsolute = /^(?:\/|[a-z]:\/|~(?:\/|$))/.test(path);
  const parts: string[] = [];
  for (const part of path.split('/')) {
    if (part === '..') {
      if (!isAbsolute || parts.pop() === undefined) return 'medium';
    } else if (part !== '' && part !== '.') parts.push(part);
  }
  while (/^\*+$/.test(parts.at(-1) ?? '')) parts.pop();
  const normal = (path.startsWith('/') ? '/' : '') + parts.join('/');
  const isWholeShare = path.startsWith('//') && parts.length <= 2;
  if (isWholeShare || CRITICAL_PATH.test(normal) || parts.some((part) => CRITICAL_NAME.test(part)))
    return 'high';
  return !isAbsolute || /[*?[\]{}]/.test(normal) ? 'medium' : 'low';
}

function localPath(location: string): string | undefined {
  if (!/^file:\/\//i.test(location)) return location;
  try {
    const { hostname, pathname } = new URL(location);
    const path = decodeURIComponent(pathname);
    return hostname ? `//${hostname}${path}` : path.replace(/^\/(?=[a-z]:\/)/i, '');
  } catch {
    return undefined;
  }
}
