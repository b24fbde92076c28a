/*
 * Reads an image into a blob and shows it from an object URL, fitted or at its actual size. The
 * address decides what is drawn: undefined while the first read runs, null when there is no
 * picture to show, and otherwise the URL. One effect fills it, and another frees the URL.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { useRuntime } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Switcher } from '../../../parts/choices.tsx';
import { classes } from '../../../parts/classes.ts';
import { readImage } from '../images.ts';
import { Loading, Scroller } from '../parts.tsx';
import css from '../previews.module.css';
import type { OpenFile } from '../use-file.ts';

export default function ImageViewer({
  file,
  fallback,
}: {
  readonly file: OpenFile;
  readonly fallback: ReactNode;
}) {
  const { t } = useTexts();
  const { artifacts } = useRuntime().desktop;
  const { previewHandleId, mimeType, displayName } = file;
  const [address, setAddress] = useState<string | null>();
  const [size, setSize] = useState<'fit' | 'actual'>('fit');
  useEffect(() => {
    let isWanted = true;
    void readImage(artifacts, previewHandleId, mimeType).then((blob) => {
      // An answer that comes after the cleanup is dropped before a URL is made for it, since
      // nothing would revoke that URL.
      if (isWanted) setAddress(blob && URL.createObjectURL(blob));
    });
    return () => void (isWanted = false);
  }, [artifacts, previewHandleId, mimeType]);
  // The cleanup runs when the address changes or the viewer goes, so an old picture keeps its URL
  // until the next is set.
  useEffect(() => (address ? () => URL.revokeObjectURL(address) : undefined), [address]);

  if (address === undefined) return <Loading />;
  if (address === null) return fallback;
  const sizes = (['fit', 'actual'] as const).map((value) => ({ value, label: t(`previews.zoom.${value}`) }));
  return (
    <>
      <div className={css.tools}>
        <Switcher label={t('previews.zoom.level')} value={size} options={sizes} onChange={setSize} />
      </div>
      <Scroller className={classes(css.desk, css.picture, size === 'fit' && css.fitted)}>
        <img src={address} alt={displayName} onError={() => setAddress(null)} />
      </Scroller>
    </>
  );
}
