// Speech on a road: a feed with the speech model, and something to say into the microphone.
import { readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { expect } from 'vitest';
import { readApplicationFacts } from '../../platform/host/system.ts';
import { UpdateFeedServer } from '../../standins/update-feed/feed.ts';
import { ROOT } from '../../tooling/tool.ts';
import { publishVoiceModel } from '../../tooling/voice-model.ts';
import type { Desktop } from './desktop.ts';

export { speak } from '../../main/voice/testing/speech.ts';

/** Call it before the runtime starts, which then downloads the model by itself. */
export async function serveVoiceModel(
  desktop: Desktop,
): Promise<{ feed: UpdateFeedServer; modelPath: string }> {
  const certificate = `${desktop.dataFolder}.pem`;
  const feed = await UpdateFeedServer.start(readApplicationFacts(ROOT).version, certificate);
  Object.assign(desktop.settings, feed.settings);
  desktop.onDispose(() => Promise.all([feed.close(), rm(certificate, { force: true })]));
  return { feed, modelPath: publishVoiceModel(feed) };
}

export async function voiceModelReady(desktop: Desktop): Promise<void> {
  const root = path.join(desktop.dataFolder, 'voice-models');
  const record = async () => {
    const [version = ''] = await readdir(root);
    return JSON.parse(await readFile(path.join(root, version, 'installed.json'), 'utf8')) as unknown;
  };
  await expect.poll(record, { timeout: 60_000 }).toMatchObject({ runtimeChecked: true });
}
