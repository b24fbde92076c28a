/*
 * Opens one side of a meeting, the microphone for 'you' and the computer's audio otherwise, and
 * hands the stream to tapAudio, which owns it from then on.
 */
import type { OpenSource } from './meeting-capture.ts';
import { closeStream, openMicrophone, tapAudio } from './microphone.ts';

export const openMeetingSource: OpenSource = async (source, microphoneId, { onPcm, onEnded }) => {
  const stream = source === 'you' ? await openMicrophone(microphoneId) : await openComputerAudio();
  stream.getAudioTracks()[0]?.addEventListener('ended', onEnded);
  return tapAudio(stream, onPcm);
};

/** The system gives its audio only together with a picture, which is kept tiny and never read. */
async function openComputerAudio(): Promise<MediaStream> {
  const stream = await navigator.mediaDevices.getDisplayMedia({
    audio: { echoCancellation: false, noiseSuppression: false, autoGainControl: false },
    video: { width: 16, height: 16, frameRate: 1 },
  });
  // Sharing can succeed without a live audio track. The picture track must then be stopped as
  // well, or the sharing goes on.
  if (stream.getAudioTracks().some(({ readyState }) => readyState === 'live')) return stream;
  closeStream(stream);
  throw new Error('The system shares no audio.');
}
