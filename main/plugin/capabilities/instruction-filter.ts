/*
 * Cuts skill and server entries out of the engine's system text, working only inside their own
 * tagged blocks. Each entry is judged by the chat's context, and an instruction block left empty
 * is removed.
 */
import { COMPUTER_SERVER_NAME, EXCEL_SERVER_NAME } from '../../contracts/agents/toolsets.ts';
import type { CapabilityContext } from '../../governance/records.ts';
import { hasExcelCapability } from '../../office/guides.ts';

const MANAGED_SKILL_NAME = /<name>(skill_[\da-f]{32})<\/name>/i;

/** Takes out of the engine's system text what it says of skills and servers that the chat has not loaded. */
export function filterCapabilityInstructions(
  text: string,
  { skillNames, connectorPrefixes, productCapabilities = [] }: CapabilityContext,
  externalPrefixes: readonly string[],
): string {
  const keepSkill = (entry: string) => {
    const name = MANAGED_SKILL_NAME.exec(entry)?.[1];
    // Skills whose names do not have the managed form are kept without a check.
    return name === undefined || skillNames.includes(name) ? entry : '';
  };
  const isLoaded = (server: string) => {
    // External servers are decided by their prefix alone. Of the rest, computer use is dropped,
    // Excel needs its capability, and others stay.
    if (externalPrefixes.includes(`${server}_`)) return connectorPrefixes.includes(`${server}_`);
    // Computer use has a guide of its own.
    if (server !== EXCEL_SERVER_NAME) return server !== COMPUTER_SERVER_NAME;
    return hasExcelCapability(productCapabilities);
  };
  const keepServer = (entry: string, server: string) => (isLoaded(server) ? entry : '');
  return text
    .replaceAll(/<available_skills>.*?<\/available_skills>/gs, (block) =>
      block.replaceAll(/\s*<skill>.*?<\/skill>/gs, keepSkill),
    )
    .replaceAll(/<mcp_instructions>.*?<\/mcp_instructions>/gs, (block) =>
      block.replaceAll(/\s*<server name="([^"]*)">.*?<\/server>/gs, keepServer),
    )
    .replaceAll(/\n<mcp_instructions>\s*<\/mcp_instructions>/g, '');
}
