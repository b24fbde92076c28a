/*
 * Loads an attached picture and shows it through an object URL, with an icon in its place until it
 * is there or if none comes.
 */
import { ImageIcon } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { OpaqueAttachmentHandleId } from '../../../main/contracts/harness/identifiers.ts';
import { useRuntime } from '../../data/context.tsx';
import { loadAttachedImage } from '../previews/images.ts';
import css from './thumbnail.module.css';

/** A small preview of an attached picture. */
export function Thumbnail({ handle }: { readonly handle: OpaqueAttachmentHandleId }) {
  const { artifacts } = useRuntime().desktop;
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    const end = new AbortController();
    void loadAttachedImage(artifacts, handle).then((picture) => {
      // A picture that arrives after the cleanup gets no URL: a listener added to an aborted
      // signal never fires, so nothing would release it.
      if (!picture || end.signal.aborted) return;
      const made = URL.createObjectURL(picture);
      // The URL keeps the picture in memory until it is revoked, which happens on unmounting or
      // when the handle changes.
      end.signal.addEventListener('abort', () => URL.revokeObjectURL(made));
      setAddress(made);
    });
    return () => end.abort();
  }, [artifacts, handle]);
  if (!address) return <ImageIcon size={14} strokeWidth={1.75} aria-hidden="true" />;
  return <img src={address} alt="" className={css.thumbnail} />;
}
