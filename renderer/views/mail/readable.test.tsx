/*
 * Checks which colours keepReadable gives to texts, links and list entries of a mail built by
 * buildMail. Both tests attach the mail to the document first, because the colours are judged by
 * computed styles, and then compare the inline colours that result.
 */
import { expect, test } from 'vitest';
import { buildMail } from './html.ts';
import { keepReadable } from './readable.ts';

/**
 * The grey has a contrast of about 1.9 on white, just above the 1.5 demanded of a sender's own
 * colour, so it must survive.
 */
const [WHITE, BLACK, GREY, NAVY] = [
  'rgb(255, 255, 255)',
  'rgb(0, 0, 0)',
  'rgb(187, 187, 187)',
  'rgb(27, 42, 73)',
];

test.each([
  ['white on a picture that is not there', '', `color: ${WHITE}`, BLACK],
  ['white on such a picture in a dark box', `background-color: ${NAVY}`, `color: ${WHITE}`, WHITE],
  ['dark on a dark box', `background-color: ${NAVY}`, `color: ${BLACK}`, WHITE],
  ['a light grey', '', `color: ${GREY}`, GREY],
  ['a hidden preview for the list', '', `color: ${WHITE}; font-size: 1px`, WHITE],
])('a text of a mail stays readable: %s', (_case, outer, inner, shown) => {
  const page = document.createElement('div');
  page.append(buildMail(`<div style="${outer}"><p style="${inner}">Sale</p></div>`));
  document.body.append(page);
  keepReadable(page);
  // Looked up after the call, since an unreadable text is wrapped in a new span that becomes its
  // parent.
  const text = document.createTreeWalker(page, NodeFilter.SHOW_TEXT).nextNode();
  page.remove();
  expect([text?.textContent, text?.parentElement?.style.color]).toEqual(['Sale', shown]);
});

test('links and bullets stay readable in a dark box, and keep a colour that the sender chose', () => {
  const page = document.createElement('div');
  const links = `<a href="https://a.example">Bill</a><a href="https://a.example" style="color: ${GREY}">Help</a>`;
  page.append(
    buildMail(
      `<div style="background-color: ${NAVY}; color: ${BLACK}">${links}<ul><li>One</li></ul></div>${links}`,
    ),
  );
  const style = document.createElement('style');
  // Stands in for the view's own link colour. It is not inline, so the stricter limit of 4.5
  // applies: on the navy box it reaches only about 1.55 and turns white, on white about 9.2 and
  // stays untouched, hence the empty string.
  style.textContent = 'a { color: rgb(8, 79, 91); }';
  document.body.append(style, page);
  keepReadable(page);
  const colors = Array.from(page.querySelectorAll<HTMLElement>('a, li'), (element) => element.style.color);
  page.remove();
  style.remove();
  expect(colors).toEqual([WHITE, GREY, WHITE, '', GREY]);
});
