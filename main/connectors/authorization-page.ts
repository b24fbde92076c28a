import { isLoopbackHost } from '../contracts/values/loopback-url.ts';

const MAX_AUTHORIZATION_URL_LENGTH = 2048;

interface AuthorizationOptions {
  /** The build that the service sends the member back to. */
  readonly desktopTarget: 'release' | 'staging';
  readonly mode: 'production' | 'development';
  readonly openExternal: (address: string) => Promise<void>;
}

/** Opens a connector's consent page. The backend names the address, so it is checked before the system sees it. */
export class SystemBrowserOAuthAuthorization {
  readonly desktopTarget: AuthorizationOptions['desktopTarget'];
  readonly #options: AuthorizationOptions;

  constructor(options: AuthorizationOptions) {
    this.desktopTarget = options.desktopTarget;
    this.#options = options;
  }

  async openAuthorizationUrl(address: string): Promise<void> {
    const { mode, openExternal } = this.#options;
    const url = address.length <= MAX_AUTHORIZATION_URL_LENGTH ? URL.parse(address) : null;
    const isLocal = mode === 'development' && url?.protocol === 'http:' && isLoopbackHost(url);
    if (!url || (url.protocol !== 'https:' && !isLocal) || url.username || url.password || url.hash) {
      throw new TypeError('OAuth authorization URL is invalid.');
    }
    await openExternal(url.href);
  }
}
