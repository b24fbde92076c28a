/** A route of the main process, with its own bearer. */
export interface Endpoint {
  readonly url: string;
  readonly token: string;
}

export function postJson(
  { url, token }: Endpoint,
  body: unknown,
  signal: AbortSignal,
  headers: Readonly<Record<string, string>> = {},
): Promise<Response> {
  return fetch(url, {
    method: 'POST',
    redirect: 'error',
    headers: { ...headers, authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  });
}
