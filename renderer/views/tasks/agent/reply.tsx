import { MarkdownTargetsContext } from '../../../parts/markdown/links.tsx';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { useChatTargets } from '../../chats/conversation/targets.ts';

/** What an agent said in its chat, as a comment on its task shows it. */
export default function AgentReply({ taskId, text }: { readonly taskId: string; readonly text: string }) {
  return (
    <MarkdownTargetsContext value={useChatTargets(null, taskId)}>
      <Markdown text={text} />
    </MarkdownTargetsContext>
  );
}
