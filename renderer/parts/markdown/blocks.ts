import { Lexer, Tokenizer, type Token, type Tokens } from 'marked';

/** The last block alone can parse wrongly, for instance a list that goes on after a blank line. */
const OPEN_BLOCKS = 2;

/** No real text nests this deep, and rendering recurses for each level. */
const MAX_DEPTH = 64;

/** The lexer knows no footnotes: it would take one of a single word for a link's definition, and hide it. */
class FootnotesAsText extends Tokenizer {
  override def(source: string): Tokens.Def | undefined {
    return /^ {0,3}\[\^/.test(source) ? undefined : super.def(source);
  }
}

/** What is nested too deep for the lexer or the page shows as it was written. */
export function lexBlocks(source: string): readonly Token[] {
  try {
    // Models write addresses and signatures line by line, without Markdown's two trailing spaces.
    const lexer = new Lexer({ gfm: true, breaks: true, tokenizer: new FootnotesAsText() });
    return lexer.lex(source).map((token) => (isTooDeep(token, 0) ? verbatim(token.raw) : token));
  } catch {
    return [verbatim(source)];
  }
}

function verbatim(raw: string): Tokens.HTML {
  return { type: 'html', raw, text: raw, block: true, pre: false };
}

function isTooDeep(token: object, depth: number): boolean {
  if (depth > MAX_DEPTH) return true;
  const { tokens, items, header, rows } = token as Partial<
    Tokens.Paragraph & Pick<Tokens.List, 'items'> & Pick<Tokens.Table, 'header' | 'rows'>
  >;
  const children = tokens ?? items ?? (rows && header ? [...header, ...rows.flat()] : []);
  return children.some((child) => isTooDeep(child, depth + 1));
}

/** Lexes a growing text without reading its finished blocks again. Those keep their identity from call to call. */
export class StreamingLexer {
  #finished: readonly Token[] = [];
  #finishedSource = '';

  lex(text: string): readonly Token[] {
    const source = text.includes('\r') ? text.replaceAll(/\r\n?/g, '\n') : text;
    if (!source.startsWith(this.#finishedSource)) {
      this.#finished = [];
      this.#finishedSource = '';
    }
    const tail = lexBlocks(source.slice(this.#finishedSource.length));
    const blocks = [...this.#finished, ...tail];

    const starts = tail.flatMap(({ type }, index) => (type === 'space' ? [] : index));
    const firstOpen = starts.at(-OPEN_BLOCKS) ?? 0;
    const open = tail
      .slice(firstOpen)
      .map(({ raw }) => raw)
      .join('');
    // The lexer drops and rewrites some text, such as a repeated link definition; then its tokens give no offset.
    if (firstOpen > 0 && source.endsWith(open)) {
      this.#finished = [...this.#finished, ...tail.slice(0, firstOpen)];
      this.#finishedSource = source.slice(0, source.length - open.length);
    }
    return blocks;
  }
}
