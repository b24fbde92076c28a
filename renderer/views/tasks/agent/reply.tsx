import { Link, MarkdownTargetsContext } from '../../../parts/markdown/links.tsx';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { useChatTargets } from '../../chats/conversation/targets.ts';
import css from './agent.module.css';

/** What an agent said in its chat, as a comment on its task shows it. */
export default function AgentReply({ taskId, text }: { readonly taskId: string; readonly text: string }) {
  return (
    <MarkdownTargetsContext value={useChatTargets(null, taskId)}>
      <Markdown text={text} />
    </MarkdownTargetsContext>
  );
}

interface HandoffFilesProps {
  readonly taskId: string;
  readonly files: readonly string[];
}

/** The files that an agent handed over with its task. */
export function HandoffFiles({ taskId, files }: HandoffFilesProps) {
  return (
    <MarkdownTargetsContext value={useChatTargets(null, taskId)}>
      <ul className={css.files}>
        {files.map((file) => (
          <li key={file}>
            <Link href={fileHref(file)}>{file}</Link>
          </li>
        ))}
      </ul>
    </MarkdownTargetsContext>
  );
}

/** A path may hold "#", "?" or "%", which mean something else in a link. */
function fileHref(file: string): string {
  return /^https:/i.test(file) ? file : file.replaceAll(/[%#?]/g, encodeURIComponent);
}
