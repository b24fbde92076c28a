// Which speech program and model a build pins: the stand-ins, unless the developer names real ones.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { WHISPER_MODEL_IDENTITY } from '../main/engine/artifacts.ts';
import { voiceModelPath } from '../main/voice/model-manager.ts';
import { sha256 } from '../main/support/digest.ts';
import type { UpdateFeedServer } from '../standins/update-feed/feed.ts';
import { STAND_IN_MODEL } from '../standins/whisper/model.ts';
import { CommandError } from './command.ts';
import { ROOT } from './tool.ts';

/** Paths of a statically linked Whisper program and of its model file. */
export const WHISPER_SETTINGS = { program: 'OSTREL_WHISPER_PROGRAM', model: 'OSTREL_WHISPER_MODEL' } as const;

/** Relative to the root; none when the stand-ins are pinned. */
export function ownWhisperFiles(): string[] {
  const names = Object.values(WHISPER_SETTINGS);
  const files = names.flatMap((name) => process.env[name] || []);
  if (files.length === 1) throw new CommandError(`Set both ${names.join(' and ')}, or neither.`);
  return files.map((file) => path.relative(ROOT, file));
}

export function pinnedVoiceModel(): Buffer {
  const own = process.env[WHISPER_SETTINGS.model];
  return own ? readFileSync(own) : Buffer.from(STAND_IN_MODEL);
}

/** Returns the path under which the feed serves it. */
export function publishVoiceModel(feed: UpdateFeedServer): string {
  const content = pinnedVoiceModel();
  const { model_id: id, file_name: fileName } = WHISPER_MODEL_IDENTITY;
  const address = voiceModelPath({ id, fileName, sha256: sha256(content) });
  feed.publish(address, content);
  return address;
}
