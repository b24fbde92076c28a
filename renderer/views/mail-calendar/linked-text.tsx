import { useMemo } from 'react';
import { Link, MarkdownTargetsContext } from '../../parts/markdown/links.tsx';
import { useWebOpener } from '../previews/web-opener.ts';

/** Ends before the punctuation of the sentence around it; brackets belong to it in pairs. */
const WEB_ADDRESS =
  /(https?:\/\/(?:\([^\s<>"()]*\)|[^\s<>"()])*(?:\([^\s<>"()]*\)|[^\s<>"'()[\]{}.,:;!?…]))/i;

/** The text in pieces, of which every second one is a web address. */
export const splitAtAddresses = (text: string) => text.split(WEB_ADDRESS);

/** Plain text with links where it names web addresses. */
export function LinkedText({ text }: { readonly text: string }) {
  const opener = useWebOpener();
  const targets = useMemo(() => ({ opener, loadImage: () => Promise.resolve(null) }), [opener]);
  return (
    <MarkdownTargetsContext value={targets}>
      {splitAtAddresses(text).map((piece, index) =>
        index % 2 === 0 ? (
          piece
        ) : (
          <Link key={index} href={piece}>
            {piece}
          </Link>
        ),
      )}
    </MarkdownTargetsContext>
  );
}
