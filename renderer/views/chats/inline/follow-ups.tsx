/*
 * Lists the follow-ups that an agent suggests as buttons, each of which can open web addresses,
 * send a message, or do both. An item is first broken into steps, from which one message and a
 * list of addresses are gathered. The same values feed the visible details and the click, so what
 * is shown and what is done cannot drift apart.
 */
import { CornerDownRight } from 'lucide-react';
import type { InlineBlock } from '../../../../main/contracts/chat/inline-ui.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { followUpSteps } from '../../../rules/follow-ups.ts';
import { useWebOpener } from '../../previews/web-opener.ts';
import css from './inline.module.css';
import { useReply } from './use-reply.ts';

interface FollowUpsProps {
  readonly block: Extract<InlineBlock, { type: 'follow_ups' }>;
  readonly session: HarnessSession;
}

/** Each shows all that it would send or open, since the agent chose its label. */
export function FollowUps({ block, session }: FollowUpsProps) {
  const reply = useReply(session);
  const webOpener = useWebOpener();
  return (
    <ul className={css.followUps}>
      {[...block.items.entries()].map(([place, item]) => {
        // An item without steps is not passed on as such; just its label goes in, as the second
        // argument.
        const steps = followUpSteps(item.steps && item, item.label);
        // Several messages become one, with a blank line between them, so a click sends at most
        // one reply.
        const message = steps.flatMap((step) => ('message' in step ? step.message : [])).join('\n\n');
        const urls = steps.flatMap((step) => ('url' in step ? step.url : []));
        // A text equal to the label is left out, as the button already shows it. An address that
        // differs from the label is listed in full.
        const details = [message, ...urls].filter((text) => text !== '' && text !== item.label);
        const run = () => {
          // Addresses open first and the message follows. An address for which the opener returns
          // nothing is skipped.
          for (const url of urls) webOpener(url)?.();
          if (message !== '') reply?.(message);
        };
        // Without a way to reply, an item that has a message is disabled as a whole, its addresses
        // included. One that has only addresses still works.
        return (
          <li key={place}>
            <button type="button" disabled={message !== '' && !reply} onClick={run}>
              <CornerDownRight size={14} strokeWidth={1.75} aria-hidden="true" />
              <span>
                {item.label}
                {details.length > 0 && <small>{details.join('\n')}</small>}
              </span>
            </button>
          </li>
        );
      })}
    </ul>
  );
}
