import path from 'node:path';
import { UpdateFeedServer } from '../../../standins/update-feed/feed.ts';
import { buildArtifacts, platform } from '../../../tooling/artifacts.ts';
import { OUTPUT } from '../../../tooling/build.ts';
import { publishVoiceModel } from '../../../tooling/voice-model.ts';
import { createLocalVoice } from '../local-voice.ts';

/** Local voice over the programs in the build folder, with a feed that serves the pinned model. */
export async function openLocalVoice(userDataPath: string, built = OUTPUT) {
  if (built === OUTPUT) await buildArtifacts(OUTPUT);
  const artifacts = {
    platform: platform(),
    manifestsDirectory: path.join(built, 'manifests'),
    artifactsDirectory: path.join(built, 'artifacts'),
  };
  const feed = await UpdateFeedServer.start('1.0.0');
  const modelPath = publishVoiceModel(feed);
  const { signal } = new AbortController();
  const voice = await createLocalVoice({
    artifacts,
    userDataPath,
    origin: `https://${new URL(feed.url).host}`,
    signal,
    // A running process cannot be told to trust the feed's certificate.
    fetch: (url, init) => fetch(String(url).replace('https:', 'http:'), init),
  });
  return { ...voice, artifacts, feed, modelPath };
}
