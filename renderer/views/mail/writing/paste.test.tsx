/*
 * Feeds pieces of foreign HTML to `pastedHtml` and compares the exact markup that comes back, or
 * null where plain text is enough.
 */
import { expect, test } from 'vitest';
import { pastedHtml } from './paste.ts';

// A `b` of normal weight writes no bold, while a span of weight 700 does. An empty cell keeps its
// gaps, hence the two blanks in "Huila |  | 420". A link around a mere image gives null because no
// text is left.
test.each([
  [
    '<html><head><style>p{}</style></head><body>\n<p style="color:red">See <a href="https://a.example/x" onclick="x()">the <strong>list</strong></a></p>\n</body>',
    '<div>See <a href="https://a.example/x">the <b>list</b></a></div>',
  ],
  [
    '<b style="font-weight:normal"><span style="font-weight:700">A</span><ul><li><em>b</em></li></ul></b>',
    '<b>A</b><ul><li><i>b</i></li></ul>',
  ],
  ['<i>a</i><img src="https://a.example/p.png"><a href="javascript:x()">b</a>', '<i>a</i>b'],
  [
    '<table><tr><th>Lot</th><th><b>Price</b></th></tr>\n<tr><td><p>Huila</p></td>\n<td></td><td><p>420</p></td></tr></table>',
    '<div>Lot | <b>Price</b></div><div>Huila |  | 420</div>',
  ],
  ['<table><tr><td>Huila</td><td>12</td><td></td></tr></table>', '<div>Huila | 12 | </div>'],
  ['<table><tr><td>Only one cell</td></tr></table>', null],
  ['<p>Only text</p>', null],
  ['<a href="https://a.example"><img src="https://a.example/p.png"></a>', null],
])('pasting %s writes %s', (html, written) => {
  expect(pastedHtml(html)).toBe(written);
});
