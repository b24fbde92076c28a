/** This computer, and the address at which cloud machines hand out their credentials. Intranet addresses pass. */
const REFUSED_HOST = /^(?:localhost|.*\.localhost|\[::1?\]|(?:127\.|0\.|\[::ffff:).*|169\.254\.169\.254)$/;

/** Where an agent may go, with a browser or without. */
export function isBrowserUrl(text: string): boolean {
  const url = URL.parse(text);
  if (url === null || !['http:', 'https:'].includes(url.protocol)) return false;
  return url.username === '' && url.password === '' && !REFUSED_HOST.test(url.hostname.replace(/\.$/, ''));
}
