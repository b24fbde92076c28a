import { useEffect, useEffectEvent } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { useToast } from '../parts/toasts.tsx';

/** Browsers cut pasted text at the limit of its field without a word. */
export function useCutPasteNotice(): void {
  const { t } = useTexts();
  const toast = useToast();
  const onPaste = useEffectEvent(({ target, clipboardData, defaultPrevented }: ClipboardEvent) => {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    if (!isField || target.maxLength < 0 || defaultPrevented) return;
    const pasted = clipboardData?.getData('text/plain').replaceAll('\r\n', '\n').length ?? 0;
    const replaced = (target.selectionEnd ?? 0) - (target.selectionStart ?? 0);
    if (target.value.length - replaced + pasted <= target.maxLength) return;
    toast({ tone: 'warning', text: t('common.pasteCut', { count: target.maxLength }), topic: 'paste' });
  });
  useEffect(() => {
    // Last, when a field that takes the text in its own way has done so.
    window.addEventListener('paste', onPaste);
    return () => window.removeEventListener('paste', onPaste);
  }, []);
}
