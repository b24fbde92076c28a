/*
 * Keeps meetings, their final transcripts and the batches of an unfinished transcription in one
 * SQLite database. A meeting starts as 'recording', and `transition` checks each later change of
 * status against the allowed ones. Batches pile up while a meeting is active, until
 * `completeTranscription` puts the whole transcript in their place within one transaction. Times
 * come from the caller as ISO strings and are compared as text, so they must share one format.
 * Bulk deletion passes over active meetings.
 */
import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { meetingSummaryPath } from '../../contracts/meetings/folder-path.ts';
import type { MeetingStatus } from '../../contracts/meetings/records.ts';
import { includesFolded, utf8Size } from '../../contracts/values/text.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import {
  applyMigrations,
  expectSqliteNumber,
  expectSqliteString,
  hasDamagedPredecessor,
  openDurableDatabase,
  requireSoundDatabase,
  type SqliteConnection,
  type SqliteParameters,
} from '../../local-data/sqlite.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import {
  ACTIVE_STATUSES,
  ALLOWED_TRANSITIONS,
  MeetingStatusError,
  sameMeetingScope,
  type Meeting,
  type MeetingScope,
  type MeetingSearch,
  type TranscriptionBatch,
  type TranscriptLine,
} from './meeting.ts';
import { MEETINGS_MIGRATIONS } from './migrations.ts';
import { linesJson, parseLines, toBatch, toMeeting } from './rows.ts';

/**
 * Counted in UTF-16 units, and enforced by both `create` and `rename`, since the table itself sets
 * no limit.
 */
export const MAX_STORED_TITLE_LENGTH = 1000;
const MAX_SEARCH_RESULTS = 500;
/**
 * Needs both parameters from `scopeParameters`. In SQL nothing equals NULL, so a row without an
 * account or organization matches no scope.
 */
const IN_SCOPE = 'account_id = @accountId AND organization_id = @organizationId';

/** A lost meeting is found again without its title. Like a recording that was cut off, it may still have audio. */
const LOST_MEETING = {
  title: '',
  attendees_json: '[]',
  status: 'paused',
  updated_at: '',
  transcription_stalls: 0,
};
/** Which chat wrote its summary is unknown. Without any chat, a summary would be started unasked. */
const RECONCILE = `
UPDATE meetings SET status = 'transcribed', summary_session_id = 'lost'
  WHERE status = 'paused' AND id IN (SELECT meeting_id FROM meeting_transcripts);
DELETE FROM meeting_transcripts WHERE meeting_id NOT IN (SELECT id FROM meetings);
DELETE FROM meeting_transcription_batches WHERE meeting_id NOT IN (SELECT id FROM meetings)`;

/**
 * The scope is required here, though a stored `Meeting` may have none: rows from before the scope
 * columns read as null.
 */
export type NewMeeting = Pick<
  Meeting,
  'id' | 'eventId' | 'title' | 'startedAt' | 'scheduledEndAt' | 'attendees'
> & { readonly scope: MeetingScope };

/**
 * `failure` counts only on a move to 'failed'. Leaving out either of the others keeps the value
 * already stored.
 */
interface TransitionDetails {
  readonly failure?: string;
  readonly endedAt?: string;
  readonly summarySessionId?: string;
}

/** Every meeting recorded on this computer, whoever recorded it. It owns its connection. */
export class MeetingsStore {
  readonly #db: SqliteConnection;
  readonly #timeZone: string | undefined;
  readonly #hasLostRows: () => boolean;

  /** `timeZone` decides the day in a new meeting's summary path; by default the computer's. */
  constructor(connection: SqliteConnection, timeZone?: string, hasLostRows = () => false) {
    prepare(connection);
    this.#db = connection;
    this.#timeZone = timeZone;
    this.#hasLostRows = hasLostRows;
  }

  /**
   * Both checks use lstat, which describes a link itself and not its target, so a link in place of
   * the folder or the file is refused before the database is opened.
   */
  static async open(userDataPath: string, report: (error: unknown) => void): Promise<MeetingsStore> {
    const folder = path.join(userDataPath, 'durable');
    if (!(await lstatIfPresent(folder))) await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    if (!(await lstat(folder)).isDirectory()) throw new Error('Unsafe durable state root');
    const file = path.join(folder, 'meetings.sqlite3');
    // A missing file gives undefined, which is not false, so a first start passes and the file is
    // left to `openDurableDatabase`.
    if ((await lstatIfPresent(file))?.isFile() === false) throw new Error('Unsafe meetings database file');
    const connection = openDurableDatabase({
      file,
      prepare(opened) {
        prepare(opened);
        requireSoundDatabase(opened);
      },
      saved: ['meetings', 'meeting_transcripts', 'meeting_transcription_batches'],
      standIns: { meetings: LOST_MEETING },
      reconcile: (rescued) => rescued.exec(RECONCILE),
      report,
    });
    return new MeetingsStore(connection, undefined, () => hasDamagedPredecessor(file));
  }

  /** Whether a damaged file may have taken meetings with it. Their audio is then all that is left of them. */
  get hasLostRows(): boolean {
    return this.#hasLostRows();
  }

  /**
   * A repeated id fails on the primary key. The summary path is worked out once here and stored,
   * which is why later title changes don't move the summary. The key list given to
   * `JSON.stringify` keeps other attendee fields out of the database.
   */
  create(meeting: NewMeeting, now: string): Meeting {
    const { id, eventId, title, startedAt, scheduledEndAt } = meeting;
    if (title.length > MAX_STORED_TITLE_LENGTH) throw new Error('Meeting title is too long');
    this.#db.run(
      `INSERT INTO meetings (id, event_id, title, started_at, scheduled_end_at, attendees_json, status,
         updated_at, account_id, organization_id, summary_path)
       VALUES (@id, @eventId, @title, @startedAt, @scheduledEndAt, @attendees, 'recording',
         @now, @accountId, @organizationId, @summaryPath)`,
      {
        ...scopeParameters(meeting.scope),
        id,
        eventId,
        title,
        startedAt,
        scheduledEndAt,
        now,
        attendees: JSON.stringify(meeting.attendees, ['name', 'address']),
        summaryPath: meetingSummaryPath(meeting, this.#timeZone),
      },
    );
    return this.#require(id);
  }

  /** False when the scope has no such meeting. The summary stays where it was first placed. */
  rename(scope: MeetingScope, id: string, newTitle: string, now: string): boolean {
    // Trimming comes first, so a title of spaces counts as empty and outer spaces don't count
    // towards the limit.
    const title = newTitle.trim();
    if (title === '' || title.length > MAX_STORED_TITLE_LENGTH) throw new Error('Invalid meeting title');
    // An unknown id and a meeting of another scope both change no rows, so the caller can't tell
    // them apart.
    const { changes } = this.#db.run(
      `UPDATE meetings SET title = @title, updated_at = @now WHERE id = @id AND ${IN_SCOPE}`,
      { ...scopeParameters(scope), id, title, now },
    );
    return changes > 0;
  }

  /**
   * Looks across every scope. `getInScope` adds the check for callers that act for one account.
   */
  get(id: string): Meeting | null {
    const row = this.#db.get('SELECT * FROM meetings WHERE id = @id', { id });
    return row ? toMeeting(row) : null;
  }

  getInScope(scope: MeetingScope | null, id: string): Meeting | null {
    const meeting = this.get(id);
    return meeting && sameMeetingScope(meeting.scope, scope) ? meeting : null;
  }

  /** Newest first. */
  find(scope: MeetingScope, search: MeetingSearch): Meeting[] {
    // Brings the limit into 0 to 500 as a whole number: 2.7 becomes 2, -1 becomes 0 and 9000
    // becomes 500.
    const limit = Math.min(MAX_SEARCH_RESULTS, Math.max(0, Math.floor(search.limit)));
    const query = search.query?.trim() ?? '';
    const { from = null, to = null, meetingId = null, eventId = null } = search;
    // A null parameter switches its filter off. `from` is inclusive and `to` exclusive, so ranges
    // that touch don't share a meeting. With a text query the row limit is -1, which SQLite takes
    // as no limit: the text is matched only afterwards, and a limit of 1 would otherwise fetch
    // just the newest meeting and miss a match in an older one.
    const rows = this.#db.all(
      `SELECT * FROM meetings WHERE ${IN_SCOPE}
         AND (@from IS NULL OR started_at >= @from) AND (@to IS NULL OR started_at < @to)
         AND (@meetingId IS NULL OR id = @meetingId) AND (@eventId IS NULL OR event_id = @eventId)
       ORDER BY started_at DESC, id LIMIT @rows`,
      { ...scopeParameters(scope), from, to, meetingId, eventId, rows: query === '' ? limit : -1 },
    );
    return rows
      .map(toMeeting)
      .filter((meeting) => matchesQuery(meeting, query))
      .slice(0, limit);
  }

  /** Of every scope, oldest first. */
  listByStatus(statuses: readonly MeetingStatus[]): Meeting[] {
    // `json_each` lets a list of any length travel as one parameter. An empty list finds nothing.
    return this.#db
      .all(
        'SELECT * FROM meetings WHERE status IN (SELECT value FROM json_each(@statuses)) ORDER BY started_at',
        {
          statuses: JSON.stringify(statuses),
        },
      )
      .map(toMeeting);
  }

  transition(id: string, to: MeetingStatus, now: string, details: TransitionDetails = {}): Meeting {
    // The status is read and changed in one transaction, so the check holds for the row that is
    // written. `completeTranscription` calls this inside its own transaction, so `transaction` has
    // to allow nesting.
    return this.#db.transaction(() => {
      const from = this.get(id)?.status ?? null;
      // An unknown id ends in the same error as a forbidden change, with null as the status it
      // came from.
      if (from === null || !ALLOWED_TRANSITIONS[from].includes(to))
        throw new MeetingStatusError(id, from, to);
      const { failure = 'failed', endedAt = null, summarySessionId = null } = details;
      // Any move other than to 'failed' clears an earlier failure. `coalesce` keeps the stored end
      // and session when none is given: an end set on the way to 'transcribing' is still there at
      // 'transcribed'.
      this.#db.run(
        `UPDATE meetings SET status = @to, updated_at = @now, failure = @failure,
           ended_at = coalesce(@endedAt, ended_at),
           summary_session_id = coalesce(@summarySessionId, summary_session_id)
         WHERE id = @id`,
        { id, to, now, failure: to === 'failed' ? failure : null, endedAt, summarySessionId },
      );
      // Batches serve only to resume an unfinished transcription, so they go in the same
      // transaction that ends the active phase.
      if (!ACTIVE_STATUSES.includes(to)) {
        this.#db.run('DELETE FROM meeting_transcription_batches WHERE meeting_id = @id', { id });
      }
      return this.#require(id);
    });
  }

  /**
   * Null means that no transcript was stored. An empty array means that there is one without
   * readable lines.
   */
  transcript(id: string): TranscriptLine[] | null {
    const row = this.#db.get('SELECT lines_json FROM meeting_transcripts WHERE meeting_id = @id', { id });
    return row ? parseLines(row) : null;
  }

  saveTranscriptionBatch(
    id: string,
    { source, index, outcome, lines }: TranscriptionBatch,
    now: string,
  ): void {
    // Saving the same source and index again replaces the earlier batch. The values go by
    // position, so they must follow the column order of the table.
    this.#db.run(
      'INSERT OR REPLACE INTO meeting_transcription_batches VALUES (@id, @source, @index, @outcome, @lines, @now)',
      { id, source, index, outcome, lines: linesJson(lines), now },
    );
  }

  /**
   * A row whose source or outcome is unknown is left out, so the indexes returned may have gaps.
   */
  transcriptionBatches(id: string): TranscriptionBatch[] {
    return this.#db
      .all(
        'SELECT * FROM meeting_transcription_batches WHERE meeting_id = @id ORDER BY source, batch_index',
        { id },
      )
      .flatMap((row) => toBatch(row) ?? []);
  }

  /** Returns the new count. */
  recordTranscriptionStall(id: string, now: string): number {
    // An unknown id changes nothing here, and the `#require` that follows then throws.
    this.#db.run(
      'UPDATE meetings SET transcription_stalls = transcription_stalls + 1, updated_at = @now WHERE id = @id',
      { id, now },
    );
    return this.#require(id).transcriptionStalls;
  }

  completeTranscription(id: string, lines: readonly TranscriptLine[], now: string): Meeting {
    return this.#db.transaction(() => {
      // The transition comes first: it refuses a wrong status and clears the batches. Should the
      // transcript then fail to be written, the rollback restores both status and batches.
      const meeting = this.transition(id, 'transcribed', now);
      const json = linesJson(lines);
      this.#db.run('INSERT OR REPLACE INTO meeting_transcripts VALUES (@id, @json, @bytes, @now)', {
        id,
        json,
        bytes: utf8Size(json),
        now,
      });
      return meeting;
    });
  }

  /** Whatever its status: for a recording that never got going. */
  remove(id: string): void {
    // The foreign keys take the transcript and batches along. An unknown id is no error.
    this.#db.run('DELETE FROM meetings WHERE id = @id', { id });
  }

  /** Deletes the scope's finished meetings and returns their ids. */
  deleteAll(scope: MeetingScope): string[] {
    return this.#deleteFinished(IN_SCOPE, scopeParameters(scope));
  }

  /** Deletes the finished meetings that started over `days` ago and returns their ids. */
  deleteOlderThan(scope: MeetingScope | 'every scope', days: number, now: number): string[] {
    // Zero days would put the cutoff at this very moment and delete every finished meeting, so
    // only positive whole numbers pass.
    if (!Number.isSafeInteger(days) || days <= 0) throw new RangeError('Invalid retention');
    // With 30 days and a `now` of midnight UTC on 31 March, the cutoff is midnight UTC on 1 March.
    // A meeting that started exactly then stays.
    const cutoff = new Date(now - days * DAY_MS).toISOString();
    return scope === 'every scope'
      ? this.#deleteFinished('started_at < @cutoff', { cutoff })
      : this.#deleteFinished(`started_at < @cutoff AND ${IN_SCOPE}`, { ...scopeParameters(scope), cutoff });
  }

  storageSummary(scope: MeetingScope): { meetings: number; bytes: number } {
    // The left join counts meetings without a transcript too, at zero bytes. A meeting has at most
    // one transcript row, so none is counted twice. Batches are not part of the sum.
    const row =
      this.#db.get(
        `SELECT count(*) AS meetings, coalesce(sum(bytes), 0) AS bytes
         FROM meetings LEFT JOIN meeting_transcripts ON meeting_id = id WHERE ${IN_SCOPE}`,
        scopeParameters(scope),
      ) ?? {};
    return { meetings: expectSqliteNumber(row, 'meetings'), bytes: expectSqliteNumber(row, 'bytes') };
  }

  close(): void {
    this.#db.close();
  }

  /**
   * `condition` becomes part of the SQL text, so it must be fixed text with its values in
   * `parameters`. Deleting and collecting the ids in one statement means that the ids returned are
   * exactly the rows that went.
   */
  #deleteFinished(condition: string, parameters: SqliteParameters): string[] {
    const rows = this.#db.all(
      `DELETE FROM meetings WHERE ${condition} AND status NOT IN (SELECT value FROM json_each(@active)) RETURNING id`,
      { ...parameters, active: JSON.stringify(ACTIVE_STATUSES) },
    );
    // The write-ahead log would keep the deleted transcripts readable.
    if (rows.length > 0) this.#db.emptyLog();
    return rows.map((row) => expectSqliteString(row, 'id'));
  }

  #require(id: string): Meeting {
    const meeting = this.get(id);
    if (!meeting) throw new Error(`Unknown meeting ${id}`);
    return meeting;
  }
}

/**
 * Runs twice for a store made by `open`, once while the file is opened and again in the
 * constructor, so every step must bear repeating.
 */
function prepare(connection: SqliteConnection): void {
  applyMigrations(connection, MEETINGS_MIGRATIONS);
  // The audio is deleted once its transcript is committed, so a commit must survive a power cut.
  connection.exec('PRAGMA synchronous = FULL');
}

function scopeParameters({ accountId, organizationId }: MeetingScope) {
  return { accountId, organizationId };
}

/**
 * Each text is searched on its own, so a query can't match across the end of a title and the start
 * of a name. An empty query lets every meeting through.
 */
function matchesQuery({ title, attendees }: Meeting, query: string): boolean {
  const texts = [title, ...attendees.flatMap(({ name, address }) => [address, name ?? ''])];
  return texts.some((text) => includesFolded(text, query));
}
