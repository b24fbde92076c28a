/** What the engine runtime is built from. */
export { UserModeOpenCodeHostIsolation } from './isolation/user-mode.ts';
export { discoverSidecarHostEnvironment, type SidecarHostEnvironment } from './process/host-environment.ts';
export { ProcessSidecarLauncher } from './process/launcher.ts';
export { OpenCodeSidecarSupervisor, type SidecarEvent } from './process/supervisor.ts';
