/** What speech recognition takes: one channel of signed 16-bit little-endian samples at this rate. */
export const SPEECH_SAMPLE_RATE = 16_000;
export const BYTES_PER_SAMPLE = 2;
export const WAV_HEADER_BYTES = 44;

/** Long audio is transcribed in batches, each with some context on both sides. */
export const AUDIO_BATCH_SECONDS = 60;
export const AUDIO_OVERLAP_SECONDS = 5;

export function pcmToWav(pcm: Uint8Array): Uint8Array<ArrayBuffer> {
  const wav = new Uint8Array(WAV_HEADER_BYTES + pcm.byteLength);
  const header = new DataView(wav.buffer);
  const writeTag = (offset: number, tag: string) => wav.set(new TextEncoder().encode(tag), offset);
  writeTag(0, 'RIFF');
  header.setUint32(4, wav.byteLength - 8, true);
  writeTag(8, 'WAVEfmt ');
  header.setUint32(16, 16, true); // format block length
  header.setUint16(20, 1, true); // PCM
  header.setUint16(22, 1, true); // channels
  header.setUint32(24, SPEECH_SAMPLE_RATE, true);
  header.setUint32(28, SPEECH_SAMPLE_RATE * BYTES_PER_SAMPLE, true);
  header.setUint16(32, BYTES_PER_SAMPLE, true);
  header.setUint16(34, BYTES_PER_SAMPLE * 8, true);
  writeTag(36, 'data');
  header.setUint32(40, pcm.byteLength, true);
  wav.set(pcm, WAV_HEADER_BYTES);
  return wav;
}

export const MAX_AUDIO_BATCH_BYTES =
  WAV_HEADER_BYTES +
  (AUDIO_BATCH_SECONDS + 2 * AUDIO_OVERLAP_SECONDS) * SPEECH_SAMPLE_RATE * BYTES_PER_SAMPLE;
