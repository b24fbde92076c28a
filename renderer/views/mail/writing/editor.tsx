/*
 * Holds the rich text field of a mail and the formatting controls that act on it. The browser's
 * editable element is the working copy: typing and pasting change it directly and its markup goes
 * up through a callback, while markup that comes down replaces the content only when it differs
 * from what was last reported. The controls share nothing with the field but its element ref, and
 * they focus it before a command runs, since commands work on the document's current selection.
 */
import { Bold, Italic, Link, List } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ClipboardEvent, type RefObject } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { Button, IconButton } from '../../../parts/button.tsx';
import { TextField } from '../../../parts/field.tsx';
import { webAddress } from '../../../parts/markdown/links.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import { buildMail } from '../html.ts';
import { keepReadable } from '../readable.ts';
import { pastedHtml } from './paste.ts';
import css from './writing.module.css';

const FORMATS = [
  { command: 'bold', icon: Bold, label: 'mail.format.bold' },
  { command: 'italic', icon: Italic, label: 'mail.format.italic' },
  { command: 'insertUnorderedList', icon: List, label: 'mail.format.list' },
] as const;

/** Nothing else edits rich text and keeps the browser's undo. */
// oxlint-disable-next-line typescript/no-deprecated
const edit = (command: string, value?: string) => document.execCommand(command, false, value);

interface EditorProps {
  readonly ref: RefObject<HTMLDivElement | null>;
  readonly html: string;
  readonly autoFocus: boolean;
  readonly onChange: (html: string) => void;
}

export function Editor({ ref, html, autoFocus, onChange }: EditorProps) {
  const { t } = useTexts();
  const toast = useToast();
  // The markup the element is known to hold, null before the first fill. As a ref it can be
  // written during input without causing a render.
  const typed = useRef<string | null>(null);
  // What was typed comes back as the `html` prop: with "a" reported and "a" passed in, nothing is
  // touched. Rebuilding the nodes then would lose the caret and the undo steps. Null differs even
  // from an empty string, so the first run fills the element.
  useLayoutEffect(() => {
    if (html !== typed.current && ref.current) {
      ref.current.replaceChildren(buildMail(html));
      keepReadable(ref.current);
    }
    typed.current = html;
  }, [ref, html]);
  // Stands after the filling effect, as effects run in order: the focus lands in an element that
  // already has its content.
  useLayoutEffect(() => {
    if (autoFocus) ref.current?.focus();
  }, [ref, autoFocus]);
  // Taken over as they are, pasted or dropped pages would load their pictures.
  const paste = (event: ClipboardEvent) => {
    event.preventDefault();
    const html = pastedHtml(event.clipboardData.getData('text/html'));
    const text = event.clipboardData.getData('text/plain');
    if (html !== null) edit('insertHTML', html);
    // Mail programs show a tab, and any run of plain blanks, as a single one.
    else if (text !== '') edit('insertText', text.replaceAll('\t', '\u2003\u2003'));
    else toast({ tone: 'info', text: t('mail.attachPicture') });
  };
  return (
    <div
      ref={ref}
      role="textbox"
      aria-multiline
      aria-label={t('mail.text')}
      contentEditable
      tabIndex={0}
      data-autofocus={autoFocus}
      className={css.editor}
      onInput={(event) => onChange((typed.current = event.currentTarget.innerHTML))}
      onPaste={paste}
      onDrop={(event) => event.preventDefault()}
    />
  );
}

/** The buttons that format the editor's selection, and the field that asks for a link's address. */
export function useFormats(editor: RefObject<HTMLDivElement | null>) {
  const { t } = useTexts();
  // Null while the address field is closed. The range is the selection from before that field took
  // the focus.
  const [link, setLink] = useState<{ readonly range: Range | null; readonly text: string } | null>(null);
  const run = (command: string, value?: string, range?: Range | null) => {
    editor.current?.focus();
    if (range)
      getSelection()?.setBaseAndExtent(
        range.startContainer,
        range.startOffset,
        range.endContainer,
        range.endOffset,
      );
    edit(command, value);
  };
  const beginLink = () => {
    editor.current?.focus();
    const selection = getSelection();
    // A clone, as the selection's own range may change once the focus moves on.
    setLink({ range: selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null, text: '' });
  };
  const typed = link?.text.trim() ?? '';
  const address = typed ? webAddress(/^[a-z]+:/i.test(typed) ? typed : `https://${typed}`) : null;
  const endLink = (href: string | null) => {
    if (href) run('createLink', href, link?.range);
    else editor.current?.focus();
    setLink(null);
  };
  return {
    buttons: (
      <>
        {FORMATS.map(({ command, icon: Icon, label }) => (
          <IconButton icon={Icon} key={command} small label={t(label)} onClick={() => run(command)} />
        ))}
        <IconButton small icon={Link} label={t('mail.format.link')} onClick={beginLink} />
      </>
    ),
    linkField: link && (
      <div className={css.extra}>
        <TextField
          autoFocus
          label={t('mail.format.address')}
          value={link.text}
          onChange={(event) => setLink({ ...link, text: event.currentTarget.value })}
          onKeyDown={(event) => {
            if (event.key !== 'Escape' && !(event.key === 'Enter' && address)) return;
            event.preventDefault();
            // Keeps React handlers further out from acting on the same Escape or Enter.
            event.stopPropagation();
            endLink(event.key === 'Enter' ? address : null);
          }}
        />
        <Button look="quiet" onClick={() => endLink(null)}>
          {t('common.cancel')}
        </Button>
        <Button off={!address} onClick={() => endLink(address)}>
          {t('mail.format.add')}
        </Button>
      </div>
    ),
  };
}
