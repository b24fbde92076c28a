import type { EngineEvent } from '../../contracts/engine/events.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';

type Hook = (...parameters: unknown[]) => Promise<void> | void;

/** One hook set out of many. Each hook runs those of its name in turn, and stops at the first that throws. */
export function composeHooks(sets: readonly Hooks[]): Hooks {
  const entries = sets.flatMap(({ tool: _tool, provider: _provider, ...hooks }) => Object.entries(hooks));
  const chains = [...Map.groupBy(entries, ([name]) => name)].map(([name, steps]) => {
    const chain: Hook = async (...parameters) => {
      for (const [, step] of steps) await (step as Hook)(...parameters);
    };
    return [name, chain] as const;
  });
  return {
    ...Object.fromEntries(chains),
    tool: Object.fromEntries(sets.flatMap(({ tool = {} }) => Object.entries(tool))),
  };
}

/** The chat whose turn this event ends, if it ends one. Whatever still waits for that turn can be dropped. */
export function endedChat(event: EngineEvent): string | undefined {
  if (event.type === 'session.deleted') return event.properties.info.id;
  const isIdle = event.type === 'session.status' && event.properties.status.type === 'idle';
  return isIdle || event.type === 'session.error' ? event.properties.sessionID : undefined;
}
