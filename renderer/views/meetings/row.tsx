/*
 * Shows one meeting of the list with its title, a line of facts, its state and a button to rename
 * it. The state and its next step are left to `MeetingState`. Nothing is changed locally after a
 * rename: the new title shows once the parent passes in an updated meeting.
 */
import { Pencil } from 'lucide-react';
import { useId, useState } from 'react';
import { MAX_MEETING_TITLE_LENGTH } from '../../../main/contracts/meetings/methods.ts';
import { useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { NameDialog } from '../../parts/name-dialog.tsx';
import { describeModel, useVoiceModel } from '../voice/use-voice-model.ts';
import css from './meetings.module.css';
import { MeetingState } from './state.tsx';
import type { ListedMeeting } from './use-meetings.ts';

export function MeetingRow({ meeting }: { readonly meeting: ListedMeeting }) {
  const { t, timeSpan } = useTexts();
  const { meetings } = useRuntime().desktop;
  // Ties the buttons of this row to its title, so that a screen reader can tell them from the same
  // buttons in other rows.
  const titleId = useId();
  const [isRenaming, setRenaming] = useState(false);
  const { id: meetingId, attendees, endedAt, failure, isStuck, startedAt, status } = meeting;
  // Covers an empty title as well. The dialog below gets the stored title instead, so the
  // substitute is not offered as a name to edit.
  const title = meeting.title || t('meetings.untitled');

  // Returns the sentence that tells what went wrong, or null once the name is saved. An empty name
  // is turned down without asking the desktop side.
  const rename = async (name: string) => {
    if (name === '') return t('meetings.nameNeeded');
    const { ok } = await settle(meetings.invoke('rename', { meetingId, title: name }));
    return ok ? null : t('meetings.actionFailed');
  };
  // Facts that do not apply are false and are filtered out before joining. A meeting without an
  // end gets a span from its start to its start.
  const facts = [
    startedAt !== null && timeSpan(new Date(startedAt), new Date(endedAt ?? startedAt)),
    attendees.length > 0 && t('meetings.people', { count: attendees.length }),
    isStuck && t('meetings.stuckText'),
    status === 'failed' && t(failure === 'no_audio' ? 'meetings.noAudio' : 'meetings.notTranscribed'),
  ];
  return (
    <li className={css.row}>
      <p>
        <b id={titleId} title={title}>
          {title}
        </b>
        <small>{facts.filter(Boolean).join(' · ')}</small>
        {isStuck && <ModelState />}
      </p>
      <MeetingState meeting={meeting} describedBy={titleId} />
      <IconButton
        small
        label={t('meetings.rename')}
        aria-describedby={titleId}
        onClick={() => setRenaming(true)}
      >
        <Pencil size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
      {isRenaming && (
        <NameDialog
          title={t('meetings.rename')}
          label={t('meetings.name')}
          name={meeting.title}
          maxLength={MAX_MEETING_TITLE_LENGTH}
          unnamed={t('meetings.untitled')}
          onSave={rename}
          onClose={() => setRenaming(false)}
        />
      )}
    </li>
  );
}

/** A retry downloads the speech model first, so its failure is told here. */
function ModelState() {
  const texts = useTexts();
  const { model } = useVoiceModel();
  // Here "failed" is the whole value and not a `state`, and it shows nothing. Any `state` other
  // than "ready" is described.
  if (model === null || model === 'failed' || model.state === 'ready') return null;
  return <small>{describeModel(model, texts)}</small>;
}
