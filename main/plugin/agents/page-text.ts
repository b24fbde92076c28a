// The converters are loaded on first use: the engine waits for the plugin before its first answer.
const HIDDEN_ELEMENTS: ReadonlySet<string> = new Set([
  'script',
  'style',
  'noscript',
  'iframe',
  'object',
  'embed',
]);

/** Decodes in the declared charset, and as UTF-8 when there is none or it is unknown. */
export function decodePage(bytes: Uint8Array, contentType: string): string {
  const charset = /;\s*charset\s*=\s*"?([^\s";]+)/i.exec(contentType)?.[1];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

export async function toMarkdown(html: string): Promise<string> {
  const { default: Converter } = await import('turndown');
  return new Converter({
    headingStyle: 'atx',
    hr: '---',
    bulletListMarker: '-',
    codeBlockStyle: 'fenced',
    emDelimiter: '*',
  })
    .remove(['script', 'style', 'meta', 'link'])
    .turndown(html);
}

export async function plainText(html: string): Promise<string> {
  const { Parser } = await import('htmlparser2');
  const pieces: string[] = [];
  let hiddenDepth = 0;
  new Parser({
    onopentag(name) {
      if (hiddenDepth > 0 || HIDDEN_ELEMENTS.has(name)) hiddenDepth += 1;
    },
    onclosetag() {
      if (hiddenDepth > 0) hiddenDepth -= 1;
    },
    ontext(text) {
      if (hiddenDepth === 0) pieces.push(text);
    },
  }).end(html);
  return pieces.join('').trim();
}
