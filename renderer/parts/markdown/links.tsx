import { createContext, use, useEffect, useState, type MouseEvent, type ReactNode } from 'react';
import css from './markdown.module.css';

/** What the addresses in a text lead to. The text is untrusted, so nothing is followed or loaded by default. */
export interface MarkdownTargets {
  /** What a click on a link does; null shows it as plain text. */
  readonly opener: (href: string) => (() => void) | null;
  /** A picture on this computer; null when there is none. */
  readonly loadImage: (href: string) => Promise<Blob | null>;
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

export function Link({ href, children }: { readonly href: string; readonly children: ReactNode }) {
  const open = use(MarkdownTargetsContext).opener(href);
  if (!open) return <span>{children}</span>;
  const click = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button <= 1) open();
  };
  return (
    <a href={href} title={webAddress(href) ?? undefined} draggable={false} onClick={click} onAuxClick={click}>
      {children}
    </a>
  );
}

/** An outside address never goes into an image: loading it would tell that server whatever the address says. */
export function Picture({ href, alt }: { readonly href: string; readonly alt: string }) {
  const { loadImage } = use(MarkdownTargetsContext);
  const [source, setSource] = useState<string | null>(null);
  const isLocal = !/^(?:[a-z][a-z\d+.-]+:|[/\\]{2})/i.test(href) || href.startsWith('file:');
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
  return <Link href={href}>{alt || href}</Link>;
}
