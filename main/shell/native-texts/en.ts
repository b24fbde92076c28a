/*
 * Defines the shape of the texts shown outside the window and gives their English wording. The
 * texts are plain data grouped by where they appear, and the other languages take their type from
 * here. Some carry placeholders between percent signs, which must be filled in before the text is
 * shown. The shapes of the file dialogs and the meeting reminder come from shared contracts, so
 * their keys are changed there.
 */
import type { FileDialogTexts } from '../../contracts/desktop/file-dialog-texts.ts';
import type { MeetingReminderTexts } from '../../contracts/meetings/reminder.ts';

/** What the runtime says outside its window: in dialogs of the system, the tray and the update helper. */
export interface NativeTexts {
  /**
   * The keys form a closed list: a misspelt or unknown key in an object literal of this type fails
   * type checking.
   */
  readonly updateHelper: Readonly<
    Record<
      | 'title'
      | 'preparing'
      | 'reopen'
      | 'installing'
      | 'unpacking'
      | 'extracting'
      | 'copying'
      | 'checking'
      | 'finishing'
      | 'shutdownReason'
      | 'expiredTitle'
      | 'expiredDetail'
      | 'close',
      string
    >
  >;
  /** What the window shows in place of a page that keeps crashing. */
  readonly stoppedPage: Readonly<Record<'title' | 'text' | 'open', string>>;
  readonly fileDialogs: FileDialogTexts;
  /** Words between percent signs are replaced by what they name. */
  readonly meetings: {
    /**
     * `recording` and `paused` carry a title and a time, `levels` two values, and the other three
     * are plain commands. The type says only `string`, so the compiler does not notice a misspelt
     * placeholder.
     */
    readonly tray: Readonly<Record<'recording' | 'paused' | 'levels' | 'pause' | 'resume' | 'stop', string>>;
    /**
     * The same holds for this group: `startsIn` with 5 minutes reads "in 5 min", and `moreGuests`
     * with a count of 3 reads "3 more".
     */
    readonly reminder: MeetingReminderTexts;
  };
}

/**
 * Translations may move a placeholder within its sentence but must keep its name. A denied
 * microphone has one text for macOS and one for Windows, because the settings are named
 * differently. Screen recording needs only the macOS text, as the permissions controller reports
 * it as `not-needed` elsewhere. Apostrophes are typographic, so they do not end the single-quoted
 * strings.
 */
export const en: NativeTexts = {
  updateHelper: {
    title: 'Ostrel update',
    preparing: 'Preparing the update',
    reopen: 'Ostrel opens again by itself.',
    installing: 'Installing',
    unpacking: 'Unpacking the update',
    extracting: 'Extracting files',
    copying: 'Copying files',
    checking: 'Checking files',
    finishing: 'Finishing the installation',
    shutdownReason: 'Ostrel is installing an update. Please wait a moment.',
    expiredTitle: 'The update was not completed',
    expiredDetail: 'Close this window and open Ostrel again to retry.',
    close: 'Close',
  },
  stoppedPage: {
    title: 'Ostrel’s window stopped working',
    text: 'Your agents go on working. Text that you had not sent yet may be lost.',
    open: 'Open again',
  },
  fileDialogs: {
    allFiles: 'All files',
    attachTitle: 'Attach files',
    attachButton: 'Attach',
    workspaceTitle: 'Choose a folder',
    workspaceButton: 'Choose',
    exportChatTitle: 'Export chat',
    exportChatButton: 'Save',
    findSkillsTitle: 'Find skills in a folder',
    findSkillsButton: 'Search',
    importSkillTitle: 'Import a skill package',
    importSkillButton: 'Import',
    skillPackageFilter: 'Skill packages (ZIP)',
    skillFolder: 'Skill folder',
    recoverWorkspaceTitle: 'Show where the folder is now',
    sharedWorkspacesTitle: 'Choose where to look for shared folders',
    findSharedFolderTitle: 'Find the folder',
    findSharedFolderMessage: 'Choose this folder, or one that contains it, such as a shared drive:',
  },
  meetings: {
    tray: {
      recording: 'Recording %title% · %time%',
      paused: 'Paused %title% · %time%',
      levels: 'You %you% · Meeting %meeting%',
      pause: 'Pause recording',
      resume: 'Resume recording',
      stop: 'Stop recording',
    },
    reminder: {
      startsIn: 'in %minutes% min',
      startsNow: 'Now',
      localOnly: 'The recording stays on this computer.',
      tellGuests: 'Tell the others that you are recording.',
      cannotRecord: 'Recording is not possible right now.',
      joinAndRecord: 'Join and record',
      join: 'Join',
      record: 'Record',
      snooze: 'Snooze',
      close: 'Close',
      starting: 'Starting the recording…',
      startFailed: 'The recording could not start. Try again.',
      joinFailed: 'The meeting could not be opened. Try again.',
      microphoneDenied: 'Allow the microphone for Ostrel in System Settings.',
      microphoneDeniedWindows: 'Allow the microphone for Ostrel in Windows Settings.',
      screenRecordingDenied: 'Allow screen recording for Ostrel in System Settings.',
      recording: 'Recording',
      paused: 'Paused',
      keepsRecording: 'Recording goes on when you close this card.',
      pause: 'Pause',
      resume: 'Resume',
      stop: 'Stop',
      keepRecording: 'Keep recording',
      quiet: 'Has the meeting ended? Recording stops in %seconds% s.',
      waitingForComputerAudio: 'Waiting for the computer’s audio…',
      waitingForMicrophone: 'Waiting for the microphone…',
      microphoneOnly: 'Only your microphone is being recorded.',
      computerAudioOnly: 'Only the computer’s audio is being recorded.',
      moreGuests: '%count% more',
    },
  },
};
