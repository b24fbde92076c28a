import { SPEECH_SAMPLE_RATE } from '../../main/contracts/media/wav.ts';
import processorUrl from './tap-processor.ts?worker&url';

/** Brings the RMS of ordinary speech to about a third of the scale, and leaves a quiet room near zero. */
const LEVEL_GAIN = 4;
const FLUSH_TIMEOUT_MS = 1000;

export interface AudioTap {
  /** Delivers the last samples, then ends the stream's tracks. */
  close(): Promise<void>;
}

/** Empty until the page has opened a microphone: only then does the browser name them. */
export async function listMicrophones(): Promise<MediaDeviceInfo[]> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.filter(
    ({ kind, deviceId, label }) => kind === 'audioinput' && label !== '' && deviceId !== 'default',
  );
}

/**
 * The chosen microphone, or the system's own when that one is unplugged or none is chosen. It goes by its name, because
 * the browser gives devices new ids at each start.
 */
export async function openMicrophone(name: string | null): Promise<MediaStream> {
  const { mediaDevices } = navigator;
  const usual = await mediaDevices.getUserMedia({ audio: true });
  const wanted = name === null ? undefined : (await listMicrophones()).find(({ label }) => label === name);
  if (!wanted) return usual;
  closeStream(usual);
  return mediaDevices
    .getUserMedia({ audio: { deviceId: { exact: wanted.deviceId } } })
    .catch(() => mediaDevices.getUserMedia({ audio: true }));
}

/** Whether a device was refused by a permission, as opposed to missing or broken. */
export function isDenied(error: unknown): boolean {
  return error instanceof DOMException && error.name === 'NotAllowedError';
}

export function closeStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

/** Delivers the stream as 16 kHz mono PCM, four times a second, with a level from 0 to 1. It owns the stream. */
export async function tapAudio(
  stream: MediaStream,
  onPcm: (pcm: Int16Array, level: number) => void,
): Promise<AudioTap> {
  const context = new AudioContext({ sampleRate: SPEECH_SAMPLE_RATE });
  const release = async () => {
    closeStream(stream);
    if (context.state !== 'closed') await context.close();
  };
  try {
    await context.audioWorklet.addModule(processorUrl);
    const mono = { channelCount: 1, channelCountMode: 'explicit' } as const;
    const node = new AudioWorkletNode(context, 'tap', { ...mono, numberOfOutputs: 0 });
    const flushed = Promise.withResolvers<void>();
    node.port.addEventListener('message', ({ data }: MessageEvent<Float32Array | null>) => {
      if (data) onPcm(toPcm(data), levelOf(data));
      else flushed.resolve();
    });
    node.port.start();
    const source = context.createMediaStreamSource(stream);
    source.connect(node);
    return {
      async close() {
        source.disconnect();
        node.port.postMessage(null, []);
        // A context that the system has suspended does not answer.
        setTimeout(flushed.resolve, FLUSH_TIMEOUT_MS);
        await flushed.promise;
        await release();
      },
    };
  } catch (error) {
    await release();
    throw error;
  }
}

function toPcm(samples: Float32Array): Int16Array {
  return Int16Array.from(samples, (sample) => Math.round(Math.max(-1, Math.min(1, sample)) * 0x7fff));
}

function levelOf(samples: Float32Array): number {
  const energy = samples.reduce((sum, sample) => sum + sample * sample, 0);
  return Math.min(1, LEVEL_GAIN * Math.sqrt(energy / samples.length));
}
