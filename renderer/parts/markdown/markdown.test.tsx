/*
 * Renders Markdown into a detached page and checks what a reader, a click or another program would
 * get from it. One helper supplies the link and picture targets and records which pictures are
 * asked for, so that the tests can compare text, addresses and loads. The block lexers are also
 * compared directly, without rendering, to show that streaming in pieces gives the same blocks as
 * lexing at once.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { lexBlocks, StreamingLexer } from './blocks.ts';
import { formattedHtml } from './formatted.ts';
import { MarkdownTargetsContext, webAddress } from './links.tsx';
import { Markdown } from './markdown.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Renders the texts one after the other into the same root, so the component keeps its lexer and
 * memoised blocks between them. What is returned describes the page after the last one.
 */
async function show(...texts: readonly (readonly [text: string, streaming: boolean])[]) {
  const page = document.createElement('div');
  const root = createRoot(page);
  const loaded: string[] = [];
  const targets = {
    // Only plain web addresses can be opened; any other link loses its anchor and shows as a span.
    opener: (href: string) => (webAddress(href) ? () => undefined : null),
    loadImage: async (href: string) => {
      loaded.push(href);
      return new Blob(['picture']);
    },
  };
  for (const [text, streaming] of texts) {
    await act(async () =>
      root.render(
        <MarkdownTargetsContext value={targets}>
          <Markdown text={text} streaming={streaming} />
        </MarkdownTargetsContext>,
      ),
    );
  }
  const addresses = (selector: string, attribute: string) =>
    [...page.querySelectorAll(selector)].map((element) => element.getAttribute(attribute));
  return { page, loaded, links: addresses('a', 'href'), images: addresses('img', 'src') };
}

// Each row holds the source, the text that the page must show, and the addresses that may remain
// as links. Where a label names another host than the address, the expected text ends with the
// real one in brackets.
test.each([
  ['<script>alert(1)</script>', '<script>alert(1)</script>', []],
  ['An <img src="https://evil.example/a.png"> here', 'An <img src="https://evil.example/a.png"> here', []],
  ['[open](javascript:alert(1))', 'open', []],
  ['[open](java&#115;cript:alert(1))', 'open', []],
  ['[open](file:///etc/passwd)', 'open', []],
  ['[bank](https://bank.example@evil.example/)', 'bank', []],
  ['![chart](https://evil.example/?secret)', 'chart', ['https://evil.example/?secret']],
  ['![chart](//evil.example/a.png)', 'chart', []],
  ['![chart](data:image/svg+xml,a)', 'chart', []],
  ['[R&amp;D](https://example.com/?a=1&amp;b=2)', 'R&D', ['https://example.com/?a=1&b=2']],
  [
    '[https://bank.example](https://evil.example/)',
    'https://bank.example (evil.example)',
    ['https://evil.example/'],
  ],
  [
    '[See **bank**&#46;example.](https://evil.example/)',
    'See bank.example. (evil.example)',
    ['https://evil.example/'],
  ],
  ['![bank.example](https://evil.example/)', 'bank.example (evil.example)', ['https://evil.example/']],
  [
    '[www.bank.example/a.pdf, 2.5 MB](https://bank.example/a)',
    'www.bank.example/a.pdf, 2.5 MB',
    ['https://bank.example/a'],
  ],
  ['Run &#x202e;`rm \u202Etxt.a`', 'Run rm \\u{202e}txt.a', []],
  ['&lt;b&gt; &#38;amp; `&amp;`', '<b> &amp; &amp;', []],
])('%s is harmless', async (source, text, links) => {
  const shown = await show([source, false]);
  expect(shown.page.textContent).toBe(text);
  expect(shown.links).toEqual(links);
  // No picture may be rendered or even asked for, and no element may come from HTML in the source.
  // Markdown's own bold text is a strong element, so a b could only stem from such HTML.
  expect([shown.images, shown.loaded, shown.page.querySelector('script, b')]).toEqual([[], [], null]);
});

test('single line breaks and footnotes stay', async () => {
  const { page } = await show(['Northfold[^1]\nHarbour Street 4\n\n[^1]: Roastery', false]);
  expect([...page.querySelectorAll('p')].map(({ innerHTML }) => innerHTML)).toEqual([
    'Northfold[^1]<br>Harbour Street 4',
    '[^1]: Roastery',
  ]);
});

// A relative path counts as local, so it goes to loadImage as written, and the image gets an
// object URL made from the returned blob.
test('a picture in the chat’s folder comes from the runtime', async () => {
  const { images, loaded } = await show(['![chart](out/chart.png)', false]);
  expect([loaded, images]).toEqual([['out/chart.png'], [expect.stringMatching(/^blob:/)]]);
});

test.each([
  '# Plan\n\nFirst.\n\n- one\n\n- two\n\n  more\n\n- three\n\nEnd.\n\nTitle\n===\n\nText',
  'Before\n\n```js\nconst a = 1;\n\n\nconst b = 2;\n```\n\n> quote\nlazy\n\n1. a\n   - b\n2. c\n\nAfter',
  'Steps\n\n1. one\n\n2. two\n\n3. three\n\nEnd',
  'Intro\r\n\r\nMore\r\n\r\n| a | b |\r\n|---|--:|\r\n| 1 | 2 |\r\n\r\nOne\r\n\r\nTwo',
  'One\n\n[a]: https://a.example\n\nTwo\n\n[a]: https://b.example\n\nThree\n\nFour\n\nFive',
])('each prefix of a streamed text has the blocks of a whole parse: %j', (source) => {
  // One lexer for all prefixes, so that blocks it finished early are carried along and a wrong
  // early decision shows up later.
  const lexer = new StreamingLexer();
  // Spaces and definitions are left out because the page shows neither. The raw text is trimmed,
  // since the blank lines at a block's end may differ with where the source was cut.
  const outline = (blocks: ReturnType<typeof lexBlocks>) =>
    blocks.flatMap(({ type, raw }) => (type === 'space' || type === 'def' ? [] : `${type} ${raw.trim()}`));
  for (let length = 1; length <= source.length; length += 1) {
    const prefix = source.slice(0, length);
    expect(outline(lexer.lex(prefix)), prefix).toEqual(outline(lexBlocks(prefix)));
  }
});

test('other programs get the formatting, but none of the page’s own controls and links', async () => {
  const source = 'See [the offer](https://a.example/), **not** [this](file:///etc/a).\n\n```\n1 < 2\n```';
  const { page } = await show([source, false]);
  // Attributes are stripped from the group and code wrappers too, which leaves bare div tags for
  // this pattern to remove. The file address has no opener, hence the span, and the copy button is
  // gone from the code.
  expect(formattedHtml(page).replaceAll(/<\/?div>/g, '')).toBe(
    '<p>See <a href="https://a.example/">the offer</a>, <strong>not</strong> <span>this</span>.</p><pre>1 &lt; 2</pre>',
  );
});

test('a link that is defined further down appears when the text is finished', async () => {
  const start = 'See [the offer][1].\n\nOne\n\nTwo\n\nThree';
  const whole = `${start}\n\n[1]: https://example.com/offer`;
  // After the first text, its opening paragraph is already finished, as only the last two blocks
  // stay open. The definition that comes with the second text therefore cannot reach it; the last
  // render lexes everything again and makes the link.
  const { links } = await show([start, true], [whole, true], [whole, false]);
  expect(links).toEqual(['https://example.com/offer']);
});

test.each([500, 20_000])('a quote nested %i deep shows as it was written', async (depth) => {
  const text = `${'>'.repeat(depth)} deep`;
  // Whether the lexer throws or returns a tree deeper than the limit, lexBlocks falls back to a
  // verbatim block, whose raw source is what shows.
  for (const streaming of [true, false]) expect((await show([text, streaming])).page.textContent).toBe(text);
});
