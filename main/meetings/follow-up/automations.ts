// Starts the member's after-meeting automations. The backend keeps one run per automation and event key.
import { automationAdmissionFailure } from '../../automations/admission.ts';
import { CHECK_NOT_RUN, type AutomationCheckResult } from '../../automations/scripts.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { AutomationAdmissionFailure } from '../../contracts/automations/admission-failures.ts';
import type { AutomationCheckState } from '../../contracts/automations/check.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import type { MeetingRecord } from '../../contracts/meetings/records.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { cutWhole, jsonSize } from '../../contracts/values/text.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import { once } from '../../support/once.ts';

const TEXT_MAX = 512;
const MAX_ATTENDEES = 100;
/**
 * This bounds the trigger data as a whole, on top of the limits on each text and on the attendee
 * count.
 */
const TRIGGER_DATA_MAX_BYTES = 16_000;
/**
 * At most 200 characters in all. The `meeting:` prefix takes 8 of them, which leaves 192 for the
 * meeting's id.
 */
const EVENT_KEY_PATTERN = /^[A-Za-z0-9][\w.:-]{0,199}$/;

/**
 * Only `pending` is worth another try: the follow-up keeps the ids of those automations and treats
 * the other outcomes as final.
 */
type Outcome =
  | { readonly outcome: 'started'; readonly instanceId: string }
  | { readonly outcome: 'skipped'; readonly reason: 'nothing_new' | 'failed' }
  | {
      readonly outcome: 'rejected';
      readonly failure: AutomationAdmissionFailure | { readonly reason: 'paused' };
    }
  | { readonly outcome: 'pending' };

export type AfterMeetingAdmission = Outcome & { readonly automationId: string };

type TriggerData = ReturnType<typeof afterMeetingTriggerData>;

interface AdmissionOptions {
  readonly userId: string;
  readonly organizationId: string;
  readonly automations: readonly TaskRecurrence[];
  readonly cloud: Pick<
    CollaborationRepository,
    'admitTemplateAutomationEvent' | 'listAutomationChecks' | 'recordAutomationEventCheck'
  >;
  readonly runCheck: (
    automation: TaskRecurrence,
    state: AutomationCheckState,
    triggerData: TriggerData,
  ) => Promise<AutomationCheckResult>;
}

/** What the cloud stores with the run, and hands to its task and its check. */
export function afterMeetingTriggerData(meeting: MeetingRecord) {
  // Everything here is a fresh copy, so the cuts below do not touch the meeting record. A null
  // name stays null.
  const data = {
    meetingId: meeting.id,
    title: cutWhole(meeting.title, TEXT_MAX),
    startedAt: meeting.startedAt,
    endedAt: meeting.endedAt,
    attendees: meeting.attendees.slice(0, MAX_ATTENDEES).map(({ name, address }) => ({
      name: name && cutWhole(name, TEXT_MAX),
      address: cutWhole(address, TEXT_MAX),
    })),
    summaryChatId: meeting.summarySessionId,
  };
  // Attendees are dropped from the end by halves, as from 100 to 50 to 25, until the data fits.
  // Rounding down takes 1 to 0, so the loop ends even if the rest alone is too large.
  while (data.attendees.length > 0 && jsonSize(data) > TRIGGER_DATA_MAX_BYTES) {
    data.attendees.length = Math.floor(data.attendees.length / 2);
  }
  return data;
}

export function afterMeetingAutomations(
  meeting: MeetingRecord,
  automations: readonly TaskRecurrence[],
  userId: string,
): TaskRecurrence[] {
  // A meeting without an end is judged by its start. The approval's `runsFrom` is inclusive: a
  // meeting that ended at exactly that time still qualifies.
  const moment = Date.parse(meeting.endedAt ?? meeting.startedAt);
  const isApproved = ({ approval }: TaskRecurrence) =>
    !approval ||
    (approval.state === 'approved' &&
      (approval.runsFrom === null || Date.parse(approval.runsFrom) <= moment));
  return automations.filter(
    (automation) =>
      automation.schedule.kind === 'after_meeting' &&
      automation.active &&
      automation.templateSnapshot !== null &&
      automation.ownerId === userId &&
      isApproved(automation),
  );
}

/** One automation's failure is its outcome, and the others still run. */
export async function admitAfterMeetingAutomations(
  meeting: MeetingRecord,
  { userId, organizationId, automations, cloud, runCheck }: AdmissionOptions,
): Promise<AfterMeetingAdmission[]> {
  // The key depends on the meeting alone, so a repeated admission carries the same key and the
  // backend can match it to the run it already has.
  const eventKey = `meeting:${meeting.id}`;
  if (!EVENT_KEY_PATTERN.test(eventKey)) return [];
  const triggerData = afterMeetingTriggerData(meeting);
  // The states are fetched when the first automation with a check needs them, and shared by the
  // rest. If the fetch fails the list is empty, which leaves those automations pending instead of
  // failing them.
  const checkStates = once(() => cloud.listAutomationChecks(organizationId).catch(() => []));

  const admit = async (automation: TaskRecurrence): Promise<Outcome> => {
    const { id: automationId, revision: definitionRevision } = automation;
    if (!automation.check) {
      const instanceId = await cloud.admitTemplateAutomationEvent(automationId, eventKey, triggerData);
      return { outcome: 'started', instanceId };
    }
    const state = (await checkStates()).find((one) => one.automationId === automationId);
    // A missing state also ends here, because undefined never equals a revision. The check must
    // not run on state that belongs to another revision of the automation.
    if (state?.revision !== definitionRevision) return { outcome: 'pending' };
    const result = await runCheck(automation, state, triggerData).catch((error: unknown) => {
      // A check that was cut short has not failed.
      if (isAbortError(error)) throw error;
      // Any other error becomes a result that is recorded like the rest, so the cloud learns that
      // the check did not run. An abort leaves here before anything is recorded.
      return CHECK_NOT_RUN;
    });
    const check = { automationId, eventKey, triggerData, definitionRevision, result };
    // Recording the result is also what starts the run: the cloud answers with the instances it
    // made, and none means that the automation was skipped.
    const { instanceIds, outcome } = await cloud.recordAutomationEventCheck(check);
    const [instanceId] = instanceIds;
    if (instanceId !== undefined) return { outcome: 'started', instanceId };
    return { outcome: 'skipped', reason: outcome === 'failed' ? 'failed' : 'nothing_new' };
  };

  const admissions: AfterMeetingAdmission[] = [];
  for (const automation of afterMeetingAutomations(meeting, automations, userId)) {
    // Automations are admitted one after another, and each error is turned into an outcome before
    // the next begins.
    const outcome = await admit(automation).catch((error: unknown) => failureOutcome(error, automation));
    admissions.push({ automationId: automation.id, ...outcome });
  }
  return admissions;
}

function failureOutcome(error: unknown, { templateSnapshot }: TaskRecurrence): Outcome {
  // The code sits on the error's cause, while the message tells the conflicts apart. A conflict
  // with any other message is reported as paused.
  if (error instanceof CloudSupabaseError && fieldsOf(error.cause)['code'] === 'PT409') {
    if (error.message === 'automation_event_skipped') return { outcome: 'skipped', reason: 'nothing_new' };
    if (error.message === 'automation_check_changed') return { outcome: 'pending' };
    return { outcome: 'rejected', failure: { reason: 'paused' } };
  }
  const failure = automationAdmissionFailure(error, templateSnapshot);
  // An error that is not recognised as a lasting failure, such as a lost connection, stays pending
  // so that a later retry can admit the automation.
  return failure ? { outcome: 'rejected', failure } : { outcome: 'pending' };
}
