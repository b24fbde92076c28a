import type { MeetingRecord, MeetingSource, MeetingStatus } from '../../contracts/meetings/records.ts';

/** The account and organization that recorded a meeting. */
export interface MeetingScope {
  readonly accountId: string;
  readonly organizationId: string;
}

export interface Meeting extends MeetingRecord {
  readonly scheduledEndAt: string | null;
  /** Null in rows from before meetings were scoped. */
  readonly scope: MeetingScope | null;
  readonly transcriptionStalls: number;
}

export interface TranscriptLine {
  readonly source: MeetingSource;
  readonly startSeconds: number;
  readonly endSeconds: number;
  readonly text: string;
}

export const BATCH_OUTCOMES = ['transcribed', 'silent', 'looped', 'skipped'] as const;

export interface TranscriptionBatch {
  readonly source: MeetingSource;
  readonly index: number;
  readonly outcome: (typeof BATCH_OUTCOMES)[number];
  readonly lines: readonly TranscriptLine[];
}

export interface MeetingSearch {
  readonly limit: number;
  readonly query?: string | null;
  /** Canonical UTC timestamps, compared as text: `from` inclusive, `to` exclusive. */
  readonly from?: string | null;
  readonly to?: string | null;
  readonly meetingId?: string | null;
  readonly eventId?: string | null;
}

/** Meetings in these states still have audio on disk, and are never deleted. */
export const ACTIVE_STATUSES: readonly MeetingStatus[] = ['recording', 'paused', 'transcribing'];

export const ALLOWED_TRANSITIONS: Readonly<Record<MeetingStatus, readonly MeetingStatus[]>> = {
  recording: ['paused', 'transcribing', 'failed'],
  paused: ['recording', 'transcribing', 'failed'],
  transcribing: ['transcribed', 'failed'],
  transcribed: ['summarizing', 'failed'],
  summarizing: ['summarized', 'transcribed', 'failed'],
  // Once its chat was deleted.
  summarized: ['transcribed'],
  failed: [],
};

export class MeetingStatusError extends Error {
  override readonly name = 'MeetingStatusError';
  readonly meetingId: string;
  /** Null when the meeting does not exist. */
  readonly from: MeetingStatus | null;
  readonly to: MeetingStatus;

  constructor(meetingId: string, from: MeetingStatus | null, to: MeetingStatus) {
    super(`Meeting ${meetingId} cannot move from ${from} to ${to}`);
    this.meetingId = meetingId;
    this.from = from;
    this.to = to;
  }
}

/** A missing scope matches nothing, not even another missing one. */
export function sameMeetingScope(left: MeetingScope | null, right: MeetingScope | null): boolean {
  if (left === null || right === null) return false;
  return left.accountId === right.accountId && left.organizationId === right.organizationId;
}

export function isBeingRecorded(meeting: Meeting | null): boolean {
  return meeting?.status === 'recording' || meeting?.status === 'paused';
}

export function toRecord(meeting: Meeting): MeetingRecord {
  const { scheduledEndAt: _end, scope: _scope, transcriptionStalls: _stalls, ...record } = meeting;
  return record;
}
