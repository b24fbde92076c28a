export { planToolGenerationFromRuntime } from './tool-host/generation.ts';
export { LoopbackPlanToolHost } from './tool-host/host.ts';
