/*
 * Draws a small ring with the share of the model's context that a chat has used, and puts the
 * exact figures in a hint. The usage comes from the conversation's progress cell, and nothing is
 * drawn while any of the three context figures is missing.
 */
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Hint } from '../../../parts/hint.tsx';
import type { Conversation } from '../state/conversation.ts';
import css from './composer.module.css';

/**
 * From this percentage on, 85 included, the ring takes the warning colour.
 */
const NEARLY_FULL_PERCENT = 85;

interface ContextRingProps {
  readonly session: HarnessSession;
  readonly conversation: Conversation;
}

/** How much of what the model can keep in mind the chat has used; unknown while messages are taken back. */
export function ContextRing({ session, conversation }: ContextRingProps) {
  const { t, region } = useTexts();
  const usage = useCellValue(conversation.progress, (progress) => progress.usage);
  if (!usage || session.revertedMessageId) return null;
  const { contextUsagePercent: percent, contextOccupancyTokens: used, contextLimitTokens: limit } = usage;
  // Compared with null and not by truthiness, so a chat at 0 percent still gets its ring.
  if (percent === null || used === null || limit === null) return null;
  // The percent style multiplies by 100, so 42 is divided to 0.42 first and shows as 42%. The ring
  // uses the undivided number, since its path length is set to 100.
  const share = new Intl.NumberFormat(region, { style: 'percent' }).format(percent / 100);
  // The region shapes only the notation; the amount stays in US dollars.
  const money = new Intl.NumberFormat(region, { style: 'currency', currency: 'USD' });
  // An unknown cost becomes false and is filtered out before joining, while a cost of 0 is still
  // listed.
  const figures = [
    t('chats.context.used', { share, used, limit }),
    t('chats.context.messages', { count: usage.messageCount }),
    usage.sessionCostUsd !== null && t('chats.context.cost', { cost: money.format(usage.sessionCostUsd) }),
  ]
    .filter(Boolean)
    .join(' · ');
  return (
    <Hint text={figures} placement="top">
      <span role="img" aria-label={figures} tabIndex={0} className={css.ring}>
        <svg viewBox="0 0 16 16" width={16} height={16} fill="none" strokeWidth={2.5} aria-hidden="true">
          <circle cx="8" cy="8" r="6.5" stroke="var(--border)" />
          <circle
            cx="8"
            cy="8"
            r="6.5"
            pathLength={100}
            strokeDasharray={`${percent} 100`}
            transform="rotate(-90 8 8)"
            stroke={percent >= NEARLY_FULL_PERCENT ? 'var(--warning)' : 'var(--accent)'}
          />
        </svg>
        {share}
      </span>
    </Hint>
  );
}
