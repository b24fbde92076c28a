import { createContext, use, useEffect, useState, type MouseEvent, type ReactNode } from 'react';
import { EMBEDDED_MEDIA_SCHEME } from '../../../main/contracts/ipc/markdown-media.ts';
import css from './markdown.module.css';

/** What the addresses in a text lead to. The text is untrusted, so nothing is followed or loaded by default. */
export interface MarkdownTargets {
  /** What a click on a link does; null shows it as plain text. */
  readonly opener: (href: string) => (() => void) | null;
  /** A picture on this computer; null when there is none. */
  readonly loadImage: (href: string) => Promise<Blob | null>;
  /** What stands in the place of a link or picture that the text carries within itself. */
  readonly embedded?: (href: string) => ReactNode;
}

export const MarkdownTargetsContext = createContext<MarkdownTargets>({
  opener: () => null,
  loadImage: () => Promise.resolve(null),
});

/** The address in its normal form if it is a plain web address; one with a password in it hides its real host. */
export function webAddress(href: string): string | null {
  const url = /^https?:\/\/[^\\\s]+$/i.test(href) ? URL.parse(href) : null;
  return url && !url.username && !url.password ? url.href : null;
}

const hostOf = (address: string) => URL.parse(address)?.hostname.replace(/^www\./, '');

/** The host that a link really opens, where its label names another one. */
export function concealedHost(href: string, label: string): string | undefined {
  const host = hostOf(webAddress(href) ?? '');
  const words = label
    .normalize('NFKC')
    .replaceAll(/\p{Cf}/gu, '')
    .split(/\s+/);
  const namesOther = words.some((word) => {
    const [, name = ''] = /^\p{P}*(?:https?:\/\/)?([^/?#]*)/iu.exec(word) ?? [];
    return (
      /\.[\p{L}\d]/u.test(name) &&
      /\p{L}{2}/u.test(name) &&
      hostOf(`https://${name.replace(/\p{P}{1,3}$/u, '')}`) !== host
    );
  });
  return namesOther ? host : undefined;
}

interface LinkProps {
  readonly href: string;
  /** The children as plain text, unless they show the host themselves. */
  readonly label?: string;
  readonly children: ReactNode;
}

export function Link({ href, label = '', children }: LinkProps) {
  const { opener, embedded } = use(MarkdownTargetsContext);
  const open = opener(href);
  const inset = embedded?.(href);
  if (!open)
    return (
      <span>
        {children}
        {inset && ' '}
        {inset}
      </span>
    );
  const click = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button <= 1) open();
  };
  const host = concealedHost(href, label);
  return (
    <a href={href} title={webAddress(href) ?? undefined} draggable={false} onClick={click} onAuxClick={click}>
      {children}
      {host && <bdi> ({host})</bdi>}
    </a>
  );
}

/** An outside address never goes into an image: loading it would tell that server whatever the address says. */
export function Picture({ href, alt }: { readonly href: string; readonly alt: string }) {
  const { loadImage, embedded } = use(MarkdownTargetsContext);
  const [source, setSource] = useState<string | null>(null);
  const isEmbedded = embedded !== undefined && href.startsWith(EMBEDDED_MEDIA_SCHEME);
  const isLocal = isEmbedded || !/^(?:[a-z][a-z\d+.-]+:|[/\\]{2})/i.test(href) || href.startsWith('file:');
  useEffect(() => {
    if (!isLocal) return undefined;
    let address: string | undefined;
    let wanted = true;
    void loadImage(href).then((blob) => {
      if (!blob || !wanted) return;
      address = URL.createObjectURL(blob);
      setSource(address);
    });
    return () => {
      wanted = false;
      if (address) URL.revokeObjectURL(address);
      setSource(null);
    };
  }, [href, isLocal, loadImage]);
  if (source) return <img src={source} alt={alt} className={css.picture} />;
  return (
    <Link href={href} label={alt}>
      {alt || (!isEmbedded && href)}
    </Link>
  );
}
