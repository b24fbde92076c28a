/*
 * Turns a method name and an unchecked input from the product window into a call on the meetings
 * service. Where a method takes input, its own `input` parser runs first, so the service receives
 * only parsed values.
 */
import {
  MEETING_METHODS as METHODS,
  type MeetingInvocation,
  type MeetingMethods,
} from '../../contracts/meetings/methods.ts';
import type { MeetingsService } from '../service.ts';

/**
 * The key type makes a method without an entry here a type error.
 */
const CALLS: Record<keyof MeetingMethods, (service: MeetingsService, input: unknown) => unknown> = {
  joinAndRecord: (service, input) => service.joinAndRecord(METHODS.joinAndRecord.input(input).eventId),
  recordNow: (service, input) => service.recordNow(METHODS.recordNow.input(input).title),
  pause: (service) => service.pause(),
  resume: (service) => service.resume(),
  stop: (service) => service.stop(),
  showRecording: (service) => service.showRecording(),
  rename(service, input) {
    const { meetingId, title } = METHODS.rename.input(input);
    service.rename(meetingId, title);
  },
  writeSummary: (service, input) => service.writeSummary(METHODS.writeSummary.input(input).meetingId),
  transcribingNow: (service) => service.transcribingNow(),
  retryTranscription: (service, input) =>
    service.retryTranscription(METHODS.retryTranscription.input(input).meetingId),
  state: (service) => service.currentState(),
  list: (service, input) => service.list(METHODS.list.input(input).limit),
  deleteAll: (service) => service.deleteAll(),
  storageSummary: (service) => service.storageSummary(),
};

/** Carries out a call of the product window. */
export async function runMeetingInvocation(
  service: MeetingsService,
  { method, input }: MeetingInvocation,
): Promise<unknown> {
  // Awaiting serves plain and promised results alike. An undefined result, as from `rename`,
  // becomes null, while false, 0 and an empty list pass unchanged.
  return (await CALLS[method](service, input)) ?? null;
}
