/** Walks through the sign-in pages as a browser without scripts does, for tests that need no window. */
export class PageVisitor {
  #cookie = '';
  #address = '';
  #text = '';

  /** The text of the page now open. */
  get text(): string {
    return this.#text;
  }

  async open(address: string, form?: Readonly<Record<string, string>>): Promise<void> {
    let target = new URL(address, this.#address || undefined).href;
    let body = form && new URLSearchParams(form);
    for (;;) {
      const response = await fetch(target, {
        method: body ? 'POST' : 'GET',
        headers: { cookie: this.#cookie },
        redirect: 'manual',
        ...(body && { body }),
      });
      this.#cookie = response.headers.get('set-cookie')?.split(';')[0] ?? this.#cookie;
      this.#address = target;
      this.#text = await response.text();
      const location = response.headers.get('location');
      if (location === null) return;
      target = new URL(location, target).href;
      body = undefined;
    }
  }

  /** Sends the form of the open page. */
  async submit(form: Readonly<Record<string, string>>): Promise<void> {
    const action = /<form method="post"(?: action="([^"]*)")?/.exec(this.#text);
    if (!action) throw new Error(`The page has no form: ${this.#text}`);
    await this.open(plain(action[1] ?? this.#address), form);
  }

  async follow(linkText: string): Promise<void> {
    const links = [...this.#text.matchAll(/<a\b[^>]*href="([^"]*)"[^>]*>([^<]*)/g)];
    const link = links.find(([, , text]) => text?.trim() === linkText)?.[1];
    if (link === undefined) throw new Error(`The page has no link "${linkText}": ${this.#text}`);
    await this.open(plain(link));
  }

  /** The link that leads back to the desktop, once the last page is open. */
  get returnLink(): string {
    const link = /id="return"[^>]*href="([^"]*)"/.exec(this.#text)?.[1];
    if (link === undefined) throw new Error(`This is not the last page: ${this.#text}`);
    return plain(link);
  }

  /** The value of the choice whose button shows this name. */
  choice(name: string): string {
    const buttons = [...this.#text.matchAll(/<button[^>]*value="([^"]*)"[^>]*>(.*?)<\/button>/gs)];
    const value = buttons.find(([, , text]) => text?.includes(`>${name}<`))?.[1];
    if (value === undefined) throw new Error(`The page offers no "${name}": ${this.#text}`);
    return value;
  }
}

const plain = (text: string) =>
  text
    .replaceAll('&quot;', '"')
    .replaceAll('&#39;', "'")
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&');

/** Signs in on the pages behind an authorization address and answers the link back to the desktop. */
export async function signInThroughPages(
  authorizationAddress: string,
  member: { readonly email: string; readonly password: string },
  organization: string,
): Promise<string> {
  const visitor = new PageVisitor();
  await visitor.open(authorizationAddress);
  await visitor.submit({ email: member.email, password: member.password });
  await visitor.submit({ choice: visitor.choice(organization) });
  return visitor.returnLink;
}
