import { useCallback } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { webAddress } from '../../parts/markdown/links.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { resultOf } from '../chats/state/relay.ts';

/** What a click on a link does if it is a web address; null for any other. */
export function useWebOpener(): (href: string) => (() => void) | null {
  const { t } = useTexts();
  const { files } = useRuntime().desktop;
  const toast = useToast();
  return useCallback(
    (href) => {
      const url = webAddress(href);
      if (!url) return null;
      return () =>
        void resultOf(files.openUrl({ url })).then(({ ok }) => {
          if (!ok) toast({ tone: 'warning', text: t('chats.linkFailed') });
        });
    },
    [files, toast, t],
  );
}
