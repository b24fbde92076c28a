/*
 * Checks how mail content is made fit to show: HTML sanitising and cutting, plain text, address
 * headers, inline pictures and remote pictures. Most checks are tables of an input with its exact
 * expected output. The remote pictures run against a fake `fetch`, so nothing leaves the computer.
 */
import { describe, expect, test, vi } from 'vitest';
import type { HttpFetch } from '../../support/response-body.ts';
import { domainOf, parseAddressList } from './addresses.ts';
import { matchInlineImages } from './inline-images.ts';
import { fetchRemoteImages } from './remote-images.ts';
import { cutHtml, sanitizeMailHtml } from './sanitize.ts';
import { htmlToText } from './text.ts';

/**
 * Links that keep their address must get exactly these attributes, in this order.
 */
const OUTSIDE = 'target="_blank" rel="noopener noreferrer nofollow"';

describe('sanitising', () => {
  // Each pair is a mail's HTML and the exact result. Of a `background`, only a colour survives:
  // one that stands by itself wins, as `Gold` does over the gradient's colours, and otherwise the
  // first colour in the gradient is taken. The word `red` inside a URL is no colour. Where no
  // colour is found, the declaration disappears.
  test.for([
    [
      '<title>t</title><article id=a>a<script>1</script><!--c--></article><form>b</form>',
      '<div>a</div><div>b</div>',
    ],
    [
      '<form action="https://a.example"><p>Amount: 40</p><input value=x><button>Pay</button></form>',
      '<div><p>Amount: 40</p></div>',
    ],
    ...[
      ['background: #1b2a49; color: #fff', 'background-color: #1b2a49; color: #fff'],
      [
        'background: url(https://a.example/x) no-repeat Navy; color: #fff',
        'background-color: Navy; color: #fff',
      ],
      [
        'background: linear-gradient(90deg, rgb(1, 2, 3), red); color: #fff',
        'background-color: rgb(1, 2, 3); color: #fff',
      ],
      ['color: #fff; padding: 1px; background: url(https://a.example/red) 10px', 'color: #fff; padding: 1px'],
      ['background: none; color: #fff', 'color: #fff'],
    ].map(([style, safe]) => [`<b style="${style}">`, `<b style="${safe}"></b>`] as const),
    ...['style="background: #000"', 'bgcolor=#000'].map(
      (ground) =>
        [
          `<body ${ground}><p style="color: #fff">a</p>`,
          '<div style="background-color: #000"><p style="color: #fff">a</p></div>',
        ] as const,
    ),
    [
      '<b style="background: linear-gradient(red, rgb(1, 2, 3)) Gold">',
      '<b style="background-color: Gold"></b>',
    ],
    ['<svg><p>out</p></svg><math><mi><a href="https://a.example">in</a></mi></math>', '<p>out</p>'],
    ['<noscript><p title="</noscript><img src=x onerror=alert(1)>">', '"&gt;'],
    ['<xmp><img src=x onerror=1></xmp>', '&lt;img src=x onerror=1&gt;'],
    ['<p onclick=1 class=c title=\'"&lt;\' dir="URL (x)">a &amp; b', '<p title="&quot;&lt;">a &amp; b</p>'],
    [
      '<b style="COLOR:red;position:fixed;border:url (x);width:\\31;display:BLOCK;nonsense">',
      '<b style="color: red"></b>',
    ],
    [
      '<a href=" java&#9;script:alert(1)">a</a><a href="#top">b</a><a href="https://me@a.example">c</a>',
      '<a>a</a><a>b</a><a>c</a>',
    ],
    ['<a target=_top href="HTTP://A.example">a</a>', `<a href="http://a.example/" ${OUTSIDE}>a</a>`],
    ['<img alt=a src="data:image/png;base64,AA==">', '<img alt="a" src="data:image/png;base64,AA==">'],
    ["<img alt=a width=2 src='CID:Logo\"@x'>", '<img data-cid="Logo&quot;@x" hidden width="2">'],
    [
      '<img src="https://a.example/p" srcset="https://b.example/p 2x">',
      '<img data-remote-src="https://a.example/p" hidden>',
    ],
    [
      '<img src="http://a.example/p"><img src="data:image/svg+xml;base64,AA=="><td background="https://a.example">',
      '',
    ],
    [
      '<table>a<tr><td>c</td></tr><i>b</i></table>',
      'a<i>b</i><table><tbody><tr><td>c</td></tr></tbody></table>',
    ],
  ] as const)('%s', ([html, safe]) => {
    // Strings are compared whole, so even the order of attributes and the spacing of styles are
    // fixed by these cases.
    expect(sanitizeMailHtml(html)).toBe(safe);
  });

  // Without the parser's bounds, each of these takes minutes or all memory.
  const numbered = (count: number, piece: (index: number) => string) =>
    Array.from({ length: count }, (_, index) => piece(index)).join('');
  // The second value is a function, so each huge text is built only when its own case runs.
  test.for([
    ['endless nesting', () => '<div>'.repeat(790_000)],
    ['endless attributes', () => `<p ${numbered(450_000, (index) => `a${index} `)}>`],
    ['attributes that the body gathers', () => numbered(250_000, (index) => `<body a${index}>`)],
    [
      'formatting that is reopened for ever',
      () => `<p>${numbered(300, (index) => `<b title=${index}>`)}${'<p>x'.repeat(900_000)}`,
    ],
    ['a background of addresses without end', () => `<b style="background: ${'url('.repeat(900_000)}">`],
    ['a background of one endless word', () => `<b style="background: ${'a-'.repeat(1_900_000)}">`],
    [
      'a long style that is copied for ever',
      () => `<p><b style="${'a:b;'.repeat(500_000)}">${'<p>x'.repeat(400_000)}`,
    ],
    ['strays in a table', () => `<table>${'<i></i>'.repeat(90_000)}${'x<!>'.repeat(800_000)}`],
  ] as const)('a mail with %s still shows its beginning', ([, rest]) => {
    // The heading is exactly 18 characters long. What becomes of the rest is left open; the
    // beginning must come through unharmed.
    expect(sanitizeMailHtml(`<h1>Dear Mara</h1>${rest()}`).slice(0, 18)).toBe('<h1>Dear Mara</h1>');
  });

  test('a cut leaves no half tag', () => {
    // Eight characters end in `<b t` and fourteen inside the quoted title, so both cuts go back to
    // the text before that tag.
    expect([8, 14].map((length) => cutHtml('<p>a<b title="c">d</b></p>', length))).toEqual(['<p>a', '<p>a']);
  });
});

test('the text of HTML keeps its paragraphs and nothing hidden', () => {
  // A line break in the source is only a space, `<br>` is one new line, and the nested `<div><p>`
  // makes a single blank line, not two.
  expect(htmlToText('<style>p{}</style><p> a \n b<br>c </p><div><p>d</p></div>')).toBe('a b\nc\n\nd');
});

test('an address header is split outside of quotes, and a blank name is no name', () => {
  // The comma in the quoted name must not split, the empty entry between two commas is dropped,
  // and a name of mere whitespace becomes null.
  expect(parseAddressList('"Berg, \\"Jo\\"" <jo@a.example>,, b@b.example, " \t" <c@c.example>')).toEqual([
    { name: 'Berg, "Jo"', address: 'jo@a.example' },
    { name: null, address: 'b@b.example' },
    { name: null, address: 'c@c.example' },
  ]);
  // The outer quotes are removed first and the escaped ones restored afterwards, so the inner pair
  // stays part of the name.
  expect(parseAddressList(String.raw`"\"Doe, Jo\"" <jo@a.example>`)).toEqual([
    { name: '"Doe, Jo"', address: 'jo@a.example' },
  ]);
  expect(['a@B.example', '@b.example', 'a b@c'].map(domainOf)).toEqual(['b.example', null, null]);
});

// `LOGO.png@1` finds `logo.png` by name, regardless of case and of what follows the `@`. In the
// first row a single id and a single fitting picture are left, so `x` gets `photo.jpg`. In the
// second, `x` and `y` would compete for it, so neither does. A PDF is never matched, even by its
// exact name.
test.for([
  [['LOGO.png@1', 'x'], { 'LOGO.png@1': 'logo.png', x: 'photo.jpg' }],
  [['logo.png', 'x', 'y'], { 'logo.png': 'logo.png' }],
  [['terms.pdf'], {}],
] as const)('the content ids %j get %j', ([ids, names]) => {
  // `huge.png` goes to no id in any row, which is what leaves `photo.jpg` as the one remaining
  // choice. Its size of 0 and its type in capitals do not rule it out.
  const attachments = [
    { id: '0', name: 'terms.pdf', mimeType: 'application/pdf', size: 1 },
    { id: '1', name: 'photo.jpg', mimeType: 'IMAGE/JPG', size: 0 },
    { id: '2', name: 'huge.png', mimeType: 'image/png', size: 3_000_000 },
    { id: '3', name: 'logo.png', mimeType: 'image/png', size: 1 },
  ];
  expect(
    Object.fromEntries([...matchInlineImages(ids, attachments)].map(([id, { name }]) => [id, name])),
  ).toEqual(names);
});

describe('remote pictures', () => {
  // The controller is not kept, so this signal is never aborted.
  const { signal } = new AbortController();
  const picture = (type: string, body: string | Buffer<ArrayBuffer> = 'a') =>
    new Response(body, { headers: { 'content-type': type } });

  // The hosts cover names with a trailing dot, a name without any dot, an address written as a
  // single number, private and local IPv4 ranges, and IPv6 forms including one that wraps an IPv4
  // address.
  test.for(
    'localhost. printer.local. intranet 2130706433 10.0.0.1 172.16.5.4 169.254.1.1 100.64.0.1 [::1] [fd00::1] [fe80::1] [::ffff:10.0.0.1]'.split(
      ' ',
    ),
  )('%s is never asked, also not by a redirect', async (host) => {
    // Whatever is asked answers with a redirect to the forbidden host, so one run tests both the
    // direct address and the detour.
    const fetch = vi.fn<HttpFetch>(async () => Response.redirect(`https://${host}/p`));
    expect(await fetchRemoteImages([`https://${host}/p`, 'https://a.example/p'], { fetch, signal })).toEqual(
      [],
    );
    // Only the public address was requested. The mode `manual` matters: if `fetch` followed
    // redirects itself, the new host would be contacted before it could be checked.
    expect(fetch.mock.calls.map(([url, { redirect }]) => [url, redirect])).toEqual([
      ['https://a.example/p', 'manual'],
    ]);
  });

  test('one that fails, loops, is too large or is no picture hides no other', async () => {
    // `down` has no entry, so the fake `fetch` throws for it. `moved` redirects to the relative
    // address `good`, which has to be resolved against its own, and `large` is one byte over 2
    // MiB.
    const answers: Record<string, () => Response> = {
      moved: () => new Response(null, { status: 302, headers: { location: 'good' } }),
      good: () => picture('image/jpg; x=1'),
      loop: () => Response.redirect('https://a.example/loop'),
      drawing: () => picture('image/svg+xml'),
      large: () => picture('image/png', Buffer.alloc(2 * 1024 * 1024 + 1)),
    };
    const onError = vi.fn<(error: unknown) => void>();
    // `moved` is listed twice but may appear only once in the result.
    const urls = ['down', 'loop', 'drawing', 'large', 'moved', 'moved'].map(
      (name) => `https://a.example/${name}`,
    );
    const images = await fetchRemoteImages(urls, {
      signal,
      onError,
      fetch: async (url) => answers[url.split('/').at(-1)!]!(),
    });
    // The picture keeps the address that the mail used, not the one it was redirected to, so it
    // can be found in the HTML again. The type `image/jpg; x=1` becomes `image/jpeg`, and `YQ==`
    // is the body `a` in base64.
    expect(images).toEqual([{ url: 'https://a.example/moved', dataUrl: 'data:image/jpeg;base64,YQ==' }]);
    // One report only, although four of the addresses bring no picture.
    expect(onError).toHaveBeenCalledOnce();
  });
});
