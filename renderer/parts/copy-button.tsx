import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from './button.tsx';

const CONFIRMATION_MS = 1500;

export function CopyButton({ text }: { readonly text: string }) {
  const { t } = useTexts();
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return undefined;
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  const copy = () => {
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  };
  const Icon = copied ? Check : Copy;
  return (
    <IconButton small label={t(copied ? 'common.copied' : 'common.copy')} onClick={copy}>
      <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
    </IconButton>
  );
}
