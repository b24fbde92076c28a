/*
 * Reads the updater's two environment variables into a configuration, or throws an error whose
 * code names the problem. The flag is settled first; the feed is then parsed, held against the
 * rule of the run mode and reduced to origin and path. isSafeFeedUrl shares that parsing but
 * answers with a boolean, and desktopInstallerUrl builds on the finished address.
 */
import { hasOnlyOriginAndPath, isLoopbackHost } from '../contracts/values/loopback-url.ts';
import type { HostSystem } from '../../platform/ports.ts';

export const DESKTOP_UPDATER_ENABLED_ENVIRONMENT_KEY = 'OSTREL_UPDATER_ENABLED';
const DESKTOP_UPDATE_FEED_URL_ENVIRONMENT_KEY = 'OSTREL_UPDATE_FEED_BASE_URL';

const MAX_UPDATE_FEED_URL_CHARACTERS = 2048;
const DESKTOP_INSTALLER_PATHS: Readonly<Record<HostSystem, string>> = {
  darwin: '/desktop/install/macos/Ostrel.dmg',
  win32: '/desktop/install/windows/Ostrel.exe',
};

type RunMode = 'development' | 'production';

export type UpdaterConfiguration =
  | { readonly enabled: true; readonly feedUrl: string }
  | { readonly enabled: false; readonly feedUrl: null };

type ConfigurationProblem =
  | 'unexpected_feed_url'
  | 'invalid_enabled_flag'
  | 'missing_feed_url'
  | 'invalid_feed_url'
  | 'unsafe_feed_url';

class DesktopUpdaterConfigurationError extends Error {
  override readonly name = 'DesktopUpdaterConfigurationError';
  readonly code: ConfigurationProblem;

  constructor(code: ConfigurationProblem) {
    super(code);
    this.code = code;
  }
}

/** Updates are either fully configured or plainly off; anything between fails the start. */
export function readDesktopUpdaterConfiguration(input: {
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly mode: RunMode;
}): UpdaterConfiguration {
  const flag = input.environment[DESKTOP_UPDATER_ENABLED_ENVIRONMENT_KEY] ?? '0';
  const feed = input.environment[DESKTOP_UPDATE_FEED_URL_ENVIRONMENT_KEY];
  if (flag === '0') {
    if (feed) throw new DesktopUpdaterConfigurationError('unexpected_feed_url');
    return { enabled: false, feedUrl: null };
  }
  // Only the exact texts 0 and 1 count; "true" or "1 " throws here.
  if (flag !== '1') throw new DesktopUpdaterConfigurationError('invalid_enabled_flag');
  if (!feed) throw new DesktopUpdaterConfigurationError('missing_feed_url');
  return { enabled: true, feedUrl: parseFeedUrl(feed, input.mode) };
}

function parseFeedUrl(text: string, mode: RunMode): string {
  const url = readFeedUrl(text);
  if (!url) throw new DesktopUpdaterConfigurationError('invalid_feed_url');
  // Production asks for https on whatever host; development asks for a loopback host, with http or
  // https.
  if (!(mode === 'production' ? url.protocol === 'https:' : isLoopbackFeed(url))) {
    throw new DesktopUpdaterConfigurationError('unsafe_feed_url');
  }
  // All trailing slashes go: /desktop/stable// becomes /desktop/stable, and a bare / leaves the
  // origin alone.
  return url.origin + url.pathname.replace(/\/+$/, '');
}

/** Whether a build of either mode could have this feed. */
export function isSafeFeedUrl(text: string): boolean {
  const url = readFeedUrl(text);
  return url !== null && (url.protocol === 'https:' || isLoopbackFeed(url));
}

/**
 * The raw text is checked before parsing, because the URL parser silently strips outer spaces and
 * inner tabs and line breaks, and a changed address would pass.
 */
function readFeedUrl(text: string): URL | null {
  // oxlint-disable-next-line no-control-regex
  if (text !== text.trim() || text.length > MAX_UPDATE_FEED_URL_CHARACTERS || /[\0-\x1f\x7f]/.test(text))
    return null;
  const url = URL.parse(text);
  // A scheme such as file: has the origin "null", a word that parseFeedUrl would otherwise build
  // into the address.
  return url && url.origin !== 'null' && hasOnlyOriginAndPath(url) ? url : null;
}

function isLoopbackFeed(url: URL): boolean {
  return (url.protocol === 'http:' || url.protocol === 'https:') && isLoopbackHost(url);
}

/** The full installer, for a member whose copy cannot update itself. */
export function desktopInstallerUrl({ feedUrl }: UpdaterConfiguration, platform: HostSystem): string | null {
  // The path starts with a slash and so replaces the feed's whole path: /desktop/stable gives way
  // to /desktop/install/macos/Ostrel.dmg on darwin.
  return feedUrl === null ? null : new URL(DESKTOP_INSTALLER_PATHS[platform], feedUrl).href;
}
