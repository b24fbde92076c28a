import { webAddress } from './links.tsx';

const KEPT_ATTRIBUTES = new Set(['start', 'style']);

/** The Markdown texts of an area as HTML for other programs: without this page's controls, pictures and own links. */
export function formattedHtml(area: ParentNode): string {
  const texts = [...area.querySelectorAll('[data-markdown]')].map((text) => text.cloneNode(true) as Element);
  for (const element of texts.flatMap((text) => [...text.querySelectorAll('*')])) {
    const address = webAddress(element.getAttribute('href') ?? '');
    if (element.matches('button, img')) element.remove();
    for (const name of element.getAttributeNames()) {
      if (!KEPT_ATTRIBUTES.has(name)) element.removeAttribute(name);
    }
    if (address) element.setAttribute('href', address);
  }
  return texts.map(({ innerHTML }) => innerHTML).join('');
}
