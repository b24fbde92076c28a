// Mail as elements of the page. The runtime has sanitised it; still, nothing is taken over that is not built here.
import { isMailAttribute, MAIL_ELEMENTS } from '../../../main/contracts/mail/html.ts';
import { concealedHost, webAddress } from '../../parts/markdown/links.tsx';

const DATA_IMAGE = /^data:image\/(?:png|gif|jpe?g|webp);base64,/;

/** Pictures that are not in the mail itself stay hidden, with `data-cid` or `data-remote-src`. */
export function buildMail(html: string): DocumentFragment {
  const fragment = document.createDocumentFragment();
  copyChildren(parseForeign(html), fragment);
  return fragment;
}

/** The page's policy refuses style attributes, even in a document that is only parsed. Here they are called `data-style`. */
export function parseForeign(html: string): HTMLElement {
  const parsable = html.replace(/<[a-z][^<>]*>/gi, (tag) => tag.replaceAll(/\sstyle\s*=/gi, ' data-style='));
  return new DOMParser().parseFromString(`<body>${parsable}`, 'text/html').body;
}

function copyChildren(source: Node, target: ParentNode): void {
  for (const child of source.childNodes) {
    if (child instanceof Text) target.append(child.data);
    else if (child instanceof HTMLElement && MAIL_ELEMENTS.has(child.localName)) target.append(copy(child));
  }
}

function copy(source: HTMLElement): HTMLElement {
  const element = document.createElement(source.localName);
  const isImage = element instanceof HTMLImageElement;
  if (isImage) element.alt = '';
  for (const { name, value } of source.attributes) {
    if (name === 'data-style') element.style.cssText = /url\s*\(|image|\\/i.test(value) ? '' : value;
    else if (isSafe(source.localName, name, value)) element.setAttribute(name, value);
  }
  copyChildren(source, element);
  if (isImage) element.hidden = !element.hasAttribute('src');
  return element;
}

function isSafe(tag: string, name: string, value: string): boolean {
  if (name === 'data-cid' || name === 'data-remote-src') return tag === 'img';
  if (name === 'style' || !isMailAttribute(tag, name)) return false;
  if (name === 'href') return webAddress(value) !== null || /^mailto:/i.test(value);
  return name !== 'src' || DATA_IMAGE.test(value);
}

/** Tells where each link really leads. */
export function exposeLinks(content: ParentNode): void {
  for (const link of content.querySelectorAll<HTMLAnchorElement>('a[href]')) {
    link.title = link.href;
    link.draggable = false;
    const host = concealedHost(link.href, link.textContent);
    if (host) link.after(Object.assign(document.createElement('bdi'), { textContent: ` (${host})` }));
  }
}
