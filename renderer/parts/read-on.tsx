/*
 * Renders the last line of a list and asks for more through `onMore` once that line comes within
 * 600px of the visible area. After a failure the automatic reading stops, and only the retry
 * button calls `onMore`.
 */
import { useLayoutEffect, useRef } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { LinkButton } from './button.tsx';
import css from './states.module.css';

interface ReadOnProps {
  readonly failed: boolean;
  /** What could not be read. */
  readonly text: string;
  readonly onMore: () => void;
}

/** Ends a list that goes on. It reads further shortly before it comes into sight. */
export function ReadOn({ failed, text, onMore }: ReadOnProps) {
  const { t } = useTexts();
  const element = useRef<HTMLParagraphElement>(null);
  // Without a dependency list this runs after every render. A fresh observer reports the current
  // position at once, so a line still in range asks again.
  useLayoutEffect(() => {
    if (!element.current || failed) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) onMore();
      },
      { rootMargin: '600px' },
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  });
  return (
    <p ref={element} className={css.readOn}>
      {failed ? (
        <>
          {text} <LinkButton onClick={onMore}>{t('common.retry')}</LinkButton>
        </>
      ) : (
        t('common.loading')
      )}
    </p>
  );
}
