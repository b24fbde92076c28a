/**
 * Each backend and the web application that goes with it. The local backend is known by both names of this computer, and
 * a second one can run beside it.
 */
const WEB_APPLICATIONS: ReadonlyMap<string, string> = new Map([
  ['http://127.0.0.1:27110', 'http://127.0.0.1:27111'],
  ['http://localhost:27110', 'http://127.0.0.1:27111'],
  ['http://127.0.0.1:27112', 'http://127.0.0.1:27113'],
]);

/** Where the pages lie that the desktop sends its members to; null for a backend without such pages. */
export function webApplicationOrigin(backendAddress: string | null | undefined): string | null {
  const origin = URL.parse(backendAddress ?? '')?.origin ?? '';
  return WEB_APPLICATIONS.get(origin) ?? null;
}
