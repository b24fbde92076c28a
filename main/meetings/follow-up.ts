/** What becomes of a transcript: the summary chat, the automations that wait for it, and the agents' reads. */
export { checkedMeeting, meetingTranscriptPort, type MeetingReads } from './follow-up/agent-port.ts';
export { admitAfterMeetingAutomations } from './follow-up/automations.ts';
export { MeetingFollowUp, type FollowUpOptions } from './follow-up/follow-up.ts';
export {
  MeetingSummaryChatError,
  MeetingSummaryRelayError,
  type SummaryChatPorts,
} from './follow-up/summary-chat.ts';
