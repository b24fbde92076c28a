/*
 * Turns the inline tokens of marked into React nodes, recursing through nested emphasis and links.
 * Text reaches the page as strings, so React escapes it and no markup in the source becomes an
 * element. Entities are decoded here, and characters that override the text direction are removed
 * from prose but made visible in code and raw HTML.
 */
import type { MarkedToken, Token } from 'marked';
import { Fragment, type ReactNode } from 'react';
import { revealBidi } from '../../../main/contracts/values/text.ts';
import { Link, Picture } from './links.tsx';

export function inline(tokens: readonly Token[] | undefined): ReactNode {
  return tokens?.map((token, index) => <Fragment key={index}>{inlineToken(token as MarkedToken)}</Fragment>);
}

function inlineToken(token: MarkedToken): ReactNode {
  switch (token.type) {
    case 'text':
      // Decoding comes first, so that an override written as an entity, such as &#x202e;, is
      // removed as well.
      return token.tokens ? inline(token.tokens) : withoutOverrides(decodeEntities(token.raw));
    case 'escape':
      return token.text;
    case 'strong':
      return <strong>{inline(token.tokens)}</strong>;
    case 'em':
      return <em>{inline(token.tokens)}</em>;
    case 'del':
      return <del>{inline(token.tokens)}</del>;
    case 'codespan':
      return <code>{revealBidi(token.text)}</code>;
    case 'br':
      return <br />;
    case 'link':
      // The address is decoded before Link judges it: java&#115;cript: has to be seen as
      // javascript:.
      return (
        <Link href={decodeEntities(token.href)} label={plainText(token.tokens)}>
          {inline(token.tokens)}
        </Link>
      );
    case 'image':
      return <Picture href={decodeEntities(token.href)} alt={withoutOverrides(decodeEntities(token.text))} />;
    case 'checkbox':
      return token.checked ? '☑ ' : '☐ ';
    default:
      // HTML among them: it shows as it was written.
      return revealBidi(token.raw);
  }
}

/**
 * The label as a reader sees it, which Link compares with the real host. In "See
 * **bank**&#46;example." the pieces join to "See bank.example.", so a host name split by
 * formatting is still recognised. A token without text, such as a line break, counts as a space
 * and keeps words apart.
 */
function plainText(tokens: readonly Token[]): string {
  return tokens
    .map((token) =>
      'tokens' in token && token.tokens
        ? plainText(token.tokens)
        : decodeEntities('text' in token ? String(token.text) : ' '),
    )
    .join('');
}

/** An override turns all that follows it round. Right-to-left scripts need none. */
function withoutOverrides(prose: string): string {
  return prose.replaceAll(/[\u202D\u202E]/g, '');
}

/** The browser's parser only ever sees one entity, which cannot hold markup. */
function decodeEntities(text: string): string {
  // One pass, whose results are not decoded again: &#38;amp; becomes &amp; and stays so. A name
  // that the parser does not know comes back as it was written.
  return text.replaceAll(
    /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/gi,
    (entity) => new DOMParser().parseFromString(`<p>${entity}`, 'text/html').body.textContent ?? entity,
  );
}
