const AUTHORIZATION_HOST = 'auth.openai.com';
const MAX_URL_LENGTH = 4096;

/** Opens a model provider's sign-in page. The engine names the address, so only the provider's own host passes. */
export class SystemBrowserOpenCodeProviderAuthorization {
  readonly #openUrl: (address: string) => Promise<void>;

  constructor(openUrl: (address: string) => Promise<void>) {
    this.#openUrl = openUrl;
  }

  async openOpenAiAuthorizationUrl(address: string): Promise<void> {
    const url = address.length <= MAX_URL_LENGTH ? URL.parse(address) : null;
    if (url?.origin !== `https://${AUTHORIZATION_HOST}` || url.username || url.password || url.hash) {
      throw new TypeError('OpenAI authorization URL is invalid.');
    }
    await this.#openUrl(url.href);
  }
}
