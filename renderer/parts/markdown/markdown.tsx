/*
 * Renders Markdown as React elements, and does little work again while the text grows. The text is
 * lexed into blocks, which are cut into groups; groups, blocks, list items and table rows are each
 * memoised and skip rendering when their tokens say the same as before. During streaming a kept
 * lexer hands back the same token objects for finished blocks, which is what lets whole groups be
 * skipped. Once the text is finished it is lexed afresh, and the new tokens make everything render
 * once more.
 */
import type { MarkedToken, Token, Tokens } from 'marked';
import { memo, useMemo, useState, type ReactNode } from 'react';
import { revealBidi } from '../../../main/contracts/values/text.ts';
import { classes } from '../classes.ts';
import { CopyButton } from '../copy-button.tsx';
import { lexBlocks, StreamingLexer } from './blocks.ts';
import { inline } from './inline.tsx';
import css from './markdown.module.css';

/** Finished groups are neither rendered again nor, out of sight, laid out. */
const BLOCKS_PER_GROUP = 32;
/**
 * Depth 1 becomes h3, and depths 4 to 6 all become h6.
 */
const HEADINGS = ['h3', 'h4', 'h5', 'h6'] as const;

interface MarkdownProps {
  /** Untrusted. */
  readonly text: string;
  /** The text still grows at its end. */
  readonly streaming?: boolean;
}

export const Markdown = memo(function Markdown({ text, streaming = false }: MarkdownProps) {
  // Lives as long as the component, since it remembers the finished blocks between renders. It
  // starts over by itself when the text no longer begins with them.
  const [lexer] = useState(() => new StreamingLexer());
  const groups = useMemo(() => {
    // A link may be defined further down, so the finished text is lexed as a whole.
    const tokens = streaming ? lexer.lex(text) : lexBlocks(text);
    // These two render nothing. Without them each full group holds 32 visible blocks.
    const blocks = tokens.filter(({ type }) => type !== 'space' && type !== 'def');
    // 70 blocks give groups of 32, 32 and 6, and an empty text gives none. Growth at the end
    // leaves the earlier groups with the same tokens.
    return Array.from({ length: Math.ceil(blocks.length / BLOCKS_PER_GROUP) }, (_, group) =>
      blocks.slice(group * BLOCKS_PER_GROUP, (group + 1) * BLOCKS_PER_GROUP),
    );
  }, [lexer, text, streaming]);
  return (
    <div data-markdown className={classes(css.markdown, streaming && css.streaming)}>
      {groups.map((blocks, index) => (
        <Group key={index} blocks={blocks} streaming={streaming} />
      ))}
    </div>
  );
});

interface Streamed {
  readonly streaming: boolean;
}

/**
 * Compares the tokens by identity and leaves streaming out: a change of that flag lexes the text
 * again, which brings new tokens anyway.
 */
const Group = memo(
  function Group({ blocks, streaming }: { readonly blocks: readonly Token[] } & Streamed) {
    return <div className={css.group}>{renderBlocks(blocks, streaming)}</div>;
  },
  (before, after) =>
    before.blocks.length === after.blocks.length &&
    before.blocks.every((block, index) => block === after.blocks[index]),
);

function renderBlocks(tokens: readonly Token[], streaming: boolean): ReactNode {
  return tokens.map((token, index) => (
    <Block key={index} token={token as MarkedToken} streaming={streaming} />
  ));
}

/** While a text streams, its open blocks are lexed anew with each piece; most of them say what they said before. */
function sameSource(before: { token: { raw: string } } & Streamed, after: typeof before): boolean {
  // Equal source is enough only while streaming. In the finished text the same source can mean
  // something else, as when "[the offer][1]" has found its definition further down, so there only
  // the very same token counts.
  return before.token === after.token || (after.streaming && before.token.raw === after.token.raw);
}

const Block = memo(function Block({ token, streaming }: { readonly token: MarkedToken } & Streamed) {
  switch (token.type) {
    case 'space':
    case 'def':
      return null;
    case 'paragraph':
      return <p>{inline(token.tokens)}</p>;
    case 'heading': {
      const Heading = HEADINGS[Math.min(token.depth, HEADINGS.length) - 1] ?? 'h6';
      // One level for all: a model's headings skip levels at will, and lie below those of the view.
      return <Heading aria-level={2}>{inline(token.tokens)}</Heading>;
    }
    case 'code':
      return (
        <div className={css.code}>
          <pre>{revealBidi(token.text)}</pre>
          <CopyButton text={token.text} />
        </div>
      );
    case 'blockquote':
      return <blockquote>{renderBlocks(token.tokens, streaming)}</blockquote>;
    case 'list': {
      const items = token.items.map((item, index) => <Item key={index} token={item} streaming={streaming} />);
      // An empty start would not be a number for the attribute, so counting begins at 1.
      return token.ordered ? <ol start={token.start === '' ? 1 : token.start}>{items}</ol> : <ul>{items}</ul>;
    }
    case 'table':
      return <Table token={token} streaming={streaming} />;
    case 'hr':
      return <hr />;
    case 'html':
      // Shown as text, never inserted as markup. Blocks nested too deep arrive here as well, as
      // html tokens that hold their source.
      return <p className={css.html}>{revealBidi(token.raw.trimEnd())}</p>;
    // Inline tokens can stand where a block is expected, such as the bare text of a tight list
    // item.
    default:
      return inline([token]);
  }
}, sameSource);

/**
 * A blank line further on can make a list loose and change how an item's content is wrapped,
 * though the item's own source stays the same. Hence the extra comparison.
 */
const Item = memo(
  function Item({ token, streaming }: { readonly token: Tokens.ListItem } & Streamed) {
    return <li className={token.task ? css.task : undefined}>{renderBlocks(token.tokens, streaming)}</li>;
  },
  (before, after) => before.token.loose === after.token.loose && sameSource(before, after),
);

function Table({ token, streaming }: { readonly token: Tokens.Table } & Streamed) {
  return (
    // Focusable, so that a wide table can be scrolled by keyboard.
    <div className={css.table} tabIndex={0}>
      <table>
        <thead>
          <Row cells={token.header} streaming={streaming} />
        </thead>
        <tbody>
          {token.rows.map((cells, index) => (
            <Row key={index} cells={cells} streaming={streaming} />
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * Cells are compared by text and alignment, because the table's tokens are new with each piece
 * while it is still open. Outside streaming a row renders again, for links that have been resolved
 * since.
 */
const Row = memo(
  function Row({ cells }: { readonly cells: readonly Tokens.TableCell[] } & Streamed) {
    return (
      <tr>
        {cells.map(({ header, text, align, tokens }, index) => {
          // An empty header cell, such as the corner of a table, names nothing and becomes an
          // ordinary cell.
          const Cell = header && text !== '' ? 'th' : 'td';
          return (
            <Cell key={index} style={align ? { textAlign: align } : undefined}>
              {inline(tokens)}
            </Cell>
          );
        })}
      </tr>
    );
  },
  (before, after) =>
    after.streaming &&
    before.cells.length === after.cells.length &&
    before.cells.every(
      ({ text, align }, at) => text === after.cells[at]?.text && align === after.cells[at].align,
    ),
);
