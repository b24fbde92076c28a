/*
 * Gives the default bounds for agents that read the projection, and a check that throws a
 * `RangeError` for the first bound that is no positive whole number or doesn't fit the others.
 * Type and check both take their names from the defaults, so a bound added there is covered by
 * both.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';

/** The bounds under which agents read the projection. */
export const DEFAULT_AGENT_DATA_BROKER_LIMITS = {
  maximumCapabilityLifetimeMilliseconds: 900_000,
  maximumCapabilities: 256,
  maximumManifestEntries: 100_000,
  maximumRequestBytes: 16_384,
  maximumResponseBytes: 2_097_152,
  maximumPatternCharacters: 512,
  maximumReadBytes: 1_048_576,
  maximumListResults: 200,
  maximumSearchMatches: 200,
  maximumSearchRecords: 100,
  maximumSearchOutputBytes: 262_144,
  maximumSearchLineBytes: 16_384,
  maximumRipgrepStdoutBytes: 2_097_152,
  maximumRipgrepStderrBytes: 16_384,
};

/**
 * The defaults are typed as plain numbers, so a caller may pass other values under the same names.
 */
export type AgentDataBrokerLimits = Readonly<typeof DEFAULT_AGENT_DATA_BROKER_LIMITS>;

const LIMIT_NAMES = Object.keys(DEFAULT_AGENT_DATA_BROKER_LIMITS) as (keyof AgentDataBrokerLimits)[];

export function assertAgentDataBrokerLimits(limits: AgentDataBrokerLimits): void {
  // Comes before the rules, which compare the bounds with each other: a missing or fractional one
  // is reported here by its name.
  for (const name of LIMIT_NAMES) {
    if (!isWholeNumberWithin(limits[name], 1, Infinity)) {
      throw new RangeError(`${name} must be a positive safe integer.`);
    }
  }
  // The defaults keep them: 900,000 ms is 15 minutes of the 24 hours allowed, and 262,144 bytes of
  // search output fit into 2,097,152 of response and as many of ripgrep's stdout.
  const rules: readonly (readonly [boolean, string])[] = [
    [
      limits.maximumCapabilityLifetimeMilliseconds <= 86_400_000,
      'Capability lifetime cannot exceed 24 hours.',
    ],
    [limits.maximumCapabilities <= 10_000, 'Capability count is unreasonably large.'],
    [
      limits.maximumListResults <= limits.maximumManifestEntries,
      'List results cannot exceed manifest entries.',
    ],
    [
      limits.maximumSearchRecords <= limits.maximumSearchMatches,
      'Search record count cannot exceed search matches.',
    ],
    [
      limits.maximumSearchOutputBytes <= limits.maximumResponseBytes,
      'Search output cannot exceed the response bound.',
    ],
    [limits.maximumReadBytes <= limits.maximumResponseBytes, 'Read output cannot exceed the response bound.'],
    [
      limits.maximumRipgrepStdoutBytes >= limits.maximumSearchOutputBytes,
      'Ripgrep stdout must accommodate bounded search output.',
    ],
  ];
  for (const [holds, message] of rules) if (!holds) throw new RangeError(message);
}
