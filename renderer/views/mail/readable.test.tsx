import { expect, test } from 'vitest';
import { buildMail } from './html.ts';
import { keepReadable } from './readable.ts';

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
  const text = document.createTreeWalker(page, NodeFilter.SHOW_TEXT).nextNode();
  page.remove();
  expect([text?.textContent, text?.parentElement?.style.color]).toEqual(['Sale', shown]);
});
