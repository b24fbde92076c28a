/*
 * Runs the hosted tools by name against an in-memory store and checks behaviour that crosses
 * providers or members: delivery and threads, ids after a move, refused filters and single
 * occurrences of a series. Each test calls providers for a store of its own, so no test sees
 * another's changes. Within a test all members share that store, which is how one member's action
 * shows up for another.
 */
import { describe, expect, test } from 'vitest';
import { Clock } from '../backend/clock.ts';
import { Database } from '../backend/store/database.ts';
import { RowStore } from '../backend/store/rows.ts';
import type { ConnectorCall } from './connector.ts';
import { HOSTED_CONNECTORS } from './hosted/index.ts';

/**
 * Monday to Monday, around the Wednesday at which the test clock stands.
 */
const WEEK = { from: '2026-10-12T00:00:00.000Z', to: '2026-10-19T00:00:00.000Z' };

/** Calls a tool as a sample member. Returns its answer, or the text of its refusal. */
function providers() {
  // The clock gives the same instant at each reading, so ages and ranges do not depend on the day
  // of the run.
  const store = new RowStore(new Database(':memory:'), new Clock(() => Date.parse('2026-10-14T11:20:00Z')));
  return async (member: string, name: string, input: object): Promise<any> => {
    const tool = HOSTED_CONNECTORS.flatMap(({ tools }) => tools).find((each) => each.name === name);
    // Just store and account are supplied, hence the cast. A tool that takes uploads works here as
    // long as its attachments are empty, because it reads the member once per file.
    const result = await tool?.run({ store, account: `${member}@northfold.example` } as ConnectorCall, input);
    return result?.structuredContent ?? result?.content[0]?.['text'];
  };
}

describe('the habits that the runtime has to cope with', () => {
  test('mail crosses providers, a reply joins its thread, and Bcc is not delivered', async () => {
    const call = providers();
    const to = ['jonas@northfold.example'];
    const bcc = ['elif@northfold.example'];
    const sent = await call('mara', 'gmail_send_email', { to, bcc, subject: 'Jonas’s cups', body: 'Ready?' });
    // The quotes around s cups belong to the filter, so the search text has no apostrophe. The
    // time clause has to come first.
    const query =
      "receivedDateTime ge 2026-01-01T00:00:00Z and contains(subject,'s cups') and isRead eq false";
    const [{ id }] = (await call('jonas', 'outlook_mail_list_messages', { query })).value;
    expect(await call('jonas', 'outlook_mail_read_message', { message_id: id })).toMatchObject({
      bccRecipients: [],
    });
    // Elif was in Bcc and has the mail, though Jonas's copy names no Bcc.
    expect((await call('elif', 'outlook_mail_list_messages', { query })).value).toHaveLength(1);

    await call('jonas', 'outlook_mail_reply_message', { message_id: id, comment: 'Yes' });
    // The reply was sent at Outlook and still joins the Gmail thread, because all copies of a
    // letter share one internet id.
    const { emails } = await call('mara', 'gmail_read_email', { messageId: sent.id, scope: 'thread' });
    expect(emails).toMatchObject([{ labelIds: ['SENT'] }, { labelIds: ['INBOX', 'UNREAD'] }]);
  });

  test('a Gmail label stays until it is removed, and a moved Outlook message has a new id', async () => {
    const call = providers();
    const inbox = { includeLabelIds: ['INBOX'], maxResults: 1 };
    const [{ messageId }] = (await call('mara', 'gmail_search_emails', inbox)).emails;
    await call('mara', 'gmail_modify_email', {
      messageId,
      addLabelIds: ['TRASH'],
      removeLabelIds: ['INBOX'],
    });
    await call('mara', 'gmail_modify_email', { messageId, addLabelIds: ['INBOX'] });
    // The message now has both labels, and Trash keeps it out of the search, so another one comes
    // first.
    expect((await call('mara', 'gmail_search_emails', inbox)).emails[0].messageId).not.toBe(messageId);

    const [{ id }] = (await call('jonas', 'outlook_mail_list_messages', {})).value;
    const move = { message_id: id, destination_folder_id: 'archive' };
    expect((await call('jonas', 'outlook_mail_move_message', move)).id).not.toBe(id);
    // The same input is sent again, and its id went away with the first move.
    expect(await call('jonas', 'outlook_mail_move_message', move)).toContain('ErrorItemNotFound');
    const refusalOf = (query: string) => call('jonas', 'outlook_mail_list_messages', { query });
    // The lone apostrophe ends the string after "it", and the rest fits no clause.
    expect(await refusalOf("contains(subject,'it's')")).toContain('Invalid filter');
    // A valid clause, but not one on the time.
    expect(await refusalOf('isRead eq false')).toContain('does not fit the sort order');
  });

  test('one occurrence changes alone, for its guests at the other provider too', async () => {
    const call = providers();
    const range = { min_end_datetime: WEEK.from, max_start_datetime: WEEK.to };
    const { events } = await call('mara', 'google_calendar_list_events', range);
    const [, second, third] = events.filter(({ summary }: any) => summary === 'Stand-up');
    await call('mara', 'google_calendar_update_event', { event_id: second.id, updated_summary: 'Sit-down' });
    await call('mara', 'google_calendar_delete_event', { event_id: third.id });

    const week = { start_datetime: WEEK.from, end_datetime: WEEK.to, top: 50 };
    const { value } = await call('jonas', 'outlook_calendar_list_events', week);
    // Chosen by series and not by title, since one occurrence has been renamed.
    const series = value.filter(({ seriesMasterId }: any) => seriesMasterId === second.recurringEventId);
    // Four are left after the deletion, with the renamed one still second.
    expect(series.map(({ subject }: any) => subject)).toEqual([
      'Stand-up',
      'Sit-down',
      'Stand-up',
      'Stand-up',
    ]);
    expect(series[1].start.timeZone).toBe('W. Europe Standard Time');
    const change = { event_id: second.id, subject: 'Mine' };
    expect(await call('jonas', 'outlook_calendar_update_event', change)).toContain('Only the organizer');
  });
});
