/** The programs that the runtime carries, each verified against its manifest before it runs. */
export {
  AGENT_SCRIPT_NAMES,
  AGENT_SCRIPTS_MANIFEST_NAME,
  loadAgentScripts,
} from './artifacts/agent-scripts.ts';
export { engineManifestName } from './artifacts/engine.ts';
export {
  ENGINE_MANIFEST_SCHEMA_VERSION,
  type OpenCodeArtifactManifest,
} from './artifacts/engine-manifest.ts';
export { RELEASE_HOST, type ArtifactLocation } from './artifacts/packaged.ts';
export { pythonManifestName } from './artifacts/python.ts';
export type { SystemPythonManifest } from './artifacts/system-python.ts';
export {
  loadRipgrepRuntimeArtifact,
  RIPGREP_IDENTITY,
  RIPGREP_RELEASE_URL,
  ripgrepManifestName,
} from './artifacts/ripgrep.ts';
export {
  loadVoiceModel,
  loadWhisperRuntime,
  WHISPER_MODEL_IDENTITY,
  WHISPER_MODEL_MANIFEST_NAME,
  WHISPER_RUNTIME_IDENTITY,
  whisperManifestName,
  type VoiceModel,
} from './artifacts/whisper.ts';
export {
  loadMediaWorkers,
  MEDIA_WORKER_NAMES,
  MEDIA_WORKERS_MANIFEST_NAME,
  type MediaWorkers,
} from './artifacts/media-workers.ts';
