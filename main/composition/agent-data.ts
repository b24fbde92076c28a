/*
 * Assembles what agents need to read synchronized data, in order of dependence. The scripts and
 * the ripgrep executable are loaded first, the command-line tool is built from one of those
 * scripts, and the runtime is given the tool's command and started. The one signal is passed to
 * each of these steps.
 */
import path from 'node:path';
import { DEFAULT_AGENT_DATA_BROKER_LIMITS } from '../contracts/agents/data-broker.ts';
import { materializeDesktopAgentDataTool } from '../data-broker/launcher.ts';
import {
  CacheAgentProjectionSource,
  DesktopAgentDataRuntime,
  OSTREL_PROJECTION_COLLECTIONS,
} from '../data-broker/runtime.ts';
import { AGENT_SCRIPT_NAMES, loadAgentScripts, loadRipgrepRuntimeArtifact } from '../engine/artifacts.ts';
import type { ApplicationContext } from './context.ts';

/** The broker from which agents read the organization's data, already listening, and the verified scripts that they run. */
export async function createAgentData({ options, cloud }: ApplicationContext, signal: AbortSignal) {
  const location = { ...options.harnessResourcePaths, platform: options.artifactPlatform };
  const [scripts, ripgrepExecutablePath] = await Promise.all([
    loadAgentScripts(location, signal),
    loadRipgrepRuntimeArtifact(location, signal),
  ]);
  const tool = await materializeDesktopAgentDataTool({
    shellExecutablePath: options.shellExecutablePath,
    entryPath: path.join(scripts, AGENT_SCRIPT_NAMES.agentData),
    rootDirectory: path.join(options.userDataPath, 'harness', 'private-tools'),
    platform: options.artifactPlatform === 'windows-x64' ? 'win32' : 'darwin',
    signal,
  });
  const runtime = new DesktopAgentDataRuntime({
    source: new CacheAgentProjectionSource({
      // Passed as a function, so the source can read the current access when it needs it instead
      // of keeping the one from startup.
      access: () => cloud.localData.access,
      collections: OSTREL_PROJECTION_COLLECTIONS,
      ripgrepExecutablePath,
      limits: DEFAULT_AGENT_DATA_BROKER_LIMITS,
    }),
    projectionRoot: cloud.projectionRoot,
    ripgrepExecutablePath,
    cliCommand: tool.command,
  });
  // Awaited before the return, so callers never hold a runtime whose start failed or is still
  // under way.
  await runtime.start(signal);
  return {
    runtime,
    tool,
    pluginPath: path.join(scripts, AGENT_SCRIPT_NAMES.plugin),
    scriptRunnerPath: path.join(scripts, AGENT_SCRIPT_NAMES.scriptRunner),
    stop: () => runtime.stop(),
  };
}
