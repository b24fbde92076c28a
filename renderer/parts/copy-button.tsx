/*
 * Puts a text on the clipboard, with an HTML form beside it where one is given, and shows a check
 * mark for a moment once the browser reports that the copy was made.
 */
import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from './button.tsx';

const CONFIRMATION_MS = 1500;

interface CopyButtonProps {
  readonly text: string;
  /** The same with its formatting, for programs that take it. */
  readonly html?: () => string;
}

export function CopyButton({ text, html }: CopyButtonProps) {
  const { t } = useTexts();
  const [copied, setCopied] = useState(false);
  // A second click while the check mark stands leaves `copied` at true, so the effect does not run
  // again and the 1500 ms still count from the first click.
  useEffect(() => {
    if (!copied) return undefined;
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS);
    return () => clearTimeout(timer);
  }, [copied]);
  // The HTML is built on the click and not at each rendering.
  const copy = () => setCopied(putOnClipboard({ 'text/plain': text, ...(html && { 'text/html': html() }) }));
  const Icon = copied ? Check : Copy;
  return (
    <IconButton small label={t(copied ? 'common.copied' : 'common.copy')} onClick={copy}>
      <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
    </IconButton>
  );
}

/** The window's policy refuses `navigator.clipboard` to every page. A copy on the member's click needs no permission. */
function putOnClipboard(content: Readonly<Record<string, string>>): boolean {
  const put = (event: ClipboardEvent) => {
    // Without this the browser would copy the selection in place of the data set below.
    event.preventDefault();
    for (const [type, text] of Object.entries(content)) event.clipboardData?.setData(type, text);
  };
  // `execCommand` fires the event before it returns, so the listener is there for this one copy
  // and does not touch the member's own.
  addEventListener('copy', put, true);
  const copied = document.execCommand('copy');
  removeEventListener('copy', put, true);
  return copied;
}
