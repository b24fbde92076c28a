/*
 * Shows a text file as one block, coloured when a grammar for it is registered and the text is
 * within the limits, with line numbers beside it unless the language is plain. The numbers and the
 * code are built from the same cleaned string, so their lines match. Highlighting gives a tree,
 * which a recursive walk turns into spans; without it the string itself is shown.
 */
import { File } from 'lucide-react';
import { common, createLowlight } from 'lowlight';
import { useMemo, type ReactNode } from 'react';
import type { ArtifactPreviewContent } from '../../../../main/contracts/ipc/artifact-preview.ts';
import { revealBidi } from '../../../../main/contracts/values/text.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Empty } from '../../../parts/states.tsx';
import { visualColumnWidth } from '../../../rules/files.ts';
import { Notice, Scroller } from '../parts.tsx';
import css from './code.module.css';

/** Beyond these the grammars take seconds, and the text is shown without colours. */
const MAX_HIGHLIGHTED_CHARS = 100_000;
const MAX_HIGHLIGHTED_COLUMNS = 1000;

const highlighter = createLowlight(common);
type Highlighted = ReturnType<typeof highlighter.highlight>['children'];

interface CodeProps {
  readonly name: string;
  readonly content: Extract<ArtifactPreviewContent, { kind: 'text' }>;
}

export default function CodeViewer({ name, content: { language, text, truncated } }: CodeProps) {
  const { t } = useTexts();
  const { numbers, code } = useMemo(() => {
    // One final line break is dropped, so "a\r\nb\r\n" gives two numbered lines and no empty
    // third.
    const source = revealBidi(text.replace(/\r\n?/g, '\n').replace(/\n$/, ''));
    const lines = source.split('\n');
    // For 'source' the end of the file name picks the grammar: "main.rs" gives "rs", and a name
    // without a dot gives the whole name.
    const grammar = language === 'source' ? (name.split('.').at(-1) ?? '') : language;
    const isHighlighted =
      highlighter.registered(grammar) &&
      source.length <= MAX_HIGHLIGHTED_CHARS &&
      lines.every((line) => visualColumnWidth(line) <= MAX_HIGHLIGHTED_COLUMNS);
    return {
      numbers: lines.map((_, index) => index + 1).join('\n'),
      code: isHighlighted ? render(highlighter.highlight(grammar, source, { prefix: '' }).children) : source,
    };
  }, [name, language, text]);
  if (text === '') return <Empty small icon={File} title={t('previews.empty')} />;
  return (
    <>
      {truncated && <Notice>{t('previews.truncated')}</Notice>}
      <Scroller className={css.code}>
        {language !== 'plain' && (
          <pre aria-hidden="true" className={css.numbers}>
            {numbers}
          </pre>
        )}
        <pre className={language === 'plain' ? css.prose : undefined}>{code}</pre>
      </Scroller>
    </>
  );
}

/**
 * Text nodes become strings and elements become spans. A class list such as ['title', 'function_']
 * is joined with commas and cut at the first, so the token is "title".
 */
function render(nodes: Highlighted): ReactNode {
  return nodes.map((node, index) => {
    if (node.type !== 'element') return node.type === 'text' ? node.value : null;
    return (
      <span key={index} data-token={String(node.properties['className']).split(',')[0]}>
        {render(node.children)}
      </span>
    );
  });
}
