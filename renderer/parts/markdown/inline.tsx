import type { MarkedToken, Token } from 'marked';
import { Fragment, type ReactNode } from 'react';
import { Link, Picture } from './links.tsx';

export function inline(tokens: readonly Token[] | undefined): ReactNode {
  return tokens?.map((token, index) => <Fragment key={index}>{inlineToken(token as MarkedToken)}</Fragment>);
}

function inlineToken(token: MarkedToken): ReactNode {
  switch (token.type) {
    case 'text':
      return token.tokens ? inline(token.tokens) : decodeEntities(token.raw);
    case 'escape':
      return token.text;
    case 'strong':
      return <strong>{inline(token.tokens)}</strong>;
    case 'em':
      return <em>{inline(token.tokens)}</em>;
    case 'del':
      return <del>{inline(token.tokens)}</del>;
    case 'codespan':
      return <code>{token.text}</code>;
    case 'br':
      return <br />;
    case 'link':
      return <Link href={decodeEntities(token.href)}>{inline(token.tokens)}</Link>;
    case 'image':
      return <Picture href={decodeEntities(token.href)} alt={decodeEntities(token.text)} />;
    case 'checkbox':
      return token.checked ? '☑ ' : '☐ ';
    default:
      // HTML among them: it shows as it was written.
      return token.raw;
  }
}

/** The browser's parser only ever sees one entity, which cannot hold markup. */
function decodeEntities(text: string): string {
  return text.replaceAll(
    /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/gi,
    (entity) => new DOMParser().parseFromString(`<p>${entity}`, 'text/html').body.textContent ?? entity,
  );
}
